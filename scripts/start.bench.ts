// Where the time goes between `npm start`, with nothing running before, and a page that can be typed into.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DrivenPage, drivenPath } from "../stand-ins/src/engine-driver.ts";
import "./compile-cache.ts";

const directory = mkdtempSync(join(tmpdir(), "first-start-"));
const profile = join(directory, "profile");
const { DISPLAY, WAYLAND_DISPLAY, ...environment } = process.env as NodeJS.ProcessEnv;
const module = new URL("./open-desktop.ts", import.meta.url).href;
const program = `import(${JSON.stringify(module)}).then(({ openDesktop }) => openDesktop(${JSON.stringify(profile)}))`;
const env = { ...environment, PATH: await drivenPath(join(directory, "bin")) };

const start = Date.now();
const desktop = spawn(process.execPath, ["--eval", program], { env, stdio: "ignore" });
const page = await DrivenPage.open(join(profile, "engine/main"), /^http:\/\/127\.0\.0\.1:\d+\/$/);
await page.holds(`document.activeElement?.id === "text"`);
const typeable = Date.now();
const asked = await page.evaluate<number>("performance.timeOrigin");
page.close();

const made = (name: string) => statSync(join(profile, name)).birthtimeMs;
const [daemonReady = ""] = readFileSync(join(profile, "runtime/quillmoor-daemon.log"), "utf8").split(" ");
console.log("From a first start to a page that can be typed into:");
for (const [what, at] of [
  ["the desktop has loaded, and begins to start its engine", made("quillmoor-desktop.lock")],
  ["the daemon is started", made("runtime/quillmoor-daemon.log")],
  ["the engine answers", made("engine/main/DevToolsActivePort")],
  ["the daemon answers", Date.parse(daemonReady)],
  ["the page is asked for", asked],
  ["the page can be typed into", typeable],
] as const) {
  console.log(`${(at - start).toFixed(0).padStart(8)} ms  ${what}`);
}

desktop.kill("SIGTERM");
await once(desktop, "exit");
rmSync(directory, { recursive: true, maxRetries: 5 });
