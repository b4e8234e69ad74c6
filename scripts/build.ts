// Bundles every worker program and every page script into dist/ under its name.
import { rmSync } from "node:fs";
import { bundlePageScripts, bundleWorkers, pageScripts, workerPrograms } from "./bundle.ts";

const workers = workerPrograms();
const scripts = pageScripts();
rmSync("dist", { recursive: true, force: true });
await bundleWorkers(workers, "dist");
await bundlePageScripts(scripts, "dist");
console.log(`${workers.length} programs and ${scripts.length} page scripts in dist/`);
