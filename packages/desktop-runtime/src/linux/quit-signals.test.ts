import assert from "node:assert/strict";
import { test } from "node:test";
import { onQuitSignal } from "./quit-signals.ts";

test("one Ctrl+C asks, its double is not heard, a later one asks again, and the system's signals are urgent", (t) => {
  let now = 1000;
  t.mock.method(performance, "now", () => now);
  const exit = t.mock.method(process, "exit", (() => {}) as never);
  const heard: boolean[] = [];
  let prevented = true;
  t.after(
    onQuitSignal((urgent) => {
      heard.push(urgent);
      return prevented;
    }),
  );
  process.emit("SIGINT", "SIGINT");
  now += 20;
  process.emit("SIGINT", "SIGINT");
  assert.deepEqual(heard, [false]);
  now += 481;
  process.emit("SIGINT", "SIGINT");
  process.emit("SIGTERM", "SIGTERM");
  assert.deepEqual(heard, [false, false, true]);
  assert.equal(exit.mock.callCount(), 0);
  prevented = false;
  process.emit("SIGHUP", "SIGHUP");
  assert.deepEqual(exit.mock.calls[0]?.arguments, [0]);
});
