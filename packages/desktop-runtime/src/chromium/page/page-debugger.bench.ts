import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openDesktopRuntime } from "../../open.ts";
import { useTestEngine } from "../../testing/test-engine.ts";
import { BareEngine } from "../engine/bare-engine.fixture.ts";

const COMMANDS = 500;
const COMMAND = { expression: "1 + 1" };

await useTestEngine();
const directory = mkdtempSync(join(tmpdir(), "debugger-bench-"));
const runtime = await openDesktopRuntime("quillmoor-bench");
await runtime.takeProfile(directory, join(directory, "desktop.sock"));
const bounds = { width: 800, height: 600 };
const window = runtime.createWindow({ title: "Bench", bounds, partition: runtime.partition() });
await window.page.load("about:blank");
window.page.debugger.attach("1.3");

const bare = new BareEngine(join(directory, "bare"));
const session = await bare.openPage("about:blank");

await reportComparedTimes(
  `${COMMANDS} commands through a debugger channel`,
  async () => {
    for (let i = 0; i < COMMANDS; i++) await window.page.debugger.send("Runtime.evaluate", COMMAND);
  },
  async () => {
    for (let i = 0; i < COMMANDS; i++) await bare.send("Runtime.evaluate", COMMAND, session);
  },
  "those through the bare pipe",
  1.2,
);

await bare.end();
await runtime.close();
rmSync(directory, { recursive: true });
