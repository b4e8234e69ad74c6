// Sealing 20 variables, held against the cryptography alone: key agreement, key derivation and encryption.

import { diffieHellman, generateKeyPairSync, hkdfSync, randomBytes } from "node:crypto";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { seal } from "@quillmoor/secret-storage/aes-gcm";
import { publicKeyText } from "./environment-capsule.ts";
import { EnvironmentLaunchIssuer } from "./environment-launch-issuer.ts";
import { terminal } from "./testing/launches.ts";

/**
 * How many capsules one timed round seals, on either side.
 */
const CAPSULES = 500;

/**
 * Both sides use the same two key pairs, made once, so making keys is in neither time.
 */
const issuer = generateKeyPairSync("x25519").privateKey;
const recipient = generateKeyPairSync("x25519");
const variables = Object.fromEntries(Array.from({ length: 20 }, (_, index) => [`VARIABLE_${index}`, "v".repeat(40)]));
/**
 * Serialized ahead of the timing: the plain side pays for no JSON, and the ratio shows what the
 * issuer adds around the cryptography.
 */
const clear = Buffer.from(JSON.stringify(variables));

const launchIssuer = new EnvironmentLaunchIssuer(Date.now, issuer);
const target = { purpose: "terminal", instance: "run-1", key: publicKeyText(recipient.privateKey) } as const;
const context = { version: 2, admission: terminal } as const;

/**
 * Nothing is awaited between the actions, so both must do their work synchronously.
 */
const repeat = (action: () => unknown) => () => {
  for (let count = 0; count < CAPSULES; count += 1) action();
};
await reportComparedTimes(
  "seal",
  repeat(() =>
    launchIssuer.seal(
      target,
      context,
      () => variables,
      () => {},
    ),
  ),
  repeat(() => {
    // One fresh nonce per capsule serves as the salt of the key derivation and as the nonce of the
    // encryption.
    const nonce = randomBytes(12);
    const secret = diffieHellman({ privateKey: issuer, publicKey: recipient.publicKey });
    const key = Buffer.from(hkdfSync("sha256", secret, nonce, "", 32));
    seal(key, Buffer.alloc(0), clear, nonce);
  }),
  "the bare cryptography",
  2,
);
