import { globSync } from "node:fs";
import { basename } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { PAGE_BUNDLE } from "../packages/desktop-runtime/src/page-script.ts";

const PROGRAMS = "{apps,packages,plugins,headless-server,local-agent-host,personal-assistant}";

/** Every worker program of the project, by its path from the root. */
export function workerPrograms(): string[] {
  return sources("worker");
}

/** Every script that the desktop runs in a page, by its path from the root. */
export function pageScripts(): string[] {
  return sources("page");
}

function sources(kind: string): string[] {
  return globSync(`${PROGRAMS}/**/*.${kind}.ts`, { exclude: (name) => name === "node_modules" }).sort();
}

/** Bundles each worker "<name>.worker.ts" into the directory as "<name>-worker.mjs", where its callers look for it. */
export async function bundleWorkers(workers: readonly string[], directory: string): Promise<void> {
  await bundleForNode(
    workers.map((path) => ({ in: path, out: `${basename(path, ".worker.ts")}-worker` })),
    directory,
  );
}

/** Bundles the program that owns the terminals as "local-agent-host.mjs"; its workers belong beside it. */
export async function bundleLocalAgentHost(directory: string): Promise<void> {
  const main = fileURLToPath(new URL("../local-agent-host/src/main.ts", import.meta.url));
  await bundleForNode([{ in: main, out: "local-agent-host" }], directory);
}

async function bundleForNode(entryPoints: { in: string; out: string }[], directory: string): Promise<void> {
  await build({
    entryPoints,
    outdir: directory,
    // Runs as a module wherever it is copied, with no package.json beside it.
    outExtension: { ".js": ".mjs" },
    bundle: true,
    platform: "node",
    target: "node24",
    format: "esm",
    // Looks for the binary of its platform beside itself.
    external: ["node-pty"],
    // Errors are rebuilt by class name on the other side of a port.
    keepNames: true,
    sourcemap: true,
  });
}

/** Bundles each page script "<name>.page.ts" into the directory as "<name>-page.js", where its callers look for it. */
export async function bundlePageScripts(scripts: readonly string[], directory: string): Promise<void> {
  await build({
    ...PAGE_BUNDLE,
    entryPoints: scripts.map((path) => ({ in: path, out: `${basename(path, ".page.ts")}-page` })),
    outdir: directory,
  });
}
