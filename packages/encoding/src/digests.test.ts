/*
 * Checks hashing, random tokens, text encodings and byte comparison, mostly with small values
 * worked out by hand. The portable SHA-256 is held against the platform's, first directly and then
 * through a second copy of the module loaded while the platform's is out of reach.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  bytesToHex,
  decodeBase64,
  encodeBase64,
  encodeBase64Url,
  hexToBytes,
  parseBase64Url,
  randomBytes,
  randomToken,
  sha256,
  sha256Hex,
  timingSafeEqualBytes,
  utf8ByteLength,
  utf8Decode,
} from "./digests.ts";
import { portableDigest } from "./portable-digest.ts";

test("the portable digest and the platform's agree on every length around a block", () => {
  // Padding takes at least nine bytes of a 64-byte block: 55 bytes still fit in one, 56 need a
  // second. The same step comes at 119 and 120.
  for (const length of [0, 1, 55, 56, 63, 64, 65, 119, 120, 1000]) {
    const bytes = randomBytes(length);
    assert.deepEqual(portableDigest(bytes), sha256(bytes));
    // A view that starts one byte into its buffer shows whether the digest respects the offset.
    assert.deepEqual(portableDigest(bytes.subarray(1)), sha256(bytes.subarray(1)));
  }
  assert.deepEqual(portableDigest("é\ud800"), sha256("é\ufffd"));
  assert.equal(sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
});

test("a platform without hashing of its own gives the same digests", async (t) => {
  // Taking `hash` out of undefined throws, which the module catches and answers by using the
  // portable digest.
  t.mock.method(process, "getBuiltinModule", () => undefined);
  // Loaded anew, since a module chooses its digest once.
  const anew = "./digests.ts?anew";
  const portable: typeof import("./digests.ts") = await import(anew);
  assert.equal(portable.hostDigest(), undefined);
  assert.deepEqual(portable.sha256("abc"), sha256("abc"));
  assert.equal(portable.sha256Hex("abc"), sha256Hex("abc"));
});

test("a token is 43 characters that pass through URLs and headers", () => {
  // 32 bytes are 256 bits; at six bits a character that takes 43, without padding.
  assert.match(randomToken(), /^[\w-]{43}$/);
  assert.notEqual(randomToken(), randomToken());
  // One byte more than a single call to `getRandomValues` may fill, so a second slice is needed.
  assert.equal(randomBytes(65_537).length, 65_537);
});

test("base64 is read in either alphabet, with or without padding, past foreign characters, up to the first =", () => {
  const bytes = Uint8Array.of(0xfb, 0xff, 0xfe, 0x01);
  assert.equal(encodeBase64(bytes), "+//+AQ==");
  assert.equal(encodeBase64Url(bytes), "-__-AQ");
  // In "AR" the last four bits belong to no byte and are dropped, so it reads as 0x01 just like
  // "AQ".
  for (const text of ["+//+AQ==", "-__-AQ", " +/_\n-AQ", "+//+AR", "+//+AQ=zzzz"]) {
    assert.deepEqual(decodeBase64(text), bytes, text);
  }
  assert.equal(decodeBase64("====").length, 0);
});

test("only the one base64url text of some bytes is parsed", () => {
  assert.deepEqual(parseBase64Url("-__-AQ"), Uint8Array.of(0xfb, 0xff, 0xfe, 0x01));
  // Each of these decodes to something, but encoding that again gives another text: padding, stray
  // last bits, the other alphabet, a lone last character, a line feed.
  for (const text of ["-__-AQ==", "-__-AR", "+//+AQ", "-__-A", "-__-AQ\n"])
    assert.equal(parseBase64Url(text), null, text);
});

test("hex reading stops at the first pair that isn't hex", () => {
  assert.deepEqual(hexToBytes("0Aff"), Uint8Array.of(10, 255));
  // The pair "g0" ends the reading, so the valid "ff" after it is lost; below, a single last digit
  // is dropped.
  assert.deepEqual(hexToBytes("0ag0ff"), Uint8Array.of(10));
  assert.deepEqual(hexToBytes("0af"), Uint8Array.of(10));
  assert.equal(bytesToHex(Uint8Array.of(10, 255)), "0aff");
});

test("only equal bytes compare equal", () => {
  assert.equal(timingSafeEqualBytes(Uint8Array.of(1, 2), Uint8Array.of(1, 2)), true);
  assert.equal(timingSafeEqualBytes(Uint8Array.of(1, 2), Uint8Array.of(1, 3)), false);
  assert.equal(timingSafeEqualBytes(Uint8Array.of(1, 2), Uint8Array.of(1)), false);
});

test("UTF-8 lengths count lone surrogates as three bytes, and decoding keeps a byte-order mark", () => {
  for (const [text, length] of [
    ["a", 1],
    ["é", 2],
    ["€", 3],
    ["😀", 4],
    ["\ud83d", 3],
    ["\ud83da", 4],
  ] as const) {
    assert.equal(utf8ByteLength(text), length);
  }
  // The byte 0xff can't occur in UTF-8 and becomes U+FFFD, while the three bytes of the mark stay
  // as U+FEFF.
  assert.equal(utf8Decode(Uint8Array.of(0xef, 0xbb, 0xbf, 0x61, 0xff)), "\ufeffa\ufffd");
});
