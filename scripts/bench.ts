// Runs every benchmark, or those whose path holds one of the given words, one after another. Ends with a table of how
// each fared against its limit, and fails when one is over.
import { fork } from "node:child_process";
import { once } from "node:events";
import { globSync } from "node:fs";
import type { ComparedTimes } from "../packages/encoding/src/testing/compared-times.ts";

const words = process.argv.slice(2);
const files = globSync(
  "{apps,packages,plugins,headless-server,local-agent-host,personal-assistant,scripts,stand-ins}/**/*.bench.ts",
  {
    exclude: (name) => name === "node_modules",
  },
).sort();

const chosen = files.filter((name) => words.length === 0 || words.some((word) => name.includes(word)));

const table: string[] = [];
let failed = chosen.length === 0;
if (failed) console.error(`No benchmark has "${words.join('" or "')}" in its path.`);
for (const file of chosen) {
  let { ended, compared } = await run(file);
  // Another program may have been at work meanwhile, so only what is too slow twice counts.
  if (ended && compared.some(isOver)) ({ ended, compared } = await run(file));
  table.push(`\n${file}${ended ? "" : " has failed"}`, ...compared.map(line));
  failed ||= !ended || compared.some(isOver);
}
console.log(table.join("\n"));
process.exitCode = failed ? 1 : 0;

async function run(file: string): Promise<{ ended: boolean; compared: ComparedTimes[] }> {
  console.log(`\n${file}`);
  const compared: ComparedTimes[] = [];
  const benchmark = fork(file).on("message", (times) => compared.push(times as ComparedTimes));
  // What it reported last can come after its end.
  const [[code]] = await Promise.all([once(benchmark, "exit"), once(benchmark, "disconnect")]);
  return { ended: code === 0, compared };
}

function isOver({ ratio, limit }: ComparedTimes): boolean {
  return ratio > limit;
}

function line(times: ComparedTimes): string {
  const { what, plainly, ratio, limit } = times;
  const fared = `${ratio.toFixed(2).padStart(8)} of ${String(limit).padEnd(4)}`;
  return `${fared} ${isOver(times) ? "OVER " : "     "} ${what}, against ${plainly}`;
}
