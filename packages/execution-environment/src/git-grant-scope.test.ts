/*
 * Covers the two shapes that name git work: the scope of a grant, which tolerates extra members
 * and is copied into a canonical form, and the locator of an execution, which is refused when it
 * has a member too many.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseGitExecutionLocator, personalGitGrantFields, validGitGrantScope } from "./git-grant-scope.ts";

const principal = {
  account: "principal-1",
  hostId: "local-codex",
  threadId: "thread-1",
  inputId: "input-1",
  executionId: "execution-1",
  leaseGeneration: 1,
} as const;
/**
 * Generations start at 1, but a membership revision of 0 is valid.
 */
const actor = { ...principal, account: "actor:human://local/ann", actorGeneration: 1, membershipRevision: 0 };

test("a scope holds all that its kind of account needs", () => {
  // The text in `actorGeneration` passes because a principal's account never has that member
  // checked.
  for (const scope of [principal, actor, { ...principal, actorGeneration: "ignored" }, { ...principal, more: 1 }]) {
    assert.equal(validGitGrantScope(scope), true);
  }
  // Applied to the actor, since the last two changes would not matter for a principal.
  for (const change of [
    { leaseGeneration: 0 },
    { threadId: "x".repeat(513) },
    { threadId: "two\nlines" },
    { inputId: "" },
    { hostId: "local" },
    { actorGeneration: 0 },
    { membershipRevision: undefined },
  ]) {
    assert.equal(validGitGrantScope({ ...actor, ...change }), false, JSON.stringify(change));
  }
  assert.equal(validGitGrantScope(null), false);
});

test("two scopes with the same members in another order have the same canonical copy", () => {
  // Both the reversed order and the extra `native` must vanish in the copy.
  const shuffled = Object.fromEntries(Object.entries({ ...actor, native: {} }).reverse()) as unknown as typeof actor;
  assert.equal(JSON.stringify(personalGitGrantFields(shuffled)), JSON.stringify(personalGitGrantFields(actor)));
});

test("a git execution is named by its input or by its turn", () => {
  const { hostId, threadId, inputId } = principal;
  for (const locator of [
    { hostId, threadId, inputId },
    { hostId, threadId, turnId: "turn-1", projectId: null },
    { hostId, threadId, inputId, projectId: "project-1" },
  ]) {
    // Strict equality also shows that absent members stay absent and a null project is kept.
    assert.deepEqual(parseGitExecutionLocator(locator), locator);
  }
  // A null `turnId` counts as given, then fails as text.
  for (const locator of [
    null,
    [],
    { hostId, threadId },
    { hostId, threadId, inputId, turnId: "turn-1" },
    { hostId, threadId, inputId, more: 1 },
    { hostId, threadId, turnId: null },
    { hostId, threadId, inputId: "a\tb" },
    { hostId, threadId, inputId, projectId: "" },
  ]) {
    assert.throws(() => parseGitExecutionLocator(locator), { message: "git_execution_unavailable" });
  }
});
