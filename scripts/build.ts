// Bundles every worker program into dist/ under its program name.
import { rmSync } from "node:fs";
import { bundleWorkers, workerPrograms } from "./bundle.ts";

const workers = workerPrograms();
rmSync("dist", { recursive: true, force: true });
await bundleWorkers(workers, "dist");
console.log(`${workers.length} programs in dist/`);
