import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

const ALGORITHM = "aes-256-gcm";
export const NONCE_BYTES = 12;
export const TAG_BYTES = 16;

/**
 * Encrypts under a key of 32 bytes, bound to the associated data, as one value: nonce, ciphertext, tag. A format that
 * keeps the nonce elsewhere takes the value from `NONCE_BYTES` on, and puts the nonce before it again to open it. A
 * nonce of the caller's own must never have served under this key.
 */
export function seal(key: Uint8Array, aad: Uint8Array, clear: Uint8Array, nonce?: Uint8Array): Buffer {
  const used = nonce ?? randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(ALGORITHM, key, used, { authTagLength: TAG_BYTES });
  cipher.setAAD(aad);
  return Buffer.concat([used, cipher.update(clear), cipher.final(), cipher.getAuthTag()]);
}

/** The clear bytes, which are the caller's to wipe. Fails for another key, other associated data or any changed bit. */
export function open(key: Uint8Array, aad: Uint8Array, sealed: Uint8Array): Buffer {
  if (sealed.length < NONCE_BYTES + TAG_BYTES) throw new RangeError("Sealed value is too short");
  const decipher = createDecipheriv(ALGORITHM, key, sealed.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES });
  decipher.setAAD(aad);
  decipher.setAuthTag(sealed.subarray(-TAG_BYTES));
  const clear = decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES));
  try {
    decipher.final();
    return clear;
  } catch (error) {
    clear.fill(0);
    throw error;
  }
}
