import assert from "node:assert/strict";
import { test } from "node:test";
import { decodeMuxText, encodeMuxText } from "./mux.ts";

test("text crosses the relay as it is, and malformed bytes don't pass for text", () => {
  const text = "\uFEFFgrüezi 👋";
  assert.equal(decodeMuxText(encodeMuxText(text)), text);
  assert.throws(() => decodeMuxText(Uint8Array.of(0x61, 0xff)), TypeError);
});
