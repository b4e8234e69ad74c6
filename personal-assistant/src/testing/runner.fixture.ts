// The assistant's runner as a process of its own. It writes facts until it is killed, or kills itself at a given point.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { loadProfile } from "../profile/profile.ts";
import { newFact, TestRunner } from "./test-runner.ts";

const [directory, point] = process.argv.slice(2) as [string, string | undefined];

function dieAt(name: string): void {
  if (point === name) process.kill(process.pid, "SIGKILL");
}

// The lock, the journal and each file come into being with a rename.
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

// Nobody would end it after its test.
const parent = process.ppid;
const moved = { profile: "log", log: "profile" } as const;
const runner = new TestRunner(loadProfile(directory), {
  markCommit: () => dieAt("with the journal"),
  fault: (label) => dieAt(label === "memory-files-before-sql-commit" ? "before the commit" : "after the commit"),
  forgetCommit: () => dieAt("without the journal"),
});

for (let turn = 1; process.ppid === parent; turn += 1) {
  const name = `${process.pid}-${turn}`;
  runner.write((rows) => {
    const known = rows.filter(({ deleted }) => !deleted);
    return [
      ...known.slice(0, -9).map((fact) => ({ ...fact, value: "", deleted: 1 as const })),
      ...known.slice(-9).map((fact) => ({ ...fact, kind: moved[fact.kind] })),
      newFact(`seen-${name}`, `Saw ${name}`),
    ];
  });
  if (turn === 1) console.log("written");
}
