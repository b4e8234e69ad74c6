/*
 * Pins down which launch admissions and locators are accepted, and the exact text they turn into.
 * The fixtures serve as valid starting points, and most refusals change one member of them.
 * Comparisons through `JSON.stringify` check member order as well as values, because receivers
 * compare launches by that text. Refusals throw the uniform error, except in `launchAdmission`,
 * which returns undefined.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  admittedScope,
  canonicalEnvironmentLaunchAdmission,
  type EnvironmentLaunchAdmission,
  environmentLaunchAdmission,
  environmentLaunchLocator,
  launchAdmission,
  locatorOf,
} from "./launch-admission.ts";
import { creation, terminal, turn } from "./testing/launches.ts";

const UNAVAILABLE = { message: "environment_launch_unavailable" };

test("an admission has one canonical text, in whichever order its members come", () => {
  for (const admission of [turn, creation, terminal]) {
    // Reversing the members shows that the order comes from the rules, not from the input. The
    // fixtures must therefore list their members in rule order.
    const reversed = Object.fromEntries(Object.entries(admission).reverse());
    assert.equal(canonicalEnvironmentLaunchAdmission(reversed), JSON.stringify(admission));
  }
});

test("an admission names its record and the scope of its execution", () => {
  const { account, hostId } = turn;
  for (const [admission, locator, scope] of [
    [
      turn,
      { kind: "turn", hostId, threadId: "thread-1", inputId: "input-1" },
      { threadId: "thread-1", inputId: "input-1", executionId: "execution-1", leaseGeneration: 1 },
    ],
    [creation, { kind: "creation", hostId, operationId: "operation-1" }, { threadId: null }],
    [terminal, { kind: "terminal", hostId, resource: "run-1", operation: "terminal-1" }, { threadId: null }],
  ] satisfies [EnvironmentLaunchAdmission, object, object][]) {
    assert.equal(JSON.stringify(locatorOf(admission)), JSON.stringify(locator));
    assert.equal(JSON.stringify(environmentLaunchLocator(locator)), JSON.stringify(locator));
    // A locator with an additional member is refused, even if that member is valid in an
    // admission.
    assert.throws(() => environmentLaunchLocator({ ...locator, account }), UNAVAILABLE);
    // Strict equality tells a missing member from an undefined one, so scopes of creations and
    // terminals must lack `inputId`, `executionId` and `leaseGeneration` altogether.
    assert.deepEqual(admittedScope(admission), { account, hostId, projectId: null, ...scope });
  }
});

test("an admission may leave open what its launch doesn't have yet", () => {
  environmentLaunchAdmission({ ...turn, hostId: "local-codex", turnId: null });
  // Both values are the largest allowed: 1024 characters, and the last integer before numbers stop
  // being exact.
  environmentLaunchAdmission({ ...turn, threadId: "t".repeat(1024), membershipRevision: 2 ** 53 - 1 });
  environmentLaunchAdmission({ ...creation, source: "thread-1" });
  environmentLaunchAdmission({ ...terminal, threadId: "thread-1" });
});

/**
 * Drops the member entirely; `terminal` itself has it as null, which is valid.
 */
const { threadId: _, ...withoutThread } = terminal;

// The limits are tested one step outside: generation 0 where 1 is the least, 2 ** 53 for a
// revision, 1025 characters for a text. A null `turnId` passes the member rules and is refused
// afterwards, because the host isn't "local-codex". A `threadId` is unknown to a creation, so even
// null is refused there.
for (const [why, admission] of [
  ["names no person", { ...turn, account: "actor:agent://local/ada" }],
  ["names a person by one segment", { ...turn, account: "actor:human://ada" }],
  ["names a person by three segments", { ...turn, account: "actor:human://local/ada/b" }],
  ["names a person with a line feed", { ...turn, account: "actor:human://local/a\nb" }],
  ["comes before the first generation", { ...turn, actorGeneration: 0 }],
  ["comes before the first lease", { ...turn, leaseGeneration: 0 }],
  ["has a revision beyond exact numbers", { ...turn, membershipRevision: 2 ** 53 }],
  ["is for an unknown host", { ...turn, hostId: "remote" }],
  ["has no thread where it needs one", { ...turn, threadId: null }],
  ["waits for a turn of the server", { ...turn, turnId: null }],
  ["has a text that is too long", { ...turn, inputId: "i".repeat(1025) }],
  ["has a text with a control character", { ...creation, operationId: "a\u007f" }],
  ["lacks a member that may be null", withoutThread],
  ["has a member of another kind", { ...creation, threadId: null }],
  ["is of no kind", { ...turn, kind: "constructor" }],
  ["is a list", [turn]],
] as const) {
  test(`an admission is refused when it ${why}`, () => {
    assert.throws(() => environmentLaunchAdmission(admission), UNAVAILABLE);
  });
}

test("the terminal journal keeps the admission of its own run only", () => {
  // What remains is the shape that the journal holds: the actor, `threadId` and `incarnation`.
  const { kind, resource, operation, ...held } = terminal;
  const reversed = Object.fromEntries(Object.entries(held).reverse());
  assert.equal(JSON.stringify(launchAdmission(reversed, "run-1")), JSON.stringify(held));
  // `incarnation` is "run-1", so asking for "run-2" gives undefined instead of an error.
  assert.equal(launchAdmission(held, "run-2"), undefined);
  assert.equal(launchAdmission({ ...held, resource }, "run-1"), undefined);
  // Null is the one way to say that there is no thread; an empty text doesn't replace it.
  assert.equal(launchAdmission({ ...held, threadId: "" }, "run-1"), undefined);
});
