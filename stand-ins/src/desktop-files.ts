import { globSync, mkdirSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { pageScript } from "@quillmoor/desktop-runtime/page-script";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { readFileIfPresent, replacePrivateFile } from "@quillmoor/private-files/private-files";
import type { DaemonBehaviour } from "./daemon/stand-in-daemon.ts";

/** What the desktop needs of the programs outside it. */
interface DesktopFiles {
  /** The file that the daemon is started from. */
  readonly daemonEntry: string;
  /** The directory of the workbench page. */
  readonly rendererRoot: string;
}

const ROOT = fileURLToPath(new URL("../../", import.meta.url));
const PAGE = new URL("./workbench/workbench.page.ts", import.meta.url);
/** The desktop's own, also in its tray. */
const MARK = new URL("../../apps/desktop/build/tray/mark.svg", import.meta.url);

/** Writes the daemon's entry file and the workbench page, each only when it has changed. */
export function writeDesktopFiles(directory: string = join(ROOT, "dist"), behaviour?: DaemonBehaviour): DesktopFiles {
  const daemonEntry = join(directory, "quillmoor-daemon.mjs");
  const rendererRoot = join(directory, "workbench");
  replaceIfChanged(daemonEntry, daemonEntryText(behaviour));
  replaceIfChanged(join(rendererRoot, "workbench.js"), pageScript(PAGE, "workbench"));
  for (const file of [new URL("index.html", PAGE), new URL("workbench.css", PAGE), MARK]) {
    replaceIfChanged(join(rendererRoot, basename(file.pathname)), readFileSync(file, "utf8"));
  }
  return { daemonEntry, rendererRoot };
}

/**
 * The desktop knows its daemon by the digest of this file. So the file tells of every source: else people would edit
 * code and go on talking to the process from before.
 */
function daemonEntryText(behaviour: DaemonBehaviour = {}): string {
  const main = new URL("./daemon/main.ts", import.meta.url).href;
  return `// Sources ${sourcesDigest()}
import { runDaemon } from ${JSON.stringify(main)};
await runDaemon(${JSON.stringify(behaviour)});
`;
}

function sourcesDigest(): string {
  const sources = globSync("{headless-server,packages,plugins,stand-ins}/**/*.ts", {
    cwd: ROOT,
    exclude: (name) => name === "node_modules" || /\.(test|bench|fixture)\.ts$/.test(name),
  }).sort();
  return sha256Hex(sources.map((path) => `${path} ${sha256Hex(readFileSync(join(ROOT, path)))}`).join("\n"));
}

/** A daemon may be starting from it, and a page loading. */
function replaceIfChanged(path: string, text: string): void {
  if (readFileIfPresent(path)?.toString() === text) return;
  mkdirSync(dirname(path), { recursive: true });
  replacePrivateFile(path, text);
}
