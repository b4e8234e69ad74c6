/*
 * Checks how failed hand-offs are held back, classified and written out. Most tests collect the
 * events in a list under a clock they set themselves; the last one leaves the default output in
 * place and compares the whole console line.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ConversationFailureDiagnostics, type HandoffFailedEvent } from "./delivery-diagnostics.ts";

const BINDING = { threadId: "t1", hostId: "h1" };

test("a failure that repeats is logged once in half a minute, with the number of repeats", () => {
  const { clock, diagnostics, events } = openDiagnostics();
  const fail = (phase: string, status: number) => diagnostics.report("r1", BINDING, phase, { status });
  for (let count = 0; count < 10; count += 1) fail("add", 503);
  // Another phase has its own record, so this neither counts as a repeat of `add` nor ends its
  // run.
  fail("receipt", 503);
  // Exactly 30,000 ms is no longer within the window. Of the ten reports before, the first was
  // logged and nine were held back, hence the 9. The 500 that follows differs from the last
  // record, so it is logged at once, with a count that starts from 0.
  clock.now += 30_000;
  fail("add", 503);
  fail("add", 500);
  assert.deepEqual(
    events.map(({ phase, status, suppressed }) => [phase, status, suppressed]),
    [
      ["add", 503, 0],
      ["receipt", 503, 0],
      ["add", 503, 9],
      ["add", 500, 0],
    ],
  );
});

/**
 * The last row of the table adds a diagnostic to this same object before any test runs. The first
 * row still expects the plain result, because none of the added values is one that the summary
 * accepts.
 */
const closed = new Error("Actor Host closed");

for (const [what, error, expected] of [
  ["a known message", closed, ["request", null, null, "host_closed"]],
  ["nearly a known message", new Error("Actor Host closed."), ["request", null, null, "unclassified"]],
  ["numbers", { code: -32600, status: 403 }, ["request", -32600, 403, "unclassified"]],
  ["codes that are texts", { code: "EPIPE", status: "403" }, ["request", null, null, "unclassified"]],
  ["no object", "oops", ["request", null, null, "unclassified"]],
  [
    "what the port found out",
    Object.assign(new Error("x"), { code: 1, conversationDiagnostic: { transportStage: "connect", rpcCode: 7 } }),
    ["connect", 7, null, "unclassified"],
  ],
  [
    "what the port made up",
    Object.assign(closed, { conversationDiagnostic: { transportStage: "later", rpcCode: 0.5, reason: "other" } }),
    ["request", null, null, "host_closed"],
  ],
] as const) {
  test(`a failure is classified by ${what}`, () => {
    // The rows share request and phase, so each needs diagnostics without earlier records.
    const { diagnostics, events } = openDiagnostics();
    diagnostics.report("r1", BINDING, "add", error);
    const { transportStage, rpcCode, status, reason } = events[0]!;
    assert.deepEqual([transportStage, rpcCode, status, reason], expected);
  });
}

test("the log line is JSON of ids and codes, and a failure that can't be read is let go", (t) => {
  const warn = t.mock.method(console, "warn", () => {});
  const diagnostics = new ConversationFailureDiagnostics(() => 0);
  const unreadable = {
    get message() {
      throw new Error("no");
    },
  };
  // Reading the message throws before anything is recorded, so the next report counts as the
  // first, with 0 suppressed.
  diagnostics.report("r1", BINDING, "add", unreadable);
  diagnostics.report("r1", BINDING, "add", { message: "secret", status: 503 });
  const record =
    '{"event":"handoff-failed","requestId":"r1","threadId":"t1","hostId":"h1","phase":"add",' +
    '"transportStage":"request","rpcCode":null,"status":503,"reason":"unclassified","suppressed":0}';
  assert.deepEqual(
    warn.mock.calls.map((call) => call.arguments),
    [[`[conversation-delivery] ${record}`]],
  );
});

function openDiagnostics() {
  const clock = { now: 1_000_000 };
  const events: HandoffFailedEvent[] = [];
  const diagnostics = new ConversationFailureDiagnostics(
    () => clock.now,
    (event) => events.push(event),
  );
  return { clock, diagnostics, events };
}
