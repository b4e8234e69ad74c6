import assert from "node:assert/strict";
import { PassThrough } from "node:stream";
import { type TestContext, test } from "node:test";
import { PipedText } from "./piped-text.ts";

const { signal } = new AbortController();

test("a pipe is read to its end, however late and slowly its text comes", async (t) => {
  const input = replaceInput(t);
  const piped = new PipedText(signal);
  const inTime = piped.begins(5000);
  t.mock.timers.tick(5000);
  assert.equal(await inTime, false);

  const late = piped.begins(60_000);
  input.write("\n");
  input.write("Good ");
  assert.equal(await late, true);
  const text = piped.read();
  t.mock.timers.tick(3_600_000);
  input.end("morning\n");
  assert.equal(await text, "Good morning");
});

test("nobody waits for a pipe that ends without a word", async (t) => {
  const input = replaceInput(t);
  const piped = new PipedText(signal);
  const begins = piped.begins(5000);
  input.end("\n");
  assert.deepEqual([await begins, piped.isOpen], [false, false]);
});

function replaceInput(t: TestContext): PassThrough {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const input = new PassThrough();
  t.mock.getter(process, "stdin", () => input as unknown as typeof process.stdin);
  return input;
}
