// Bundles every program and every page script into dist/ under its name.
import { rmSync } from "node:fs";
import { bundleLocalAgentHost, bundlePageScripts, bundleWorkers, pageScripts, workerPrograms } from "./bundle.ts";

const workers = workerPrograms();
const scripts = pageScripts();
rmSync("dist", { recursive: true, force: true });
await bundleWorkers(workers, "dist");
await bundleLocalAgentHost("dist");
await bundlePageScripts(scripts, "dist");
console.log(`${workers.length + 1} programs and ${scripts.length} page scripts in dist/`);
