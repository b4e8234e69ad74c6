/*
 * Turns one launch request into a text that only the holder of the recipient's private key can
 * decrypt. The recipient and context are checked before any variable is read, then the variables
 * are checked, encrypted under facts that the envelope repeats, and encoded behind a version
 * prefix. The issuer's single private key serves every seal until it is closed.
 */
import { generateKeyPairSync, type KeyObject, randomBytes } from "node:crypto";
import { encodeBase64Url } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { NONCE_BYTES } from "@quillmoor/secret-storage/aes-gcm";
import {
  CAPSULE_MS,
  deliveredVariables,
  type EnvironmentLaunchTarget,
  publicKey,
  publicKeyText,
  sealVariables,
  target,
} from "./environment-capsule.ts";
import type { Environment } from "./execution-environment-snapshot.ts";
import { environmentLaunchUnavailable, refuseLaunchUnless } from "./launch-admission.ts";
import { bound, type EnvironmentLaunchContext } from "./launch-context.ts";

/** Seals environments in capsules that one process can open, for one launch. */
export class EnvironmentLaunchIssuer {
  /** By which those who open the capsules know this issuer. */
  readonly key: string;
  readonly #clock: () => number;
  /**
   * Undefined once closed, while the public text in `key` stays readable.
   */
  #privateKey: KeyObject | undefined;

  /**
   * A public key or one of another curve is refused here, before `publicKeyText` or a seal could
   * use it.
   */
  constructor(clock: () => number = Date.now, privateKey: KeyObject = generateKeyPairSync("x25519").privateKey) {
    refuseLaunchUnless(privateKey.type === "private" && privateKey.asymmetricKeyType === "x25519");
    this.#clock = clock;
    this.#privateKey = privateKey;
    this.key = publicKeyText(privateKey);
  }

  /** `assertCurrent` raises once the launch is no longer admitted: no capsule leaves when that happens meanwhile. */
  seal(
    to: EnvironmentLaunchTarget,
    context: EnvironmentLaunchContext,
    read: () => Environment,
    assertCurrent: () => void,
    validUntil = Number.POSITIVE_INFINITY,
  ): string {
    try {
      refuseLaunchUnless(this.#privateKey !== undefined);
      const recipient = target(to);
      const admitted = bound(recipient, context);
      // With the clock at 1,000, no limit gives 61,000 and a `validUntil` of 31,000 gives 31,000;
      // a NaN limit stays NaN and is refused below.
      const expires = Math.min(this.#clock() + CAPSULE_MS, validUntil);
      refuseLaunchUnless(isWholeNumber(expires) && expires > this.#clock());
      assertCurrent();
      const variables = deliveredVariables(read());
      assertCurrent();
      // Fresh for each seal, since the receiver refuses a nonce that it has consumed.
      const nonce = encodeBase64Url(randomBytes(NONCE_BYTES));
      const facts = { issuer: this.key, target: recipient, bound: admitted, expires, nonce };
      const payload = sealVariables(facts, this.#privateKey, publicKey(recipient.key), variables);
      assertCurrent();
      const envelope = { issuer: this.key, target: recipient, context: admitted.context, expires, nonce, payload };
      return `env${admitted.version}.${encodeBase64Url(JSON.stringify(envelope))}`;
    } catch {
      // Whatever `read` or `assertCurrent` raised is replaced, so callers see one error for every
      // refusal.
      throw environmentLaunchUnavailable();
    }
  }

  /** Every later seal is refused. */
  close(): void {
    this.#privateKey = undefined;
  }
}
