/*
 * Checks whom an identity speaks for and which variables a spawn ends up with, both with and
 * without a provider. The helper returns only the environment of a prepared spawn, so each test
 * states just the requested changes and compares the result or the error.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ExecutionEnvironmentSnapshot } from "@quillmoor/execution-environment/execution-environment-snapshot";
import { type EnvironmentProvider, prepareProcessIdentity } from "./process-identity.ts";

const scope = { account: "actor:human://local/ada", hostId: "local-codex" } as const;

const provider: EnvironmentProvider = {
  snapshot: () =>
    new ExecutionEnvironmentSnapshot({ ...scope, projectId: null, threadId: null }, { API_KEY: "secret" }),
};

function spawnEnvironment(env?: object, from?: EnvironmentProvider): Readonly<Record<string, string>> {
  return prepareProcessIdentity(from, scope, "process/spawn", { env }).env!;
}

test("terminals are counted by account and host", () => {
  const quotaOwner = (of?: object) => prepareProcessIdentity(undefined, of, "process/list", null).quotaOwner;
  // No scope gives a null account and the host "local", and a scope without a host falls back to
  // the same name.
  assert.equal(quotaOwner(), '[null,"local"]');
  assert.equal(quotaOwner(scope), '["actor:human://local/ada","local-codex"]');
  assert.equal(quotaOwner({ account: scope.account }), '["actor:human://local/ada","local"]');
});

test("a spawn changes the owner's own environment, but neither the terminal's name nor the daemon's token", (t) => {
  process.env.QUILLMOOR_DAEMON_AUTH_TOKEN = "token";
  // The environment is shared by the whole test process, so the variable is removed again.
  t.after(() => delete process.env.QUILLMOOR_DAEMON_AUTH_TOKEN);
  // Null removes a variable. `constructor` is a name that plain objects inherit, and it must not
  // be mistaken for a delivered one.
  const { PATH, ...rest } = spawnEnvironment({ PATH: null, TERM: "dumb", constructor: "own" });
  assert.equal(PATH, undefined);
  assert.equal(rest.TERM, "xterm-256color");
  assert.equal(rest.constructor, "own");
  assert.equal(Object.hasOwn(rest, "QUILLMOOR_DAEMON_AUTH_TOKEN"), false);
});

test("delivered variables are set, and belong to whoever delivers them", () => {
  assert.match(prepareProcessIdentity(provider, scope, "process/list", null).owner!, /^[0-9a-f]{64}$/);
  const { API_KEY, LEVEL } = spawnEnvironment({ LEVEL: "debug" }, provider);
  assert.deepEqual([API_KEY, LEVEL], ["secret", "debug"]);
});

// With a provider, names are validated too, so PATH is refused here although the test without one
// could remove it. The empty array fails because it isn't a record.
for (const [message, env] of [
  ["Managed environment cannot be overridden", { API_KEY: null }],
  ["reserved", { PATH: "/tmp" }],
  ["invalid", { "A B": "" }],
  ["Invalid process environment", { LEVEL: 1 }],
  ["Expected process parameters", []],
] as const) {
  test(`beside delivered variables, ${JSON.stringify(env)} is refused with "${message}"`, () => {
    assert.throws(() => spawnEnvironment(env, provider), { message });
  });
}

test("nobody gets delivered variables without saying for whom", () => {
  assert.throws(() => prepareProcessIdentity(provider, undefined, "process/list", null), {
    message: "Environment execution identity required",
  });
});
