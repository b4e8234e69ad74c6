import { isText } from "@quillmoor/encoding/value-rules";

export function isProvider(value: unknown): value is string {
  return typeof value === "string" && /^[a-z0-9][a-z0-9._-]{0,63}$/.test(value);
}

export function isSubject(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9:@._-]{1,256}$/.test(value);
}

export function isCredentialId(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f-]{36}$/.test(value);
}

/** A bearer secret of 32 random bytes in unpadded base64url. */
export function isBearerSecret(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9_-]{43}$/.test(value);
}

/** The form of a human's actor id, whichever registry it belongs to. */
export function isHumanId(value: unknown): value is string {
  return typeof value === "string" && /^human:\/\/[^/]+\/[^/]+$/.test(value);
}

export function actorName(value: unknown): string {
  if (!isText(value, { max: 256, blank: false, controls: "no C0" })) throw new Error("Invalid actor name");
  return value;
}
