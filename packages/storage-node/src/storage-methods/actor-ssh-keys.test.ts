/*
 * Exercises adding, removing and revoking SSH keys, along with their history and audit, against a
 * test database. Inputs come from one builder that makes a valid key and lets a test spoil single
 * fields. Most checks look at two things: the code that a call throws, and the action and result
 * pairs left in the audit, because a refused add or remove must leave its row although its
 * transaction was rolled back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeBase64 } from "@quillmoor/encoding/digests";
import { openTestServerDatabase } from "../testing/server-database.ts";
import { type ActorSshKeyInput, actorSshKeyMethods, sshKeyFingerprint } from "./actor-ssh-keys.ts";

/**
 * Message and code carry the same word, so both are compared.
 */
const refused = (code: string) => ({ name: "ActorSshKeyError", message: code, code });

test("a fingerprint is the one that SSH programs show", () => {
  const key = "AAAAC3NzaC1lZDI1NTE5AAAAIAAfz+hMak4ZoTt/ph51c/FQlJ9IldnWA70u/9P9sV7w";
  assert.equal(sshKeyFingerprint(Buffer.from(key, "base64")), "SHA256:hsh+stYP/Lln9JUzgqkNcB+OwoBsb2RqXumaov/+a0U");
});

test("a key is active for one actor at most, and may return under a new id once it is revoked", () => {
  const { keys, results } = openKeys();
  const first = keys.addActorSshKey(key(1, { id: "first" }));
  assert.deepEqual(keys.actorSshKeysSnapshot(), [first]);
  // The duplicate is found by fingerprint, not by id: the new id "second" doesn't help, and the
  // code tells whether the holder is the same actor or another.
  assert.throws(() => keys.addActorSshKey(key(1, { id: "second" })), refused("key_exists"));
  assert.throws(() => keys.addActorSshKey(key(1, { id: "second", actorId: "bob" })), refused("key_in_use"));
  const { id, fingerprint } = keys.removeActorSshKey("ann", "first", "root");
  assert.deepEqual([id, fingerprint], ["first", first.fingerprint]);
  assert.throws(() => keys.removeActorSshKey("ann", "first", "root"), refused("unknown_key"));
  // A revoked row keeps its id, so using "first" again fails in the table itself and not in a
  // check of the methods. That is why its audit result is "storage_failed".
  assert.throws(() => keys.addActorSshKey(key(1, { id: "first" })), /UNIQUE constraint/);
  keys.addActorSshKey(key(1, { id: "second", actorId: "bob" }));
  assert.deepEqual(results(), [
    ["add", "ok"],
    ["add", "key_exists"],
    ["add", "key_in_use"],
    ["remove", "ok"],
    ["remove", "unknown_key"],
    ["add", "storage_failed"],
    ["add", "ok"],
  ]);
  const [removed] = keys.actorSshKeyHistory("ann");
  assert.deepEqual([removed?.revokedBy, removed?.revokedReason], ["root", "removed"]);
  // Newest first, and without bob's two rows. Only the second removal has no fingerprint: it
  // matched no active key, and a caller of remove gives none.
  assert.deepEqual(
    keys.actorSshKeyAudit("ann").map((entry) => entry.fingerprint === null),
    [false, true, false, false, false],
  );
});

test("an actor has 32 active keys at most", () => {
  const { keys } = openKeys();
  for (let number = 0; number < 32; number += 1) keys.addActorSshKey(key(number));
  assert.throws(() => keys.addActorSshKey(key(32)), refused("key_limit"));
  // Revoked keys don't count towards the limit, so one removal makes room for exactly one more
  // key.
  keys.removeActorSshKey("ann", "key 7", "root");
  keys.addActorSshKey(key(32));
});

test("all keys of an actor are revoked for one reason, the oldest first", () => {
  const { keys, results } = openKeys();
  // The creation times run against the order of insertion, which shows that the revocation sorts
  // by time: 10 before 20, so "key 2" comes first.
  keys.addActorSshKey(key(1, { createdAt: 20 }));
  keys.addActorSshKey(key(2, { createdAt: 10, action: "import" }));
  keys.addActorSshKey(key(3, { actorId: "bob" }));
  // The capital letter breaks the pattern for reasons. This refusal comes before any transaction
  // and adds no audit row, as the results below show.
  assert.throws(() => keys.revokeActorSshKeys("ann", "root", "Left"), refused("invalid_ssh_key"));
  assert.deepEqual(keys.revokeActorSshKeys("ann", "root", "left"), ["key 2", "key 1"]);
  // With no active keys left, the call succeeds, returns an empty list and writes no audit row.
  assert.deepEqual(keys.revokeActorSshKeys("ann", "root", "left"), []);
  assert.deepEqual(
    keys.actorSshKeysSnapshot().map(({ id }) => id),
    ["key 3"],
  );
  assert.deepEqual(results(), [
    ["add", "ok"],
    ["import", "ok"],
    ["add", "ok"],
    ["revoke:left", "ok"],
    ["revoke:left", "ok"],
  ]);
});

const { publicKey, fingerprint } = key(1);
for (const [why, input] of [
  ["carries a comment", key(1, { publicKey: `${publicKey} ann@laptop` })],
  ["is of another algorithm", key(1, { algorithm: "ssh-rsa" })],
  ["isn't the one of its fingerprint", key(1, { fingerprint: key(2).fingerprint })],
  ["isn't base64", key(1, { publicKey: "ssh-ed25519 a-b" })],
  ["has a name with white space around it", key(1, { name: " laptop" })],
  ["comes with an unknown action", key(1, { action: "revoke:stolen" as "add" })],
  ["comes with an action that is no text", key(1, { action: {} as "add" })],
] as const) {
  test(`a key is refused when it ${why}`, () => {
    const { keys, results } = openKeys();
    assert.throws(() => keys.addActorSshKey(input), refused("invalid_ssh_key"));
    // Even the inputs with an unknown action are audited as "add", so a caller can't put a word of
    // its own into that column.
    assert.deepEqual(results(), [["add", "invalid_ssh_key"]]);
  });
}

test("the audit takes whatever a refused call held, cut to size", () => {
  const { keys } = openKeys();
  const long = "x".repeat(20_000);
  assert.throws(() => keys.addActorSshKey(null as never), refused("invalid_ssh_key"));
  // The fingerprint keeps its true start, so it still passes the prefix test after the cut and is
  // stored with 64 characters instead of null.
  const input = { ...key(1), id: long, actorId: long, operator: long, fingerprint: fingerprint + long };
  assert.throws(() => keys.addActorSshKey(input), refused("invalid_ssh_key"));
  // The newest entry comes first, so the oversized call precedes the one that passed null.
  const [cut, empty] = keys.actorSshKeyAudit(null);
  assert.partialDeepStrictEqual({ ...empty }, { operator: "invalid-operator", actorId: null, keyId: null });
  assert.deepEqual(
    [cut?.operator, cut?.actorId, cut?.keyId, cut?.fingerprint].map((text) => text?.length),
    [256, 512, 128, 64],
  );
});

test("the audit shows the newest entries, within its limits", () => {
  const { keys } = openKeys();
  // One row more than the largest limit, so that the cap of 1000 can be told from the number of
  // rows.
  for (let count = 0; count < 1001; count += 1) {
    assert.throws(() => keys.removeActorSshKey("ann", `key ${count}`, "root"));
  }
  const count = (limit: unknown) => keys.actorSshKeyAudit(null, limit as number).length;
  // 0 is raised to 1 and 5000 lowered to 1000, while a text or a missing limit gives the default
  // of 100.
  assert.deepEqual([0, 5000, "10", undefined].map(count), [1, 1000, 100, 100]);
  assert.equal(keys.actorSshKeyAudit("ann", 1)[0]?.keyId, "key 1000");
  // Only null asks for the entries of all actors; a forgotten argument must not.
  assert.deepEqual(keys.actorSshKeyAudit(undefined as never), []);
});

function key(number: number, change: Partial<ActorSshKeyInput> = {}): ActorSshKeyInput {
  // Each number gives other bytes and so another fingerprint. 51 bytes make 68 base64 characters
  // without padding.
  const bytes = new Uint8Array(51).fill(number);
  return {
    id: `key ${number}`,
    actorId: "ann",
    actorGeneration: 1,
    name: "laptop",
    algorithm: "ssh-ed25519",
    publicKey: `ssh-ed25519 ${encodeBase64(bytes)}`,
    fingerprint: sshKeyFingerprint(bytes),
    operator: "root",
    ...change,
  };
}

function openKeys() {
  const { clock, database } = openTestServerDatabase();
  const keys = actorSshKeyMethods(database, clock.now);
  // The audit lists the newest first; reversed, the pairs read in the order of the calls.
  const results = () =>
    keys
      .actorSshKeyAudit(null)
      .map(({ action, result }) => [action, result])
      .reverse();
  return { keys, results };
}
