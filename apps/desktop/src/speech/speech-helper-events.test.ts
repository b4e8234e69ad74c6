import assert from "node:assert/strict";
import { test } from "node:test";
import { parseSpeechHelperEvent } from "./speech-helper-events.ts";

const utterance = { type: "utterance", utteranceId: "a-1", sequence: 1, phase: "partial", text: "" };

for (const event of [
  { type: "level", level: 0 },
  { type: "level", level: 1 },
  utterance,
  { type: "status", phase: "transcribing", onDevice: false },
  { type: "end" },
]) {
  test(`the page gets ${JSON.stringify(event)} as it is, and nothing more`, () => {
    assert.deepEqual(parseSpeechHelperEvent(JSON.stringify({ ...event, debug: "secret" })), event);
  });
}

test("an error is cut to what a page can show", () => {
  assert.deepEqual(
    parseSpeechHelperEvent(JSON.stringify({ type: "error", code: "c".repeat(100), message: "m".repeat(501) })),
    { type: "error", code: "c".repeat(80), message: "m".repeat(500) },
  );
});

for (const line of [
  "",
  "null",
  "[]",
  "{}",
  '{"type":"level","level":-0.1}',
  '{"type":"level","level":"1"}',
  JSON.stringify({ ...utterance, sequence: 0 }),
  JSON.stringify({ ...utterance, utteranceId: "a_1" }),
  JSON.stringify({ ...utterance, phase: "done" }),
  JSON.stringify({ ...utterance, text: "a".repeat(100_001) }),
  '{"type":"status","phase":"asleep"}',
  '{"type":"error","code":"x"}',
]) {
  test(`the line ${line.slice(0, 90) || "without a text"} breaks the protocol`, () => {
    assert.equal(parseSpeechHelperEvent(line), null);
  });
}
