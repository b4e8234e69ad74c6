/*
 * Checks which launch contexts each purpose accepts, and in which version they come back.
 * `version2` wraps an admission, while `scopeWith` varies the scope of the version-1 fixture.
 * `bound` picks the version first and then applies the rules for kind, purpose and host, so a
 * refused row may fail at any of these.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { bound, context, environmentLaunchContextV2, environmentLaunchKinds } from "./launch-context.ts";
import { creation, terminal, turn, turnContext } from "./testing/launches.ts";

const UNAVAILABLE = { message: "environment_launch_unavailable" };
const version2 = (admission: object) => ({ version: 2, admission });
const scopeWith = (change: object) => ({ ...turnContext, scope: { ...turnContext.scope, ...change } });
const onCodex = { hostId: "local-codex" };

// "ziv" refuses a creation for its kind and a "local-codex" turn for its host. "acp" refuses
// `turnContext` because it takes no version-1 contexts, and "codex" refuses the plain `turn`
// because that names the server.
for (const [purpose, accepted, refused] of [
  ["ziv", [version2(turn), turnContext], [version2(creation), version2({ ...turn, ...onCodex }), scopeWith(onCodex)]],
  ["pi", [version2(turn), turnContext], [version2(terminal)]],
  ["acp", [version2(turn), version2(creation)], [turnContext, version2({ ...creation, ...onCodex })]],
  [
    "codex",
    [version2({ ...turn, ...onCodex, turnId: null }), version2({ ...creation, ...onCodex }), scopeWith(onCodex)],
    [version2(turn), turnContext, version2({ ...terminal, ...onCodex })],
  ],
  ["terminal", [version2(terminal), version2({ ...terminal, ...onCodex })], [version2(turn), turnContext]],
] as const) {
  test(`only launches that fit it reach a recipient of purpose "${purpose}"`, () => {
    for (const launch of accepted) {
      const version = "version" in launch ? 2 : 1;
      assert.equal(JSON.stringify(bound({ purpose }, launch)), JSON.stringify({ version, context: launch }));
    }
    for (const launch of refused) assert.throws(() => bound({ purpose }, launch), UNAVAILABLE);
  });
}

test("a context that says version 2 is never taken for one of version 1", () => {
  // The version member alone selects the version-2 rules, and there is no fallback to version 1
  // when they fail.
  assert.throws(() => bound({ purpose: "ziv" }, { ...turnContext, version: 2 }), UNAVAILABLE);
  assert.throws(() => environmentLaunchContextV2({ ...version2(turn), more: 1 }), UNAVAILABLE);
});

test("a turn of version 1 has every member of its scope, with shorter texts", () => {
  // `projectId` may have 1024 characters, but the other texts of the scope stop at 512.
  context(scopeWith({ projectId: "p".repeat(1024), threadId: "t".repeat(512) }));
  const { projectId: _, ...withoutProject } = turnContext.scope;
  // A version-1 context carries no version member, so even `version: 1` is refused. The long
  // account has 20 + 500 = 520 characters, over the limit of 512.
  for (const value of [
    { ...turnContext, version: 1 },
    { ...turnContext, scope: withoutProject },
    { ...turnContext, native: { ...turnContext.native, turnId: null } },
    scopeWith({ threadId: "t".repeat(513) }),
    scopeWith({ inputId: "a\tb" }),
    scopeWith({ account: `actor:human://local/${"a".repeat(500)}` }),
    null,
  ]) {
    assert.throws(() => context(value), UNAVAILABLE);
  }
});

test("what is no purpose accepts nothing", () => {
  // The kinds are kept in a `Map`; a lookup in a plain object would find the inherited
  // `constructor`.
  assert.deepEqual(environmentLaunchKinds("constructor"), []);
});
