import { createPublicKey, diffieHellman, hkdfSync, type KeyObject } from "node:crypto";
import { decodeBase64, encodeBase64Url, parseBase64Url, sha256, utf8ByteLength } from "@quillmoor/encoding/digests";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { NONCE_BYTES, open, seal } from "@quillmoor/secret-storage/aes-gcm";
import { validateEnvironmentName } from "./environment-names.ts";
import type { Environment } from "./execution-environment-snapshot.ts";
import { isLaunchText, refuseLaunchUnless } from "./launch-admission.ts";
import { type BoundContext, type EnvironmentLaunchPurpose, isEnvironmentLaunchPurpose } from "./launch-context.ts";
import { copyMembers, type MemberRules } from "./member-rules.ts";

/** Who opens a capsule: one process, by a key that it has made for itself. */
export interface EnvironmentLaunchTarget {
  readonly purpose: EnvironmentLaunchPurpose;
  readonly instance: string;
  readonly key: string;
}

/** For how long a capsule can be opened, at the most. */
export const CAPSULE_MS = 60_000;

const MAX_VARIABLES = 200;
const MAX_VALUE_BYTES = 16_384;
const MAX_TOTAL_BYTES = 131_072;

/** What stands before the 32 bytes of every public X25519 key. */
const KEY_PREFIX = Buffer.from("302a300506032b656e032100", "hex");
const KEY_BYTES = KEY_PREFIX.length + 32;

const TARGET: MemberRules<EnvironmentLaunchTarget> = {
  purpose: isEnvironmentLaunchPurpose,
  instance: isLaunchText,
  key: (value): value is string => publicKeyBytes(value) !== undefined,
};

export function target(value: unknown): EnvironmentLaunchTarget {
  const recipient = copyMembers(value, TARGET);
  refuseLaunchUnless(recipient !== undefined);
  return recipient;
}

export function publicKey(text: unknown): KeyObject {
  const bytes = publicKeyBytes(text);
  refuseLaunchUnless(bytes !== undefined);
  return createPublicKey({ key: bytes, format: "der", type: "spki" });
}

/** The text by which others know the owner of a private key. */
export function publicKeyText(privateKey: KeyObject): string {
  return createPublicKey(privateKey).export({ format: "der", type: "spki" }).toString("base64url");
}

/** A key has one text only, as keys are compared by it. The platform's own parser would take others too. */
function publicKeyBytes(text: unknown): Buffer | undefined {
  const bytes = typeof text === "string" && text.length <= 256 ? parseBase64Url(text) : null;
  if (bytes?.length !== KEY_BYTES) return undefined;
  const key = Buffer.from(bytes);
  return key.subarray(0, KEY_PREFIX.length).equals(KEY_PREFIX) ? key : undefined;
}

/** What a capsule says beside its variables, and what these are bound to. */
export interface CapsuleFacts {
  /** The public key of whoever seals it. */
  readonly issuer: string;
  readonly target: EnvironmentLaunchTarget;
  readonly bound: BoundContext;
  /** The last moment at which it opens, in milliseconds since 1970. */
  readonly expires: number;
  /** Twelve bytes, as text. */
  readonly nonce: string;
}

/** The sealed variables, for the owner of the peer's key and for nobody who believes other facts. */
export function sealVariables(
  facts: CapsuleFacts,
  privateKey: KeyObject,
  peer: KeyObject,
  values: Environment,
): string {
  const clear = Buffer.from(JSON.stringify(values));
  const { key, aad, nonce } = sharedKey(facts, privateKey, peer);
  try {
    return encodeBase64Url(seal(key, aad, clear, nonce).subarray(NONCE_BYTES));
  } finally {
    key.fill(0);
    clear.fill(0);
  }
}

export function openVariables(
  facts: CapsuleFacts,
  privateKey: KeyObject,
  peer: KeyObject,
  payload: Uint8Array,
): Environment {
  const { key, aad, nonce } = sharedKey(facts, privateKey, peer);
  let clear: Buffer | undefined;
  try {
    clear = open(key, aad, Buffer.concat([nonce, payload]));
    return deliveredVariables(JSON.parse(clear.toString()));
  } finally {
    key.fill(0);
    clear?.fill(0);
  }
}

/** Never change it: the two sides may be of different versions. */
function header({ issuer, target, bound: { version, context }, expires, nonce }: CapsuleFacts): Buffer {
  const label = `quillmoor-environment-capsule-v${version}`;
  return Buffer.from(JSON.stringify([label, issuer, target, context, expires, nonce]));
}

/** The key of one capsule, the same on both sides, and what goes with it into the cipher. */
function sharedKey(facts: CapsuleFacts, privateKey: KeyObject, peer: KeyObject) {
  const nonce = decodeBase64(facts.nonce);
  const aad = header(facts);
  const secret = diffieHellman({ privateKey, publicKey: peer });
  try {
    return { key: new Uint8Array(hkdfSync("sha256", secret, nonce, sha256(aad), 32)), aad, nonce };
  } finally {
    secret.fill(0);
  }
}

/** The rule for what a capsule may carry, on both sides. */
export function deliveredVariables(value: unknown): Environment {
  refuseLaunchUnless(isRecord(value));
  const entries = Object.entries(value);
  refuseLaunchUnless(entries.length <= MAX_VARIABLES);
  let total = 0;
  for (const [name, text] of entries) {
    validateEnvironmentName(name);
    refuseLaunchUnless(typeof text === "string" && !text.includes("\0"));
    const bytes = utf8ByteLength(text);
    total += bytes;
    refuseLaunchUnless(bytes <= MAX_VALUE_BYTES && total <= MAX_TOTAL_BYTES);
  }
  return value as Environment;
}
