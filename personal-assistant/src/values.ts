import { canonicalJson } from "@quillmoor/encoding/canonical-json";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";

/** Of a text the digest of its own bytes, of anything else that of its canonical JSON. */
export function digest(value: unknown): string {
  return sha256Hex(typeof value === "string" ? value : canonicalJson(value));
}

export function requireText(value: unknown, name: string, max = 20_000): string {
  if (!isText(value, { max, blank: false })) throw new Error(`${name} must contain 1..${max} characters`);
  return value;
}

/** In ms since 1970. */
export function epochTime(value: unknown, name: string): number {
  if (!isWholeNumber(value)) throw new Error(`${name} must be an epoch millisecond integer`);
  return value;
}

/** The id of a bot, an agent or an assignment, which also names folders. */
export function isResourceId(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9][A-Za-z0-9_-]{0,79}$/.test(value);
}

/** What an object holds that may have only these members; null for anything else. An undefined one isn't there. */
export function membersOf(value: unknown, allowed: readonly string[]): Record<string, unknown> | null {
  if (!isRecord(value)) return null;
  const members = Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined));
  return hasMembers(members, [], allowed) ? members : null;
}

/** The order of names in journals and lists; with no locale named it would depend on the machine. */
export const compareNames = new Intl.Collator("en").compare;
