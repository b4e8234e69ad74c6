import { generateKeyPairSync, type KeyObject } from "node:crypto";
import { parseBase64Url, utf8Decode } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { NONCE_BYTES } from "@quillmoor/secret-storage/aes-gcm";
import {
  CAPSULE_MS,
  type CapsuleFacts,
  type EnvironmentLaunchTarget,
  openVariables,
  publicKey,
  publicKeyText,
  target,
} from "./environment-capsule.ts";
import { ExecutionEnvironmentSnapshot } from "./execution-environment-snapshot.ts";
import {
  admittedScope,
  canonicalEnvironmentLaunchAdmission,
  type ExecutionScope,
  environmentLaunchUnavailable,
  refuseLaunchUnless,
} from "./launch-admission.ts";
import {
  type BoundContext,
  bound,
  type EnvironmentLaunchContext,
  type EnvironmentLaunchPurpose,
} from "./launch-context.ts";

export interface EnvironmentLaunchReceiverOptions {
  readonly purpose: EnvironmentLaunchPurpose;
  readonly instance: string;
  /** The key of the only issuer whose capsules are opened. */
  readonly issuer: string;
  /** Raises unless the launch is admitted now. */
  readonly authorize: (expected: EnvironmentLaunchContext) => Promise<void>;
  readonly clock?: () => number;
}

interface Envelope extends CapsuleFacts {
  readonly payload: Uint8Array;
}

const ENVELOPE = ["issuer", "target", "context", "expires", "nonce", "payload"];
const MAX_CAPSULE = 2_097_152;
const MAX_OPENING = 16;
const MAX_CONSUMED = 4_096;
const MAX_LAUNCHED = 4_096;

/** Opens the capsules that were sealed for this process, each of them once. */
export class EnvironmentLaunchReceiver {
  /** What an issuer has to know to seal for this process. */
  readonly target: EnvironmentLaunchTarget;
  readonly #issuer: string;
  readonly #issuerKey: KeyObject;
  readonly #authorize: EnvironmentLaunchReceiverOptions["authorize"];
  readonly #clock: () => number;
  #privateKey: KeyObject | undefined;
  #opening = 0;
  /** The nonces of opened capsules, until these have expired anyway. */
  readonly #consumed = new Map<string, number>();
  /** The creations and terminals that had their environment, the oldest first. */
  readonly #launched = new Set<string>();

  constructor({ purpose, instance, issuer, authorize, clock = Date.now }: EnvironmentLaunchReceiverOptions) {
    const { privateKey } = generateKeyPairSync("x25519");
    this.#issuerKey = publicKey(issuer);
    this.#issuer = issuer;
    this.#authorize = authorize;
    this.#clock = clock;
    this.#privateKey = privateKey;
    this.target = target({ purpose, instance, key: publicKeyText(privateKey) });
  }

  /** `expected` is what this process itself knows of the launch: a capsule for anything else stays shut. */
  async open(capsule: unknown, expected: EnvironmentLaunchContext): Promise<ExecutionEnvironmentSnapshot> {
    refuseLaunchUnless(this.#privateKey !== undefined && this.#opening < MAX_OPENING);
    this.#opening += 1;
    try {
      return await this.#open(capsule, bound(this.target, expected));
    } catch {
      throw environmentLaunchUnavailable();
    } finally {
      this.#opening -= 1;
    }
  }

  /** Every later open is refused, and those under way fail. */
  close(): void {
    this.#privateKey = undefined;
    this.#consumed.clear();
    this.#launched.clear();
  }

  async #open(capsule: unknown, expected: BoundContext): Promise<ExecutionEnvironmentSnapshot> {
    const envelope = this.#parse(capsule, expected);
    const launch = onceOnly(expected);
    this.#currentKey(envelope, launch);
    await this.#authorize(expected.context);
    const key = this.#currentKey(envelope, launch);
    const variables = openVariables(envelope, key, this.#issuerKey, envelope.payload);
    await this.#authorize(expected.context);
    // Nothing waits from here on: of two capsules for one launch that are opened at once, one is refused.
    this.#currentKey(envelope, launch);
    this.#consume(envelope, launch);
    return new ExecutionEnvironmentSnapshot(scopeOf(expected), variables);
  }

  #parse(capsule: unknown, expected: BoundContext): Envelope {
    const prefix = `env${expected.version}.`;
    refuseLaunchUnless(typeof capsule === "string" && capsule.length <= MAX_CAPSULE && capsule.startsWith(prefix));
    const envelope: unknown = JSON.parse(utf8Decode(bytesOf(capsule.slice(prefix.length))));
    refuseLaunchUnless(isRecord(envelope) && hasMembers(envelope, ENVELOPE));
    const { issuer, expires, nonce, payload } = envelope;
    const facts = [issuer, target(envelope.target), bound(this.target, envelope.context)];
    refuseLaunchUnless(JSON.stringify(facts) === JSON.stringify([this.#issuer, this.target, expected]));
    refuseLaunchUnless(isWholeNumber(expires) && typeof nonce === "string" && bytesOf(nonce).length === NONCE_BYTES);
    return { issuer: this.#issuer, target: this.target, bound: expected, expires, nonce, payload: bytesOf(payload) };
  }

  /** The private key, while the capsule may still be opened. */
  #currentKey({ expires, nonce }: Envelope, launch: string | undefined): KeyObject {
    const now = this.#clock();
    refuseLaunchUnless(this.#privateKey !== undefined && now < expires && expires <= now + CAPSULE_MS);
    refuseLaunchUnless(!this.#consumed.has(nonce) && !(launch !== undefined && this.#launched.has(launch)));
    return this.#privateKey;
  }

  #consume({ expires, nonce }: Envelope, launch: string | undefined): void {
    const now = this.#clock();
    for (const [other, expiry] of this.#consumed) if (expiry <= now) this.#consumed.delete(other);
    refuseLaunchUnless(this.#consumed.size < MAX_CONSUMED);
    this.#consumed.set(nonce, expires);
    if (launch === undefined) return;
    const [oldest] = this.#launched;
    if (oldest !== undefined && this.#launched.size >= MAX_LAUNCHED) this.#launched.delete(oldest);
    this.#launched.add(launch);
  }
}

function bytesOf(text: unknown): Uint8Array {
  const bytes = typeof text === "string" ? parseBase64Url(text) : null;
  refuseLaunchUnless(bytes !== null);
  return bytes;
}

/** What names a launch that gets one environment only. A turn may get more, each in a capsule of its own. */
function onceOnly({ version, context }: BoundContext): string | undefined {
  if (version === 1 || context.admission.kind === "turn") return undefined;
  return canonicalEnvironmentLaunchAdmission(context.admission);
}

function scopeOf({ version, context }: BoundContext): ExecutionScope {
  return version === 1 ? context.scope : admittedScope(context.admission);
}
