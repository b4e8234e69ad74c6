// Bundles every program and every page script into dist/ under its name, beside what stands in for the daemon.
import { rmSync } from "node:fs";
import { writeDesktopFiles } from "../stand-ins/src/desktop-files.ts";
import { bundleLocalAgentHost, bundlePageScripts, bundleWorkers, pageScripts, workerPrograms } from "./bundle.ts";

const workers = workerPrograms();
const scripts = pageScripts();
rmSync("dist", { recursive: true, force: true });
await bundleWorkers(workers, "dist");
await bundleLocalAgentHost("dist");
await bundlePageScripts(scripts, "dist");
writeDesktopFiles();
console.log(`${workers.length + 1} programs and ${scripts.length} page scripts in dist/`);
