import assert from "node:assert/strict";
import { PassThrough } from "node:stream";
import { type TestContext, test } from "node:test";
import { pipedText } from "./piped-text.ts";

const { signal } = new AbortController();

test("a pipe is read to its end, however slowly its text comes", async (t) => {
  const stdin = replaceInput(t);
  const text = pipedText(signal);
  stdin.write("Good ");
  await new Promise(setImmediate);
  t.mock.timers.tick(60_000);
  await new Promise(setImmediate);
  stdin.end("morning");
  assert.equal(await text, "Good morning");
});

test("nobody waits long for a pipe through which nothing comes", async (t) => {
  replaceInput(t);
  const text = pipedText(signal);
  t.mock.timers.tick(5000);
  assert.equal(await text, "");
});

function replaceInput(t: TestContext): PassThrough {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const input = new PassThrough();
  t.mock.getter(process, "stdin", () => input as unknown as typeof process.stdin);
  return input;
}
