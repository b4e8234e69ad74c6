/*
 * Runs the launch owner against a test vault and opens what it seals with real receivers, so that
 * refusals and delivered values are both seen from the process's end. A single helper stores TOKEN
 * in three scopes with three different values, and the value that arrives tells which scope the
 * owner read. Admission is a function of how often it was asked, which lets a test change the
 * record in the middle of a seal. Refused launches are listed in a table, where each row gets an
 * owner and vault of its own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { EnvironmentLaunchReceiver } from "@quillmoor/execution-environment/environment-launch-receiver";
import type { EnvironmentLaunchLocator } from "@quillmoor/execution-environment/launch-admission";
import type {
  EnvironmentLaunchContext,
  EnvironmentLaunchPurpose,
} from "@quillmoor/execution-environment/launch-context";
import { creation, terminal, turn, turnContext } from "@quillmoor/execution-environment/testing/launches";
import type { ExecutionAdmission } from "../git/execution-git.ts";
import { openTestVault } from "../testing/test-vault.ts";
import { AccountEnvironment, projectScope } from "./account-environment.ts";
import {
  type EnvironmentLaunchOptions,
  EnvironmentLaunchOwner,
  type EnvironmentLaunchRecords,
  environmentTerminalRecords,
} from "./environment-launch-owner.ts";
import { EnvironmentMetadata, environmentProjectId } from "./environment-metadata.ts";

/**
 * The owner turns every failure inside a call into this one error, so a test can't tell the reason
 * from it. A refused case should therefore differ from a working one in a single respect.
 */
const UNAVAILABLE = { message: "environment_launch_unavailable" };
const { account, hostId } = turn;
/**
 * An input that still waits on "local-codex". The owner refuses a claim for that host unless its
 * turnId is null.
 */
const pending = { ...turn, hostId: "local-codex", turnId: null } as const;
const version2 = (admission: typeof turn | typeof creation | typeof terminal) => ({ version: 2, admission }) as const;

/**
 * Looks are counted from 1 over the whole life of an owner, not anew for each seal.
 */
interface Parts extends EnvironmentLaunchRecords, EnvironmentLaunchOptions {
  /** What runs on the server; it may change at each look. */
  readonly admission?: (look: number) => ExecutionAdmission | null;
}

/** An owner over a vault in which the person of the launches has a variable, and another one in a project. */
function openOwner({ admission = () => turnContext, accounts, ...records }: Parts = {}) {
  const { vault } = openTestVault();
  const variables = new AccountEnvironment(vault);
  const metadata = new EnvironmentMetadata(vault);
  // The name stays TOKEN everywhere and only the scope and the value differ, so a mix-up of scopes
  // shows as a wrong value rather than a missing one.
  const set = (projectId: string | null, value: string, partition: string = account) =>
    variables.replace(partition, projectScope(projectId), 0, [{ name: "TOKEN", value, secret: true }]);
  set(null, "own");
  set(environmentProjectId(hostId, "one"), "of the project");
  set(null, "mapped", "partition-1");
  let looks = 0;
  const looked = () => {
    looks += 1;
    return admission(looks);
  };
  // The actor is the same whoever is asked for. A claim for another account thus finds no record,
  // and one with another actorGeneration finds a record that differs from it.
  const terminals = environmentTerminalRecords(vault, () => ({ account, actorGeneration: 1, membershipRevision: 0 }));
  const owner = new EnvironmentLaunchOwner(vault, looked, { terminal: terminals, ...records }, { accounts });
  const receiver = (purpose: EnvironmentLaunchPurpose) =>
    new EnvironmentLaunchReceiver({ purpose, instance: "run-1", issuer: owner.issuer, authorize: async () => {} });
  return {
    owner,
    metadata,
    receiver,
    // Seals for the target of a fresh process and opens the capsule there. Since it is async, a
    // refusal that the owner throws at once also arrives as a rejection.
    async delivered(purpose: EnvironmentLaunchPurpose, context: EnvironmentLaunchContext) {
      const process = receiver(purpose);
      const snapshot = await process.open(owner.seal(process.target, context), context);
      return snapshot.overlay().TOKEN;
    },
  };
}

test("a launch gets the variables of its account and of the project that its thread is bound to", async () => {
  const { metadata, delivered } = openOwner({
    codexTurn: () => pending,
    creation: () => ({ admission: creation, project: "one" }),
  });
  assert.equal(await delivered("ziv", turnContext), "own");
  assert.equal(await delivered("acp", version2(turn)), "own");
  assert.equal(await delivered("codex", version2(pending)), "own");
  // The project of a creation comes from its own record. The thread is bound to nothing at this
  // point, so the binding can't be the source.
  assert.equal(await delivered("acp", version2(creation)), "of the project");
  metadata.bind(hostId, turn.threadId, "one");
  assert.equal(await delivered("ziv", turnContext), "of the project");
  assert.equal(await delivered("ziv", version2(turn)), "of the project");
  // A terminal has a project only through the thread that its claim names.
  assert.equal(await delivered("terminal", version2({ ...terminal, threadId: turn.threadId })), "of the project");
  assert.equal(await delivered("terminal", version2(terminal)), "own");
});

const scopeWith = (change: object) => ({ ...turnContext, scope: { ...turnContext.scope, ...change } });
const creationRecord = { admission: { ...creation, source: "thread-1" }, project: null };

// Most rows fail in one of two ways: a rule refuses the claim outright, or the canonical form of
// the record differs from that of the claim. With leaseGeneration 2 on record, for example, the
// turn is still admitted, but no longer as the one claimed.
for (const [why, purpose, context, parts] of [
  ["isn't admitted", "ziv", version2(turn), { admission: () => null }],
  ["runs under another lease", "ziv", turnContext, { admission: () => scopeWith({ leaseGeneration: 2 }) }],
  ["runs as another execution", "ziv", version2(turn), { admission: () => scopeWith({ executionId: "other" }) }],
  ["names a project itself", "ziv", scopeWith({ projectId: "one" }), {}],
  ["is admitted with a project", "ziv", version2(turn), { admission: () => scopeWith({ projectId: "one" }) }],
  ["is of version 1 for the local host", "codex", scopeWith({ hostId: "local-codex" }), {}],
  ["has a turn already", "codex", version2({ ...pending, turnId: "turn-1" }), { codexTurn: () => pending }],
  ["has no reader of its record", "codex", version2(pending), {}],
  ["was made under earlier rights", "terminal", version2({ ...terminal, actorGeneration: 2 }), {}],
  ["belongs to somebody unknown", "terminal", version2({ ...terminal, account: "actor:human://local/ben" }), {}],
  ["differs from its record", "acp", version2(creation), { creation: () => creationRecord }],
  ["is for a process of another purpose", "terminal", version2(turn), {}],
] satisfies [string, EnvironmentLaunchPurpose, EnvironmentLaunchContext, Parts][]) {
  test(`a launch gets nothing when it ${why}`, async () => {
    await assert.rejects(openOwner(parts).delivered(purpose, context), UNAVAILABLE);
  });
}

// One seal looks five times: once for the project, once to compare the record before anything
// else, and three more times through the check that the issuer is given.
test("no capsule leaves when its launch changes while it is sealed", async () => {
  const changedAt = (change: number) => (look: number) => (look < change ? turnContext : null);
  for (const look of [2, 3, 4, 5]) {
    await assert.rejects(openOwner({ admission: changedAt(look) }).delivered("ziv", version2(turn)), UNAVAILABLE);
  }
  // A sixth look would find nothing and refuse, so success here proves that five are all.
  assert.equal(await openOwner({ admission: changedAt(6) }).delivered("ziv", version2(turn)), "own");

  const { metadata, delivered } = openOwner({
    admission(look) {
      // Admission is read before the binding within one look, so the fourth look already sees
      // project "one" where the first saw none. The admission itself never changes, which leaves
      // the project as the only ground for refusal.
      if (look === 4) metadata.bind(hostId, turn.threadId, "one");
      return turnContext;
    },
  });
  await assert.rejects(delivered("ziv", version2(turn)), UNAVAILABLE);
});

test("an installation may keep the variables under another account, while it says so", async () => {
  let current = true;
  const selection = { partition: "partition-1", current: () => current };
  const { delivered } = openOwner({ accounts: { forActor: () => selection, forLogin: () => selection } });
  assert.equal(await delivered("ziv", turnContext), "mapped");
  // The selection was made with the partition still valid in the first call. Now current() answers
  // false, and the check before the capsule leaves refuses.
  current = false;
  await assert.rejects(delivered("ziv", turnContext), UNAVAILABLE);
});

test("a launch that is only located gets what its record says, or the news that no person is behind it", async () => {
  const { owner, receiver } = openOwner();
  const engine = receiver("ziv");
  const locator = { kind: "turn", hostId, threadId: "thread-1", inputId: "input-1" } as const;
  const reply = owner.launch(engine.target, locator);
  // Narrows the reply to the variant that carries a capsule.
  assert.ok(reply.context !== null);
  assert.deepEqual(reply.context, version2(turn));
  await engine.open(reply.capsule, version2(turn));

  // Both readers exist and answer that they know of nobody. That is an answer without a capsule,
  // not a failure.
  const nobody = openOwner({ admission: () => null, codexTurn: () => null }).owner;
  assert.deepEqual(nobody.launch(engine.target, locator), { context: null });
  assert.deepEqual(nobody.launch(engine.target, { ...locator, hostId: "local-codex" }), { context: null });
  // Here the owner can't find out who is behind the launch: there is no reader for creations or
  // for "local-codex", and terminals are never looked up by locator. It must throw, since a null
  // context would claim that nobody is.
  const others: EnvironmentLaunchLocator[] = [
    { kind: "creation", hostId, operationId: "operation-1" },
    { kind: "terminal", hostId, resource: "run-1", operation: "terminal-1" },
    { ...locator, hostId: "local-codex" },
  ];
  for (const other of others) assert.throws(() => owner.launch(engine.target, other), UNAVAILABLE);

  // Closing comes before any lookup, so even a launch that got a null context a moment ago is now
  // refused.
  nobody.close();
  assert.throws(() => nobody.launch(engine.target, locator), UNAVAILABLE);
  owner.close();
  assert.throws(() => owner.seal(engine.target, turnContext), UNAVAILABLE);
});
