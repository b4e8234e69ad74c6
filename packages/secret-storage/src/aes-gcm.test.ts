/*
 * Checks that sealing and opening are inverse, that opening fails once the key, the associated
 * data or a byte is different, and that the layout agrees with a published vector. Most checks let
 * `seal` draw its nonce; the vector passes one in, which makes the result repeatable.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { NONCE_BYTES, open, seal, TAG_BYTES } from "./aes-gcm.ts";

const key = Buffer.alloc(32, 7);
const aad = Buffer.from("row 1");

test("a sealed value opens under its key and its associated data alone", () => {
  const sealed = seal(key, aad, Buffer.from("secret"));
  assert.equal(sealed.length, NONCE_BYTES + "secret".length + TAG_BYTES);
  assert.equal(open(key, aad, sealed).toString(), "secret");
  assert.equal(open(key, aad, seal(key, aad, Buffer.alloc(0))).length, 0);
  // The same input seals differently each time because a new nonce is drawn.
  assert.notDeepEqual(seal(key, aad, Buffer.from("secret")), sealed);

  assert.throws(() => open(Buffer.alloc(32, 8), aad, sealed));
  assert.throws(() => open(key, Buffer.from("row 2"), sealed));
  // With 12 + 6 + 16 = 34 bytes, these are byte 0 of the nonce, byte 12 where the ciphertext
  // starts, and byte 33 at the end of the tag.
  for (const place of [0, NONCE_BYTES, sealed.length - 1]) {
    const changed = Buffer.from(sealed);
    changed[place]! ^= 1;
    assert.throws(() => open(key, aad, changed), `byte ${place}`);
  }
  // 27 bytes are one fewer than nonce and tag need, so the length check refuses them before any
  // decryption.
  assert.throws(() => open(key, aad, sealed.subarray(0, NONCE_BYTES + TAG_BYTES - 1)), RangeError);
});

// Test case 16 of the proposal in which GCM was published.
test("the layout is nonce, ciphertext and tag of the standard cipher", () => {
  const hex = (text: string) => Buffer.from(text, "hex");
  const sealed = seal(
    hex("feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308"),
    hex("feedfacedeadbeeffeedfacedeadbeefabaddad2"),
    hex(
      "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39",
    ),
    hex("cafebabefacedbaddecaf888"),
  );
  assert.equal(sealed.subarray(0, NONCE_BYTES).toString("hex"), "cafebabefacedbaddecaf888");
  assert.equal(sealed.subarray(-TAG_BYTES).toString("hex"), "76fc6ece0f4e1768cddf8853bb2d551b");
});
