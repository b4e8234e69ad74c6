// Runs every benchmark, or those whose path holds one of the given words, one after another.
import { spawnSync } from "node:child_process";
import { globSync } from "node:fs";

const words = process.argv.slice(2);
const files = globSync(
  "{apps,packages,plugins,headless-server,local-agent-host,personal-assistant,stand-ins}/**/*.bench.ts",
  {
    exclude: (name) => name === "node_modules",
  },
).sort();

let failed = false;
for (const file of files.filter((name) => words.length === 0 || words.some((word) => name.includes(word)))) {
  console.log(`\n${file}`);
  failed = spawnSync(process.execPath, [file], { stdio: "inherit" }).status !== 0 || failed;
}
process.exitCode = failed ? 1 : 0;
