/*
 * Makes the state of a new hub and decides whether an unknown value is a usable state. The check
 * goes from the outside in: members and key pair, then addresses and authority, then the sizes of
 * the lists, then their entries. The small predicates answer true or false and parseHubState
 * chooses the message, but the address helpers and `authority` throw errors of their own, which
 * pass through unchanged. Nothing is remembered between calls.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync } from "node:crypto";
import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { isBearerSecret } from "@quillmoor/identity-core/patterns";
import {
  authority,
  type HubIdentityAuthority,
  hubId,
  publicOrigin,
  transportEndpoint,
  validHubId,
} from "./hub-identity.ts";

/** Everything that a hub keeps. Members that aren't named here are kept as well. */
export interface HubStateDocument {
  readonly schemaVersion: 1;
  /**
   * A safe integer from 0 up.
   */
  readonly revision: number;
  /** PKCS#8 and SPKI texts of one Ed25519 key pair. The hub is who holds it. */
  readonly privateKey: string;
  /**
   * Must equal, character for character, what Node exports for the private key.
   */
  readonly publicKey: string;
  readonly name: string;
  /** Empty until the hub has one; `origin` too. */
  readonly endpoint: string;
  readonly origin: string;
  readonly accepting: boolean;
  readonly forwarding: boolean;
  /**
   * Null and absent both mean that there is none.
   */
  readonly authority?: HubIdentityAuthority | null;
  readonly peers: readonly HubPeer[];
  readonly invitations: readonly HubInvitation[];
  /**
   * Only their number is checked; an entry may be anything.
   */
  readonly audit: readonly unknown[];
}

export interface HubPeer {
  readonly id: string;
  /**
   * Has to be the id that `publicKey` yields, or the peer is refused.
   */
  readonly hubId: string;
  readonly publicKey: string;
  readonly endpoint: string;
  readonly name?: string;
  readonly credential: string;
  readonly allowTransit: boolean;
  readonly origins: readonly string[];
  /** Certificates, in PEM form, that the endpoint's may be signed with. */
  readonly ca?: string;
}

export interface HubInvitation {
  readonly id: string;
  /** Of the secret that the invited hub shows. */
  readonly hash: string;
  /**
   * Whether it has passed isn't judged here, so an expired invitation doesn't make the whole state
   * unreadable.
   */
  readonly expiresAt: number;
  readonly name?: string;
  readonly allowTransit: boolean;
  readonly origins: readonly string[];
  /** Only this hub may accept; its key comes with it. */
  readonly hubId?: string;
  /**
   * Required with `hubId`, and must yield that id. Without `hubId` it isn't looked at.
   */
  readonly publicKey?: string;
}

/**
 * The limits are inclusive: 32 peers pass, 33 don't.
 */
const MAX_PEERS = 32;
const MAX_INVITATIONS = 128;
const MAX_AUDIT_ENTRIES = 200;
/**
 * For one peer or one invitation, not for the whole state.
 */
const MAX_ORIGINS = 64;

/** The state of a hub that nobody knows yet. */
export function initialState(): HubStateDocument {
  // A new pair for each call, so each result is another hub. The encodings must stay those that
  // isKeyPair compares with, or a new hub's own state would be refused.
  const { privateKey, publicKey } = generateKeyPairSync("ed25519", {
    privateKeyEncoding: { type: "pkcs8", format: "pem" },
    publicKeyEncoding: { type: "spki", format: "pem" },
  });
  return {
    schemaVersion: 1,
    revision: 0,
    privateKey,
    publicKey,
    name: "Quillmoor Hub",
    endpoint: "",
    origin: "",
    accepting: false,
    forwarding: false,
    authority: null,
    peers: [],
    invitations: [],
    audit: [],
  };
}

/** Returns the state itself. The first rule that it breaks decides the error, so the order of the checks counts. */
export function parseHubState(input: unknown): HubStateDocument {
  // The order counts: isKeyPair needs a private key that is text, which hasStateMembers has made
  // sure of by then.
  if (!isRecord(input) || !hasStateMembers(input) || !isKeyPair(input.privateKey, input.publicKey)) {
    throw new Error("Invalid Hub state");
  }
  const { endpoint, origin, peers, invitations, audit } = input;
  // Called for the error it may throw; the result isn't used. An empty endpoint skips it, and so
  // does a missing one, which the last check catches.
  if (endpoint) transportEndpoint(endpoint);
  if (origin) publicOrigin(origin);
  if (input.authority !== null && input.authority !== undefined) authority(input.authority);
  // Lengths come first, so an overlong list is refused before a key is derived for each of its
  // entries.
  if (peers.length > MAX_PEERS || invitations.length > MAX_INVITATIONS || audit.length > MAX_AUDIT_ENTRIES) {
    throw new Error("Invalid Hub state size");
  }
  if (!peers.every(isPeer)) throw new Error("Invalid stored peer");
  if (!invitations.every(isInvitation)) throw new Error("Invalid stored invitation");
  // hasStateMembers lets a revision of -1 through as a safe integer; it is refused here, after
  // faults in peers and invitations have had their turn.
  if (typeof endpoint !== "string" || typeof origin !== "string" || !isWholeNumber(input.revision)) {
    throw new Error("Invalid Hub state");
  }
  return input as unknown as HubStateDocument;
}

/**
 * What the first check establishes for the code after it: the lists are arrays, but their entries
 * are still unknown.
 */
interface StateMembers {
  readonly privateKey: string;
  readonly peers: readonly unknown[];
  readonly invitations: readonly unknown[];
  readonly audit: readonly unknown[];
}

function hasStateMembers(state: Record<string, unknown>): state is Record<string, unknown> & StateMembers {
  return (
    state.schemaVersion === 1 &&
    Number.isSafeInteger(state.revision) &&
    Array.isArray(state.peers) &&
    Array.isArray(state.invitations) &&
    Array.isArray(state.audit) &&
    typeof state.accepting === "boolean" &&
    typeof state.forwarding === "boolean" &&
    isName(state.name) &&
    typeof state.privateKey === "string"
  );
}

/**
 * Derives the public key anew instead of believing the stored one, so one hub's private key can't
 * stand beside another's public key.
 */
function isKeyPair(privateKey: string, publicKey: unknown): boolean {
  const key = createPrivateKey(privateKey);
  return (
    key.asymmetricKeyType === "ed25519" && createPublicKey(key).export({ type: "spki", format: "pem" }) === publicKey
  );
}

function isPeer(peer: unknown): boolean {
  return (
    isRecord(peer) &&
    typeof peer.id === "string" &&
    isIdOfKey(peer.hubId, peer.publicKey) &&
    transportEndpoint(peer.endpoint) === peer.endpoint &&
    (peer.name === undefined || isName(peer.name)) &&
    isBearerSecret(peer.credential) &&
    typeof peer.allowTransit === "boolean" &&
    areOrigins(peer.origins) &&
    (peer.ca === undefined || (isText(peer.ca, { max: 16_384 }) && peer.ca.includes("-----BEGIN CERTIFICATE-----")))
  );
}

/**
 * The pattern for `hash` keeps a plain secret from being stored in its place: "secret" is refused.
 */
function isInvitation(invitation: unknown): boolean {
  return (
    isRecord(invitation) &&
    typeof invitation.id === "string" &&
    typeof invitation.hash === "string" &&
    /^[a-f0-9]{64}$/.test(invitation.hash) &&
    Number.isSafeInteger(invitation.expiresAt) &&
    (invitation.name === undefined || isName(invitation.name)) &&
    typeof invitation.allowTransit === "boolean" &&
    areOrigins(invitation.origins) &&
    (invitation.hubId === undefined || isIdOfKey(invitation.hubId, invitation.publicKey))
  );
}

function isName(value: unknown): boolean {
  return isText(value, { max: 128, empty: true });
}

/**
 * The form of the id is checked first, so no key is read for an id that can't match.
 */
function isIdOfKey(id: unknown, publicKey: unknown): boolean {
  return validHubId(id) && typeof publicKey === "string" && hubId(publicKey) === id;
}

/**
 * An empty list passes.
 */
function areOrigins(value: unknown): boolean {
  return (
    Array.isArray(value) && value.length <= MAX_ORIGINS && value.every((origin) => publicOrigin(origin) === origin)
  );
}
