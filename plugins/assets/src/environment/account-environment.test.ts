/*
 * Runs an account's variable lists against a test vault: what a caller is shown, which lists are
 * refused and what a launch receives. Tests that store something open a vault of their own, so
 * their first write names revision 0. Results are checked in the listing that `replace` returns,
 * where secrets are null, or with `read`, which gives their values.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestVault } from "../testing/test-vault.ts";
import { AccountEnvironment, projectScope, scopeKey } from "./account-environment.ts";

const ANN = "actor:human://local/ann";
const everything = projectScope(null);
const project = projectScope("project-1");

const plain = (name: string, value = "value") => ({ name, value, secret: false });
const secret = (name: string, value: string | null) => ({ name, value, secret: true });

function openEnvironment() {
  const { vault } = openTestVault();
  return { vault, environment: new AccountEnvironment(vault) };
}

test("a list shows its own variables and the inherited ones, but no secret", () => {
  const { environment } = openEnvironment();
  environment.replace(ANN, everything, 0, [secret("TOKEN", "hidden"), plain("A")]);
  // Revisions count per scope: the account's list is at 1 by now, yet the project's first write
  // still names 0.
  assert.deepEqual(environment.replace(ANN, project, 0, [plain("B"), secret("KEY", "hidden")]), {
    projectId: "project-1",
    revision: 1,
    variables: [plain("B"), secret("KEY", null)],
    inherited: [secret("TOKEN", null), plain("A")],
  });
  assert.deepEqual(environment.list(ANN, everything).inherited, []);
  assert.deepEqual(environment.replace(ANN, project, 1, []).variables, []);
});

test("a secret stays when it comes back without a value, and only as a secret", () => {
  const { environment } = openEnvironment();
  environment.replace(ANN, everything, 0, [secret("TOKEN", "hidden"), plain("A")]);
  // Null asks for the stored value. TOKEN fails because it is no longer marked secret, A because
  // the stored one is plain, B because nothing is stored. The refusals write nothing, so revision
  // 1 still fits below.
  for (const unknown of [{ ...secret("TOKEN", null), secret: false }, secret("A", null), secret("B", null)]) {
    assert.throws(() => environment.replace(ANN, everything, 1, [unknown]), { code: "invalid" });
  }
  environment.replace(ANN, everything, 1, [secret("TOKEN", null)]);
  assert.deepEqual(environment.read(ANN, everything), { revision: 2, variables: [secret("TOKEN", "hidden")] });
});

/**
 * Each letter takes two bytes in UTF-8, so this is 16,384 bytes, the most that one value may have:
 * the limit counts bytes, not characters.
 */
const longest = "ä".repeat(8192);

// The gap turns into undefined when `replace` copies the list, and so is refused instead of
// skipped. Five of the longest values make 81,920 bytes, too many together though each fits alone.
for (const [why, code, list] of [
  ["is no list", "invalid", {}],
  ["holds something else", "invalid", ["A=1"]],
  ["has a gap", "invalid", Array(1)],
  ["has a reserved name", "reserved", [plain("PATH")]],
  ["has a name that is none", "invalid", [plain("A-B")]],
  ["has one name twice", "invalid", [plain("A"), plain("A")]],
  ["has a further field", "invalid", [{ ...plain("A"), note: "" }]],
  ["has a value with NUL", "invalid", [plain("A", "\0")]],
  ["has too long a value", "invalid", [plain("A", `${longest}x`)]],
  ["has 101 variables", "invalid", Array.from({ length: 101 }, (_, index) => plain(`A${index}`))],
  ["has too many bytes", "invalid", Array.from({ length: 5 }, (_, index) => plain(`A${index}`, longest))],
] as const) {
  test(`a list is refused when it ${why}`, () => {
    const { environment } = openEnvironment();
    assert.throws(() => environment.replace(ANN, everything, 0, list), { name: "EnvironmentError", code });
    assert.equal(environment.read(ANN, everything).revision, 0);
  });
}

test("a list may have 65,536 bytes of values", () => {
  const { environment } = openEnvironment();
  const list = Array.from({ length: 4 }, (_, index) => plain(`A${index}`, longest));
  assert.deepEqual(environment.replace(ANN, everything, 0, list).variables, list);
});

test("a list that was read earlier replaces nothing", () => {
  const { environment } = openEnvironment();
  environment.replace(ANN, everything, 0, [plain("A")]);
  assert.throws(() => environment.replace(ANN, everything, 0, []), { code: "conflict", status: 409 });
  assert.throws(() => environment.replace(ANN, everything, -1, []), { code: "invalid" });
});

test("nothing is written or shown once the caller's admission has lapsed", () => {
  const { environment } = openEnvironment();
  // Passes the first check and fails the second, which in `replace` comes just before the write
  // and in `list` after the reading. Each call needs a new counter.
  const lapsing = () => {
    let checks = 0;
    return () => {
      checks += 1;
      if (checks === 2) throw new Error("lapsed");
    };
  };
  assert.throws(() => environment.replace(ANN, everything, 0, [plain("A")], lapsing()), { message: "lapsed" });
  assert.equal(environment.read(ANN, everything).revision, 0);
  assert.throws(() => environment.list(ANN, everything, lapsing()), { message: "lapsed" });
});

test("a launch gets the account's variables under those of its project", () => {
  const { environment } = openEnvironment();
  environment.replace(ANN, everything, 0, [plain("A"), plain("__proto__"), plain("constructor")]);
  environment.replace(ANN, project, 0, [secret("A", "of the project"), plain("toString")]);
  // A keeps the place it got from the account's list but has the project's value. On an ordinary
  // object, assigning a string to `__proto__` would add no key, and that entry would be missing.
  assert.deepEqual(Object.entries(environment.launchEnvironment(ANN, project, { BASE: "1" })), [
    ["BASE", "1"],
    ["A", "of the project"],
    ["__proto__", "value"],
    ["constructor", "value"],
    ["toString", "value"],
  ]);
  assert.throws(() => environment.launchEnvironment(ANN, everything, { A: "1" }), { code: "reserved" });
});

test("a stored list that breaks the rule is unavailable", () => {
  const { vault, environment } = openEnvironment();
  // Goes past `replace`, which would refuse the name as reserved. When reading, the same failure
  // is reported as unavailable, since the caller's input is not at fault.
  vault.writeDocument(ANN, scopeKey(everything), 0, [plain("PATH")]);
  assert.throws(() => environment.list(ANN, everything), { code: "unavailable", status: 503 });
});

test("a list is found under the same name by every version", () => {
  // The digests cover the JSON texts `[1,null]` and `[1,"project-1"]`. If either name changes,
  // lists that are already stored are no longer found.
  assert.equal(scopeKey(everything), "document-env-28f6766b5fb80e872afcf27841930088024e6e9fd95a0a0d8df076b911376978");
  assert.equal(scopeKey(project), "document-env-0a89892040826f042d8e300bf4409701a491925cd4ffa57e7d11681f378d5b79");
  for (const projectId of ["", "a/b", "x".repeat(129), undefined]) {
    assert.throws(() => scopeKey({ projectId } as { projectId: string }), { code: "invalid" });
  }
});
