// Bundles every program (a worker or an application's main) into dist/ under its program name.
import { globSync, rmSync } from "node:fs";
import { basename } from "node:path";
import { build } from "esbuild";

const workers = globSync("{packages,plugins,headless-server}/**/*.worker.ts", {
  exclude: (name) => name === "node_modules",
});

rmSync("dist", { recursive: true, force: true });
await build({
  // A caller finds its worker as "<name>-worker" beside itself.
  entryPoints: workers.map((path) => ({ in: path, out: `${basename(path, ".worker.ts")}-worker` })),
  outdir: "dist",
  bundle: true,
  platform: "node",
  target: "node24",
  format: "esm",
  // Errors are rebuilt by class name on the other side of a port.
  keepNames: true,
  sourcemap: true,
});
console.log(`${workers.length} programs in dist/`);
