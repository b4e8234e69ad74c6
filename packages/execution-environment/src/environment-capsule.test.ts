/*
 * Seals environment variables with an issuer and opens them with receivers, to fix when a capsule
 * opens and when it stays shut. Most tests build on makeCapsules, whose issuer and receivers share
 * one clock that the tests move by hand. A capsule is text: a version prefix, then JSON in
 * base64url, which the tests take apart to change single members. The test of the format instead
 * decrypts a capsule with bare platform cryptography, so that sealing and opening can't change
 * together unnoticed.
 */
import assert from "node:assert/strict";
import {
  createDecipheriv,
  createHash,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
} from "node:crypto";
import { test } from "node:test";
import type { EnvironmentLaunchTarget } from "./environment-capsule.ts";
import { EnvironmentLaunchIssuer } from "./environment-launch-issuer.ts";
import { EnvironmentLaunchReceiver } from "./environment-launch-receiver.ts";
import type { Environment } from "./execution-environment-snapshot.ts";
import type { EnvironmentLaunchContext } from "./launch-context.ts";
import { terminal, turn, turnContext } from "./testing/launches.ts";

/**
 * Refusals on both sides bear this one message, so a test can't tell from the error which check
 * refused. That is why many tests also show a neighbouring case that succeeds.
 */
const UNAVAILABLE = { message: "environment_launch_unavailable" };
const MINUTE = 60_000;
const terminalContext = { version: 2, admission: terminal } as const;
const turnContextV2 = { version: 2, admission: turn } as const;

/** An issuer, and the receivers that know it, with one clock between them. */
function makeCapsules() {
  // An object rather than a number, so that a test that changes `now` moves the time of the issuer
  // and of every receiver at once.
  const clock = { now: 1_000_000 };
  const issuer = new EnvironmentLaunchIssuer(() => clock.now);
  return {
    clock,
    issuer,
    // Each call makes a receiver with a target of its own; a capsule sealed for one doesn't open
    // in another.
    receiver: (purpose: "terminal" | "ziv" = "terminal", authorize: () => Promise<void> = async () => {}) =>
      new EnvironmentLaunchReceiver({
        purpose,
        instance: "run-1",
        issuer: issuer.key,
        authorize,
        clock: () => clock.now,
      }),
    seal: (
      target: EnvironmentLaunchTarget,
      context: EnvironmentLaunchContext = terminalContext,
      variables: Environment = { TOKEN: "hidden" },
    ) =>
      issuer.seal(
        target,
        context,
        () => variables,
        () => {},
      ),
  };
}

function edited(capsule: string, change: (envelope: Record<string, unknown>) => object): string {
  const envelope = JSON.parse(Buffer.from(capsule.slice(5), "base64url").toString());
  // The first five characters are the prefix "env2.". A changed member keeps its place in the
  // spread, so only its value differs from what was sealed.
  return capsule.slice(0, 5) + Buffer.from(JSON.stringify({ ...envelope, ...change(envelope) })).toString("base64url");
}

test("a capsule brings its variables to the process that it was sealed for, once", async () => {
  const { clock, receiver, seal } = makeCapsules();
  const process = receiver();
  const capsule = seal(process.target);
  assert.doesNotMatch(Buffer.from(capsule.slice(5), "base64url").toString(), /TOKEN|hidden/);
  const snapshot = await process.open(capsule, terminalContext);
  assert.deepEqual(snapshot.overlay(), { TOKEN: "hidden" });
  assert.equal(snapshot.scope.account, terminal.account);
  // The clock hasn't moved, so it is the earlier opening that shuts the capsule here. After the
  // minute below it must stay shut, even if the receiver no longer remembers it.
  await assert.rejects(process.open(capsule, terminalContext), UNAVAILABLE);
  clock.now += MINUTE;
  await assert.rejects(process.open(capsule, terminalContext), UNAVAILABLE);
});

test("a turn may get its environment again in a new capsule, and a terminal may not", async () => {
  const { receiver, seal } = makeCapsules();
  for (const context of [turnContext, turnContextV2]) {
    const engine = receiver("ziv");
    const first = seal(engine.target, context);
    await engine.open(first, context);
    await engine.open(seal(engine.target, context), context);
    // A new capsule is welcome for a turn, but a used one stays used.
    await assert.rejects(engine.open(first, context), UNAVAILABLE);
  }
  const process = receiver();
  // Both openings are under way before either has settled, so a check made only at the start would
  // let both through. Which of them wins is left open, hence the sorting.
  const both = [seal(process.target), seal(process.target)].map((capsule) => process.open(capsule, terminalContext));
  const results = await Promise.allSettled(both);
  assert.deepEqual(results.map(({ status }) => status).sort(), ["fulfilled", "rejected"]);
});

/**
 * The first character of base64url carries six bits of data, while the last may carry bits that
 * decoding drops. "A" becomes "B" and anything else "A", so the text surely changes.
 */
const flipped = (text: unknown) => `${text}`.replace(/^./, (first) => (first === "A" ? "B" : "A"));

for (const [why, change] of [
  ["its variables were changed", (capsule) => edited(capsule, ({ payload }) => ({ payload: flipped(payload) }))],
  ["its nonce was changed", (capsule) => edited(capsule, ({ nonce }) => ({ nonce: flipped(nonce) }))],
  ["it was made to last longer", (capsule) => edited(capsule, ({ expires }) => ({ expires: Number(expires) - 1 }))],
  [
    "it is for another terminal",
    (capsule) =>
      edited(capsule, () => ({ context: { version: 2, admission: { ...terminal, operation: "terminal-2" } } })),
  ],
  ["it says something more", (capsule) => edited(capsule, () => ({ more: 1 }))],
  ["it has no variables", (capsule) => edited(capsule, () => ({ payload: "" }))],
  ["it is of another version", (capsule) => capsule.replace("env2.", "env1.")],
  ["its text is padded", (capsule) => `${capsule}=`],
  ["it is no text", (capsule) => [capsule]],
] satisfies [string, (capsule: string) => unknown][]) {
  test(`a capsule stays shut when ${why}`, async () => {
    const { receiver, seal } = makeCapsules();
    const process = receiver();
    const capsule = seal(process.target);
    await assert.rejects(process.open(change(capsule), terminalContext), UNAVAILABLE);
    // The untouched capsule still opens, so it was the change that was refused, and a failed
    // attempt doesn't use up the capsule.
    await process.open(capsule, terminalContext);
  });
}

test("a capsule opens for no other process, issuer or launch", async () => {
  const { receiver, seal } = makeCapsules();
  const process = receiver();
  // Both receivers have the same purpose and instance, so these alone must not be enough.
  await assert.rejects(process.open(seal(receiver().target), terminalContext), UNAVAILABLE);
  // A second makeCapsules has an issuer with another key, which this receiver doesn't know.
  await assert.rejects(process.open(makeCapsules().seal(process.target), terminalContext), UNAVAILABLE);
  const other = { version: 2, admission: { ...terminal, actorGeneration: 2 } } as const;
  await assert.rejects(process.open(seal(process.target), other), UNAVAILABLE);
});

test("a capsule opens for a minute, by the clock of the process that opens it", async () => {
  const { clock, receiver, seal } = makeCapsules();
  const late = receiver("terminal", async () => {
    // Opening asks for admission more than once. Two answers of half a minute each bring the clock
    // to the very end of the capsule's minute, so the time must be checked after the last answer
    // too.
    clock.now += MINUTE / 2;
  });
  await assert.rejects(late.open(seal(late.target), terminalContext), UNAVAILABLE);
  const process = receiver();
  const capsule = seal(process.target);
  // One millisecond before the sealing, the capsule would have 60,001 ms left, more than a capsule
  // may have. After the next step it has 1 ms left and opens.
  clock.now -= 1;
  await assert.rejects(process.open(capsule, terminalContext), UNAVAILABLE);
  clock.now += MINUTE;
  await process.open(capsule, terminalContext);
});

test("a launch that is no longer admitted gets nothing, on either side", async () => {
  const { issuer, receiver, seal } = makeCapsules();
  // The check with this number fails. The issuer must therefore ask at least three times while it
  // seals.
  for (const refusal of [1, 2, 3]) {
    let checks = 0;
    const admittedUntil = () => {
      checks += 1;
      if (checks === refusal) throw new Error("used");
    };
    assert.throws(() => issuer.seal(receiver().target, terminalContext, () => ({}), admittedUntil), UNAVAILABLE);
    // Counting from 1 makes the receiver's first question check 2 and its second check 3. Refusal
    // 1 is left out below, since the count is already past it.
    checks = 1;
    const process = receiver("terminal", async () => admittedUntil());
    if (refusal > 1) await assert.rejects(process.open(seal(process.target), terminalContext), UNAVAILABLE);
  }
});

test("sixteen capsules are opened at a time, and none after the receiver is closed", async () => {
  const { receiver, seal } = makeCapsules();
  // As long as this promise is pending, the sixteen openings stay under way, and the seventeenth
  // is refused at once instead of waiting.
  const admission = Promise.withResolvers<void>();
  const engine = receiver("ziv", () => admission.promise);
  const open = () => engine.open(seal(engine.target, turnContext), turnContext);
  const opening = Array.from({ length: 16 }, open);
  await assert.rejects(open(), UNAVAILABLE);
  admission.resolve();
  await Promise.all(opening);
  // This one has begun when the receiver closes and must fail all the same, so closing has to be
  // noticed after the wait for admission.
  const last = open();
  engine.close();
  await assert.rejects(last, UNAVAILABLE);
  await assert.rejects(open(), UNAVAILABLE);
});

test("a receiver remembers a limited number of capsules until they expire", async () => {
  const { clock, receiver, seal } = makeCapsules();
  const engine = receiver("ziv");
  const open = () => engine.open(seal(engine.target, turnContext), turnContext);
  // The clock stands still, so none of the 4,096 expires and the next one finds no place. A full
  // minute later all of them have expired and make room.
  for (let opened = 0; opened < 4_096; opened += 1) await open();
  await assert.rejects(open(), UNAVAILABLE);
  clock.now += MINUTE;
  await open();
});

const many = (count: number, value = "") =>
  Object.fromEntries(Array.from({ length: count }, (_, n) => [`A${n}`, value]));
/**
 * Each "ä" is two bytes in UTF-8, so this is 16 KiB, and eight of them are exactly 128 KiB. Limits
 * counted in characters would show here.
 */
const longest = "ä".repeat(8_192);

test("a capsule holds 200 variables, and 128 KiB of values", async () => {
  const { receiver, seal } = makeCapsules();
  // JSON.parse makes `__proto__` an ordinary member of its own, where an object literal would set
  // the prototype. It must come through as a variable like others.
  for (const variables of [many(200), many(8, longest), JSON.parse('{"__proto__":"1"}')]) {
    const process = receiver();
    const snapshot = await process.open(seal(process.target, terminalContext, variables), terminalContext);
    assert.deepEqual(Object.entries(snapshot.overlay()), Object.entries(variables));
  }
  // The first three go just past a limit: one variable too many, one byte too many in total, and
  // one byte too many in a single value. The others have a value or a shape that is refused
  // whatever its size.
  for (const variables of [
    many(201),
    { ...many(8, longest), B: "x" },
    { A: `${longest}x` },
    { A: "\0" },
    { PATH: "/" },
    { A: 1 } as unknown as Environment,
    [] as unknown as Environment,
  ]) {
    assert.throws(() => seal(receiver().target, terminalContext, variables), UNAVAILABLE);
  }
});

test("an issuer seals only with a key of its own, for a valid recipient and while there is time", () => {
  const { clock, issuer, receiver, seal } = makeCapsules();
  const { target } = receiver();
  const [none, check] = [() => ({}), () => {}];
  // The last argument sets an end for the capsule; one that equals the present moment leaves no
  // time to open it.
  assert.throws(() => issuer.seal(target, terminalContext, none, check, clock.now), UNAVAILABLE);
  // The platform's own parser would take the last for the key itself.
  for (const key of ["", `${target.key}=`, Buffer.from(`${target.key}AAAA`, "base64url").toString("base64url")]) {
    assert.throws(() => seal({ ...target, key }), UNAVAILABLE);
  }
  // An Ed25519 key is for signatures and can't take part in a key agreement.
  assert.throws(() => new EnvironmentLaunchIssuer(Date.now, generateKeyPairSync("ed25519").privateKey), UNAVAILABLE);
  issuer.close();
  assert.throws(() => seal(target), UNAVAILABLE);
});

test("what was sealed by this version opens by the same steps in every other", () => {
  const { issuer, seal } = makeCapsules();
  // The test makes the recipient's keys itself, because it needs the private one to decrypt
  // without a receiver.
  const { privateKey, publicKey } = generateKeyPairSync("x25519");
  const key = publicKey.export({ format: "der", type: "spki" }).toString("base64url");
  const target = { purpose: "terminal", instance: "run-1", key } as const;
  const envelope = JSON.parse(Buffer.from(seal(target).slice("env2.".length), "base64url").toString());
  // The order of the names counts in this comparison too.
  assert.deepEqual(Object.keys(envelope), ["issuer", "target", "context", "expires", "nonce", "payload"]);

  const { expires, nonce, payload } = envelope;
  const label = "quillmoor-environment-capsule-v2";
  // The authenticated data is the JSON text of this list, so the order of its entries, and of the
  // members in target and context, must stay as it is. A difference of one character gives another
  // key and a tag that doesn't match.
  const aad = Buffer.from(JSON.stringify([label, issuer.key, target, terminalContext, expires, nonce]));
  const issuerKey = createPublicKey({ key: Buffer.from(issuer.key, "base64url"), format: "der", type: "spki" });
  const secret = diffieHellman({ privateKey, publicKey: issuerKey });
  const salt = Buffer.from(nonce, "base64url");
  // The hash of the authenticated data goes into the key derivation, so the key itself depends on
  // target, context and expiry.
  const info = createHash("sha256").update(aad).digest();
  const capsuleKey = Buffer.from(hkdfSync("sha256", secret, salt, info, 32));
  const bytes = Buffer.from(payload, "base64url");
  // The last 16 bytes of the payload are the tag, and the nonce is both salt and initialization
  // vector. `final` throws if the tag doesn't match.
  const decipher = createDecipheriv("aes-256-gcm", capsuleKey, salt).setAAD(aad).setAuthTag(bytes.subarray(-16));
  const clear = Buffer.concat([decipher.update(bytes.subarray(0, -16)), decipher.final()]);
  assert.equal(clear.toString(), '{"TOKEN":"hidden"}');
});
