import { portableDigest } from "./portable-digest.ts";

export type Digest = (data: string | Uint8Array) => Uint8Array;

/** The platform's own SHA-256, or nothing where the platform was built without it. */
export function hostDigest(): Digest | undefined {
  const hash = hostHash();
  return hash && ((data) => new Uint8Array(hash("sha256", data, "buffer")));
}

/** Fetched, not imported: where it is missing, an import would fail before the portable digest could serve. */
function hostHash(): typeof import("node:crypto").hash | undefined {
  try {
    const { hash } = process.getBuiltinModule("node:crypto");
    hash("sha256", "");
    return hash;
  } catch {
    return undefined;
  }
}

const native = hostHash();

export const sha256: Digest = hostDigest() ?? portableDigest;

export const sha256Hex: (data: string | Uint8Array) => string = native
  ? (data) => native("sha256", data, "hex")
  : (data) => bytesToHex(portableDigest(data));

const RANDOM_SLICE = 65_536;

export function randomBytes(size: number): Uint8Array {
  const bytes = new Uint8Array(size);
  for (let start = 0; start < size; start += RANDOM_SLICE) {
    crypto.getRandomValues(bytes.subarray(start, start + RANDOM_SLICE));
  }
  return bytes;
}

/** A bearer secret: 43 characters at the default size. Store only its digest. */
export function randomToken(size = 32): string {
  return encodeBase64Url(randomBytes(size));
}

export function randomUUID(): string {
  return crypto.randomUUID();
}

/** Takes equally long wherever two sequences of one length differ. */
export function timingSafeEqualBytes(left: Uint8Array, right: Uint8Array): boolean {
  if (left.length !== right.length) return false;
  let difference = 0;
  for (let index = 0; index < left.length; index += 1) difference |= left[index]! ^ right[index]!;
  return difference === 0;
}

export function bytesToHex(bytes: Uint8Array): string {
  return asBuffer(bytes).toString("hex");
}

/** Reads hex pairs up to the first that isn't one. */
export function hexToBytes(text: string): Uint8Array {
  return new Uint8Array(Buffer.from(text, "hex"));
}

/** An unpaired surrogate counts as U+FFFD, three bytes. */
export function utf8ByteLength(text: string): number {
  return Buffer.byteLength(text);
}

/** Keeps a leading byte-order mark; malformed sequences become U+FFFD. */
export function utf8Decode(bytes: Uint8Array): string {
  return asBuffer(bytes).toString("utf8");
}

export function encodeBase64(bytes: Uint8Array): string {
  return asBuffer(bytes).toString("base64");
}

export function encodeBase64Url(data: string | Uint8Array): string {
  return (typeof data === "string" ? Buffer.from(data) : asBuffer(data)).toString("base64url");
}

/** Reads both alphabets, skips foreign characters and ends at "="; a caller that needs canonical text re-encodes. */
export function decodeBase64(text: string): Uint8Array {
  return new Uint8Array(Buffer.from(text, "base64"));
}

/** The bytes of a base64url text without padding; null when encoding them gives another text. */
export function parseBase64Url(text: string): Uint8Array | null {
  const bytes = decodeBase64(text);
  return encodeBase64Url(bytes) === text ? bytes : null;
}

function asBuffer(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
