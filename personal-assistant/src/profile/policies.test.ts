/*
 * Checks that both policies fill in defaults and refuse unknown or out-of-range settings with an
 * exact message. The two share one table because each offers the same resolve method.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MemorySynthesisPolicy } from "./memory-synthesis-policy.ts";
import { RunPolicy } from "./run-policy.ts";

test("a policy holds what was set, and the defaults for the rest", () => {
  assert.deepEqual(MemorySynthesisPolicy.resolve(), MemorySynthesisPolicy.defaults);
  // Zero must survive as a set value and not be taken for a missing one.
  assert.deepEqual(MemorySynthesisPolicy.resolve({ debounceMs: 0 }), {
    enabled: true,
    debounceMs: 0,
    deadlineMs: 90_000,
    pollMs: 3_600_000,
    refreshMs: 86_400_000,
  });
  assert.deepEqual(RunPolicy.resolve({ maxRetries: 0 }), { ...RunPolicy.defaults, maxRetries: 0 });
});

// "constructor" exists on every plain object, so that row shows that inherited names do not count
// as settings. Two rows break two rules at once and thereby fix which is reported first: enabled
// before pollMs, and workTimeoutMs before maxRetries.
for (const [policy, raw, message] of [
  [MemorySynthesisPolicy, null, "Unknown memory policy setting"],
  [MemorySynthesisPolicy, { constructor: 1 }, "Unknown memory policy setting"],
  [MemorySynthesisPolicy, { enabled: 1, pollMs: 0 }, "memoryPolicy.enabled must be boolean"],
  [MemorySynthesisPolicy, { pollMs: 0 }, "Invalid memoryPolicy.pollMs"],
  [MemorySynthesisPolicy, { refreshMs: 604_800_001 }, "Invalid memoryPolicy.refreshMs"],
  [RunPolicy, null, "Unknown run policy setting"],
  [RunPolicy, { maxSteps: 5001 }, "runPolicy.maxSteps must be 1..5000"],
  [RunPolicy, { maxSteps: 1.5 }, "runPolicy.maxSteps must be 1..5000"],
  [RunPolicy, { maxRetries: 6, workTimeoutMs: 0 }, "runPolicy.workTimeoutMs must be 1..86400000"],
] as const) {
  test(`${JSON.stringify(raw)} is refused with "${message}"`, () => {
    assert.throws(() => policy.resolve(raw), { message });
  });
}
