/*
 * Checks that a generated signing key has the parts SSH expects and that its two halves belong
 * together, by signing with one and verifying with the other.
 */
import assert from "node:assert/strict";
import { createPublicKey, hash, sign, verify } from "node:crypto";
import { test } from "node:test";
import { generateGitSigningKey } from "./git-signing-key.ts";

test("a signing key's public half is in SSH's form and checks what the private half signs", () => {
  const { publicKey, fingerprint, privateKey, registration } = generateGitSigningKey();
  const [type, encoded] = publicKey.split(" ");
  const blob = Buffer.from(encoded!, "base64");
  assert.equal(type, "ssh-ed25519");
  // Each part follows a four-byte length: 11 for the type name, then 32, which reads as a space.
  // That makes 4 + 11 + 4 = 19 bytes before the raw key.
  assert.equal(blob.subarray(0, 19).toString("latin1"), "\0\0\0\x0bssh-ed25519\0\0\0 ");
  // A SHA-256 digest takes 44 base64 characters, the last of them padding, which SSH fingerprints
  // leave off.
  assert.equal(fingerprint, `SHA256:${hash("sha256", blob, "base64").slice(0, 43)}`);
  assert.equal(registration, "pending");
  const x = blob.subarray(19).toString("base64url");
  const text = Buffer.from("a commit");
  const key = createPublicKey({ key: { kty: "OKP", crv: "Ed25519", x }, format: "jwk" });
  assert.equal(verify(null, text, key, sign(null, text, privateKey)), true);
  assert.notEqual(generateGitSigningKey().publicKey, publicKey);
});
