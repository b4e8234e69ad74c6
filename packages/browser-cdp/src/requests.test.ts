import assert from "node:assert/strict";
import { test } from "node:test";
import { type AutomationMethod, parseRequest } from "./requests.ts";

for (const [method, input] of [
  ["inspect", {}],
  ["readContext", {}],
  ["readContext", { includeSelection: false, maxInlineChars: 200_000 }],
  ["click", { ref: "", expectedRevision: 1 }],
  ["fill", { ref: "a:1:1", expectedRevision: Number.MAX_SAFE_INTEGER, value: "" }],
  ["press", { key: "Control+Enter" }],
  ["scroll", { x: 0.5, y: -10_000 }],
  ["wait", { text: "Done", timeoutMs: 60_000 }],
] satisfies [AutomationMethod, object][]) {
  test(`${method} takes ${JSON.stringify(input)}`, () => {
    const parsed = parseRequest(method, input, "linux");
    assert.deepEqual(parsed, input);
    assert.ok(Object.isFrozen(parsed));
  });
}

test("a field that is undefined counts as absent", () => {
  assert.deepEqual(parseRequest("readContext", { includeSelection: undefined }, "linux"), {});
});

const INVALID = "Invalid browser automation arguments";

for (const [why, method, input, message] of [
  ["an unknown method", "constructor", {}, INVALID],
  ["a list", "inspect", [], INVALID],
  ["nothing", "inspect", null, INVALID],
  ["a field of another method", "inspect", { ref: "" }, INVALID],
  ["a missing field", "scroll", { y: 10_000 }, INVALID],
  ["a number as text", "scroll", { x: "0", y: 0 }, INVALID],
  ["a number that is too large", "scroll", { x: 0, y: 10_000.5 }, INVALID],
  ["a value that is too long", "fill", { ref: "", expectedRevision: 1, value: "x".repeat(100_001) }, INVALID],
  ["revision 0", "click", { ref: "", expectedRevision: 0 }, INVALID],
  ["an empty text", "wait", { text: "", timeoutMs: 1 }, INVALID],
  ["a time that isn't whole", "wait", { text: "a", timeoutMs: 1.5 }, INVALID],
  ["no characters", "readContext", { maxInlineChars: 0 }, INVALID],
  ["a key that nobody knows", "press", { key: "F5" }, "Unsupported browser key"],
  ["no key", "press", {}, "Invalid browser key"],
] satisfies [string, string, unknown, string][]) {
  test(`${method} refuses ${why}`, () => {
    assert.throws(() => parseRequest(method as AutomationMethod, input, "linux"), {
      code: "INVALID_ARGUMENT",
      message,
      outcome: "not-dispatched",
    });
  });
}
