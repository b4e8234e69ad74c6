// The assistant's runner as a process of its own. It writes facts until it is killed, or kills itself at a given point.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { loadProfile } from "../profile/profile.ts";
import { newFact, TestRunner } from "./test-runner.ts";

const [directory, point] = process.argv.slice(2) as [string, string | undefined];

function die(): void {
  process.kill(process.pid, "SIGKILL");
}

function dieAt(name: string): void {
  if (point === name) die();
}

/** Renames are where a change comes into being: the lock, the journal and each file. */
const rename = fs.renameSync;
fs.renameSync = (from, to) => {
  const target = String(to);
  if (target.endsWith(".write-lock")) dieAt("before the lock");
  if (target.endsWith("pending.json")) dieAt("before the journal");
  rename(from, to);
  if (target.endsWith(".write-lock")) dieAt("with the lock");
  if (target.endsWith("2026-03.md")) dieAt("between two files");
  if (target.endsWith(".released")) dieAt("without the lock");
};
syncBuiltinESMExports();

const runner = new TestRunner(loadProfile(directory), {
  markCommit: () => dieAt("with the journal"),
  fault: (label) => dieAt(label === "memory-files-before-sql-commit" ? "before the commit" : "after the commit"),
  forgetCommit: () => dieAt("without the journal"),
});

for (let turn = 1; ; turn += 1) {
  const name = `${process.pid}-${turn}`;
  runner.write((rows) => {
    const known = rows.filter(({ deleted }) => !deleted);
    return [
      ...known.slice(0, -9).map((fact) => ({ ...fact, value: "", deleted: 1 as const })),
      ...known
        .slice(-9)
        .map((fact) => ({ ...fact, kind: fact.kind === "log" ? ("profile" as const) : ("log" as const) })),
      newFact(`seen-${name}`, `Saw ${name}`),
    ];
  });
  if (turn === 1) console.log("written");
}
