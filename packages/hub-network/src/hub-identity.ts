import { createPublicKey } from "node:crypto";
import { encodeBase64, sha256Hex } from "@quillmoor/encoding/digests";
import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import { isProvider } from "@quillmoor/identity-core/patterns";

/** Who vouches for the people of a hub. */
export interface HubIdentityAuthority {
  readonly issuer: string;
  /** An Ed25519 key in PEM form. */
  readonly publicKey: string;
  readonly providers: readonly string[];
}

export function validHubId(value: unknown): value is string {
  return typeof value === "string" && /^hub-[a-f0-9]{40}$/.test(value);
}

/** The id of the hub with this key; its private key gives the same one. */
export function hubId(publicKey: string): string {
  const der = createPublicKey(publicKey).export({ type: "spki", format: "der" });
  // Of the key's base64 text, not of its bytes: every hub knows the others by this.
  return `hub-${sha256Hex(encodeBase64(der)).slice(0, 40)}`;
}

/** A web origin, exactly as a URL parser writes it. */
export function publicOrigin(value: unknown): string {
  if (isText(value, { max: 2048 }) && /^https?:/.test(value) && URL.parse(value)?.origin === value) return value;
  throw new Error("Invalid origin");
}

/** Where a hub is reached: its credentials may cross a network only under TLS. */
export function transportEndpoint(value: unknown): string {
  const origin = publicOrigin(value);
  const { protocol, hostname } = new URL(origin);
  if (protocol !== "https:" && hostname !== "127.0.0.1") throw new Error("Hub connections require HTTPS");
  return origin;
}

/** A checked copy that names each provider once. */
export function authority(input: unknown): HubIdentityAuthority {
  if (isRecord(input)) {
    const { issuer, publicKey, providers } = input;
    if (
      typeof issuer === "string" &&
      /^[A-Za-z0-9._-]{1,128}$/.test(issuer) &&
      isText(publicKey, { max: 4096 }) &&
      createPublicKey(publicKey).asymmetricKeyType === "ed25519" &&
      Array.isArray(providers) &&
      providers.length >= 1 &&
      providers.length <= 16 &&
      providers.every(isProvider)
    ) {
      return { issuer, publicKey, providers: [...new Set(providers)] };
    }
  }
  throw new Error("Invalid identity authority");
}
