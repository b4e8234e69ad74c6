/*
 * Checks how a snapshot merges delivered variables and a git part into a process's environment,
 * hides and redacts their values, and joins two halves of one launch. The snapshots share one
 * scope unless a case needs another owner, so a refused join comes from the property that its case
 * names.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { inspect } from "node:util";
import { sha256Hex } from "@quillmoor/encoding/digests";
import {
  type Environment,
  ExecutionEnvironmentSnapshot,
  type ExecutionGitPart,
} from "./execution-environment-snapshot.ts";
import type { ExecutionScope } from "./launch-admission.ts";

const scope: ExecutionScope = {
  account: "actor:human://local/ada",
  hostId: "local-codex",
  projectId: null,
  threadId: null,
};

/**
 * A git part that is ready at once and ignores bindings, so only its environment matters here.
 */
function gitPart(environment: Environment): ExecutionGitPart {
  return { environment, ready: Promise.resolve(), bindThread() {}, bindExecution() {} };
}

const withGit = (environment: Environment) => new ExecutionEnvironmentSnapshot(scope, {}, gitPart(environment));
const withValues = (values: Environment) => new ExecutionEnvironmentSnapshot(scope, values);

test("a process gets the delivered variables beside its own", () => {
  // `GIT_DIR` would be refused as a delivered variable, but the git part's names aren't validated
  // and may replace those of the base.
  const delivered = new ExecutionEnvironmentSnapshot(scope, { A: "1", constructor: "2" }, gitPart({ GIT_DIR: "new" }));
  assert.deepEqual(delivered.apply({ HOME: "/", GIT_DIR: "old" }), {
    HOME: "/",
    GIT_DIR: "new",
    A: "1",
    constructor: "2",
  });
  // The name itself is fine; it is refused because the base already has it.
  assert.throws(() => delivered.apply({ A: "0" }), { code: "reserved", status: 400 });
  assert.throws(() => withValues({ PATH: "/" }).apply({}), { code: "reserved" });
});

test("a variable may be called like what every object has", () => {
  // Parsed from text because `__proto__` in an object literal would set the prototype instead of
  // making a member of that name.
  const values = JSON.parse('{"__proto__":"1","toString":"2"}');
  assert.deepEqual(Object.entries(withValues(values).overlay()), [
    ["__proto__", "1"],
    ["toString", "2"],
  ]);
});

test("secrets are taken out of a text, the longest first", () => {
  const snapshot = new ExecutionEnvironmentSnapshot(
    scope,
    { SHORT: "key", LONG: "key-long", EMPTY: "", LETTER: "E" },
    gitPart({ QUILLMOOR_GIT_CAPABILITY: "grant" }),
  );
  // `key-long` goes before `key`, or `-long` would be left over. `E` also occurs in the marker,
  // which stays whole because markers are put in only after all splitting. The empty value is
  // dropped, as splitting by it would cut between all characters.
  assert.equal(snapshot.redact("key-long, key, grant, E."), "[REDACTED], [REDACTED], [REDACTED], [REDACTED].");
  assert.equal(withValues({}).redact("as it is"), "as it is");
});

test("a snapshot never shows its values", () => {
  const snapshot = withValues({ TOKEN: "hidden" });
  // The spread copy loses `toJSON` and the inspect hook, so it shows just the public fields, where
  // the account appears only within a digest.
  for (const shown of [JSON.stringify(snapshot), inspect(snapshot, { showHidden: true }), inspect({ ...snapshot })]) {
    assert.doesNotMatch(shown, /hidden|TOKEN|ada/);
  }
  // A git part counts as configured even when its environment is empty.
  assert.deepEqual(
    [snapshot, withGit({}), withValues({})].map((each) => each.toJSON().configured),
    [true, true, false],
  );
});

test("variables and a git part of one launch are joined", () => {
  const joined = ExecutionEnvironmentSnapshot.combine(withValues({ A: "1" }), withGit({ GIT_DIR: "/" }));
  assert.deepEqual(joined.overlay(), { A: "1", GIT_DIR: "/" });
  assert.notEqual(joined.key, withValues({ A: "1" }).key);
});

/**
 * The project is part of the owner's digest, so this one has another owner.
 */
const elsewhere = new ExecutionEnvironmentSnapshot({ ...scope, projectId: "project-1" }, {}, gitPart({}));
const unadmitted = new ExecutionEnvironmentSnapshot(scope, {}, gitPart({}), true);

// The order matters: the second snapshot may hold no variables even when the first has none, as
// the third case shows.
for (const [why, values, git] of [
  ["belong to two projects", withValues({}), elsewhere],
  ["both have a git part", withGit({}), withGit({})],
  ["both have variables", withValues({}), withValues({ A: "1" })],
  ["name one variable twice", withValues({ A: "1" }), withGit({ A: "1" })],
  ["still wait for an admission", withValues({}), unadmitted],
] as const) {
  test(`two snapshots aren't joined when they ${why}`, () => {
    assert.throws(() => ExecutionEnvironmentSnapshot.combine(values, git), {
      message: "environment_launch_unavailable",
    });
  });
}

test("an owner is known by the same digest to every version", () => {
  const nobody = new ExecutionEnvironmentSnapshot({ ...scope, account: null }, {});
  // The literal fixes the order of account, host and project; the thread is left out, so threads
  // of one project share an owner.
  assert.equal(nobody.owner, sha256Hex('[null,"local-codex",null]'));
});
