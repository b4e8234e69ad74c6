import { execFileSync } from "node:child_process";
import { fileURLToPath, pathToFileURL } from "node:url";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { TestMachine } from "../testing/test-machine.ts";

const closers: (() => unknown)[] = [];
const machine = await TestMachine.open({ after: (close: () => unknown) => void closers.push(close) });
const page = pathToFileURL(machine.rendererRoot).href;

/** Leaves the daemon behind. */
async function start(): Promise<void> {
  const desktop = machine.start();
  await desktop.untilShown();
  desktop.signal("SIGKILL");
  await desktop.ended;
  await machine.untilEnginesEnd();
}

await start();
await reportComparedTimes(
  "A start of the desktop that finds its daemon running",
  start,
  () => execFileSync(process.execPath, [fileURLToPath(new URL("bare-start.fixture.ts", import.meta.url)), page]),
  "one that loads the same modules and shows the same page in a bare engine",
  2,
);
for (const close of closers) await close();
