/*
 * Checks the frames of the terminal owner: one JSON value, ended by a line feed, of at most
 * 4,194,304 bytes. What the encoder writes is given back to the reader, whole or byte by byte, and
 * both sides are tried at the limit and just beyond it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  encodeOutputFrame,
  encodeTerminalOwnerFrame,
  TERMINAL_OWNER_FRAME_BYTES,
  terminalOwnerFrameReader,
} from "./terminal-frames.ts";

const overBudget = { message: "Terminal owner frame exceeds its budget" };

test("frames are read whole, however they arrive", () => {
  // The ä takes two bytes, so reading byte by byte also cuts through a letter.
  const frames = [{ id: 1, text: "ä\n" }, { id: 2 }];
  const bytes = Buffer.concat(frames.map(encodeTerminalOwnerFrame));
  assert.deepEqual([...terminalOwnerFrameReader()(bytes)], frames);
  const read = terminalOwnerFrameReader();
  assert.deepEqual(
    [...bytes].flatMap((byte) => [...read(Uint8Array.of(byte))]),
    frames,
  );
});

test("output is framed like everything else", () => {
  for (const processHandle of ["terminal", 'ä"\n']) {
    const params = { processHandle, sequence: 7, stream: "stdout", deltaBase64: "eA==" } as const;
    assert.equal(encodeOutputFrame(params), `${encodeTerminalOwnerFrame({ method: "process/outputDelta", params })}`);
  }
});

test("the largest frame is written and read, and one byte more isn't written", () => {
  // Around the text stand 12 bytes, line feed included, which leaves 4,194,292 letters.
  const largest = { text: "x".repeat(TERMINAL_OWNER_FRAME_BYTES - '{"text":""}\n'.length) };
  const frame = encodeTerminalOwnerFrame(largest);
  assert.equal(frame.length, 4_194_304);
  assert.deepEqual([...terminalOwnerFrameReader()(frame)], [largest]);
  assert.throws(() => encodeTerminalOwnerFrame({ text: `${largest.text}x` }), overBudget);
});

test("reading fails as soon as a frame grows too large, and at what isn't JSON", () => {
  const read = terminalOwnerFrameReader();
  // Exactly the limit is still held without an error, and the next byte exceeds it.
  assert.deepEqual([...read(Buffer.alloc(4_194_304, "x"))], []);
  assert.throws(() => [...read(Buffer.from("x"))], overBudget);
  assert.throws(() => [...terminalOwnerFrameReader()(Buffer.from("\n"))], SyntaxError);
});
