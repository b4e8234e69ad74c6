import { canonicalJson } from "./canonical-json.ts";
import { sha256Hex } from "./digests.ts";

/** Tells whether a request is the same as an earlier one. Digests are stored: never change what one covers. */
export function canonicalDigest(value: unknown): string {
  return sha256Hex(canonicalJson(value));
}
