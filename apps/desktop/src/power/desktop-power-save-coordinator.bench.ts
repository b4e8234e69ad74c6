import { FakePower } from "@quillmoor/desktop-runtime/testing/fake-power";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { DesktopPowerSaveCoordinator } from "./desktop-power-save-coordinator.ts";
import { SleepBlocker } from "./sleep-blocker.ts";

const coordinator = new DesktopPowerSaveCoordinator(new SleepBlocker(new FakePower()), () => {});
const frame = (method: string, text: string) => JSON.stringify({ method, params: { threadId: "thread-1", text } });
const observe = (frame: string) => coordinator.observeDaemonPayload(1, { type: "host/frame", hostId: "local", frame });
observe(frame("turn/started", ""));

const large = frame("item/delta", 'a "quoted" word/and a path '.repeat(110_000));
await reportComparedTimes(
  "watching a frame of 3 MB for turns",
  () => observe(large),
  () => JSON.parse(large),
  "its JSON.parse",
  1,
);
