import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import { isProvider, isSubject } from "./patterns.ts";
import type { LoginIdentity } from "./types.ts";

/** A login identity that its provider has vouched for. Stored as JSON text with the fields in this order. */
export interface VerifiedPrincipal extends LoginIdentity {
  readonly provider: string;
  readonly subject: string;
  readonly displayName: string;
  /** The end of the verification; whether it has passed is for the caller to judge. */
  readonly expiresAt: number;
  readonly attributes: Readonly<Record<string, string>>;
  /** Other subjects of this provider under which the person may have been known. */
  readonly aliases: readonly string[];
}

const MAX_ATTRIBUTES = 16;
const MAX_ALIASES = 8;

/** The one gate for principals from outside: a new immutable record with nothing but the known fields. */
export function parsePrincipal(input: unknown): VerifiedPrincipal {
  if (!isRecord(input)) throw new Error("Invalid principal");
  const { provider, subject, displayName, expiresAt, attributes = {}, aliases = [] } = input;
  if (
    !isProvider(provider) ||
    !isSubject(subject) ||
    !isText(displayName, { max: 256 }) ||
    !Number.isSafeInteger(expiresAt)
  ) {
    throw new Error("Invalid principal");
  }
  return Object.freeze({
    provider,
    subject,
    displayName,
    expiresAt: expiresAt as number,
    attributes: parseAttributes(attributes),
    aliases: parseAliases(aliases),
  });
}

/** The binding key under which a login identity is stored. */
export function principalKey({ provider, subject }: LoginIdentity): string {
  return JSON.stringify([provider, subject]);
}

export function parsePrincipalKey(key: string): LoginIdentity {
  const [provider, subject] = JSON.parse(key) as [string, string];
  return { provider, subject };
}

function parseAttributes(value: unknown): Readonly<Record<string, string>> {
  const entries = isRecord(value) ? Object.entries(value) : null;
  if (!entries || entries.length > MAX_ATTRIBUTES || !entries.every(isAttribute)) {
    throw new Error("Invalid principal attributes");
  }
  return Object.freeze(Object.fromEntries(entries));
}

function isAttribute(entry: [string, unknown]): entry is [string, string] {
  const [name, value] = entry;
  return /^[A-Za-z][A-Za-z0-9._-]{0,63}$/.test(name) && isText(value, { max: 256, empty: true });
}

function parseAliases(value: unknown): readonly string[] {
  // Copied first, because `every` would pass over the holes of a list.
  const aliases = Array.isArray(value) && value.length <= MAX_ALIASES ? [...value] : null;
  if (!aliases?.every(isSubject)) throw new Error("Invalid principal aliases");
  return Object.freeze(aliases);
}
