import assert from "node:assert/strict";
import { after, beforeEach, test } from "node:test";
import { fetchFrom, StandInGithub } from "../testing/stand-in-github.ts";
import type { GitVaultCredential } from "../vault/git-credential.ts";
import { githubConnectionProvider } from "./github-connection-provider.ts";

const github = await StandInGithub.start();
after(() => github.close());

/**
 * The login is "Ann" while the input says "ann", so each successful save also shows that case
 * doesn't matter.
 */
const account = { login: "Ann", id: 7, emails: [] as { email: string; verified: boolean }[], keys: [] };
const input = { username: "ann", name: "Ann", email: "ann@example.com", token: "token-of-ann" };
const provider = githubConnectionProvider(fetchFrom(github.origin));
/**
 * A check that never throws: the update may go on at every step.
 */
const allowed = () => {};

beforeEach(() => {
  github.accounts.clear();
  github.accounts.set(input.token, { ...account, emails: [{ email: "Ann@Example.com", verified: true }], keys: [] });
  github.requests.length = 0;
  github.intercept = () => undefined;
});

/**
 * Saves the usual input with some members changed. Without a previous credential there is no
 * signing key to keep.
 */
const save = (change = {}, previous: GitVaultCredential | null = null) =>
  provider.save({ ...input, ...change }, previous, allowed);

test("a credential carries the account as GitHub writes it, and a new signing key", async () => {
  const { identity, token, signing } = await save();
  assert.deepEqual(identity, { username: "Ann", name: "Ann", email: "ann@example.com", accountId: "7" });
  assert.equal(token, input.token);
  assert.equal(signing?.registration, "pending");
});

test("the account's no-reply address needs no proof", async () => {
  // For id 7 and login "Ann" the no-reply address starts with "7+Ann", which matches "7+ANN"
  // without regard to case. The list of addresses is therefore not requested.
  await save({ email: "7+ANN@users.noreply.github.com" });
  assert.deepEqual(github.requests, ["GET /user"]);
});

test("a verified address is found on a later page", async () => {
  const others = Array.from({ length: 200 }, (_, index) => ({ email: `other-${index}@example.com`, verified: true }));
  github.accounts.set(input.token, { ...account, emails: [...others, { email: input.email, verified: true }] });
  await save();
  // One request for the account and three for addresses: two full pages of 100, then a third with
  // the one that matches.
  assert.equal(github.requests.length, 4);
});

test("the signing key stays for the same account, and no other gets it", async () => {
  const first = await save();
  assert.equal((await save({}, first)).signing, first.signing);
  // The same token now belongs to account 8. The login is unchanged, so the id alone must keep the
  // old key from being handed over.
  github.accounts.set(input.token, { ...account, id: 8, emails: [{ email: input.email, verified: true }] });
  assert.notEqual((await save({}, first)).signing?.generation, first.signing?.generation);
});

// Each row holds the expected code and status, the answers to replace, and the change to the
// input. An account without an id is a mismatch, and a token that can't stand in a header must end
// as a plain refusal. A null among the addresses is skipped, not a crash.
for (const [code, status, answers, change] of [
  ["github_account_mismatch", 400, {}, { username: "bob" }],
  ["github_account_mismatch", 400, { "GET /user": { status: 200, body: { login: "ann" } } }, {}],
  ["github_token_invalid", 400, {}, { token: "unknown" }],
  ["github_permission_required", 503, { "GET /user": { status: 403 } }, {}],
  ["github_unavailable", 503, { "GET /user": { status: 500 } }, {}],
  ["github_unavailable", 503, { "GET /user": { status: 200, body: "no JSON" } }, {}],
  ["github_unavailable", 503, {}, { token: "beyond-Latin-1-€" }],
  ["github_email_permission_required", 400, { "GET /user/emails": { status: 404 } }, {}],
  ["github_token_invalid", 400, { "GET /user/emails": { status: 401 } }, {}],
  ["github_unavailable", 503, { "GET /user/emails": { status: 200, body: {} } }, {}],
  [
    "github_email_unverified",
    400,
    { "GET /user/emails": { status: 200, body: [null, { email: input.email, verified: false }] } },
    {},
  ],
] as const) {
  test(`a connection is refused as ${code} for ${JSON.stringify({ ...answers, ...change })}`, async () => {
    // Requests are named by method and path without the query, so one entry answers every page. A
    // name that isn't listed gives undefined.
    github.intercept = (request) => (answers as Record<string, { status: number }>)[request];
    await assert.rejects(save(change), { name: "SandboxConfigurationError", code, status });
  });
}

test("a signing key is registered once, and known again later", async () => {
  const registered = await provider.register!(await save(), allowed);
  assert.deepEqual([registered.signing?.registration, registered.signing?.remoteKeyId], ["registered", 100]);
  github.requests.length = 0;
  // The credential comes back with a wrong number, 1. Finding the key in the list restores 100,
  // and no POST follows.
  const again = await provider.register!(
    { ...registered, signing: { ...registered.signing!, remoteKeyId: 1 } },
    allowed,
  );
  assert.deepEqual(again, registered);
  assert.deepEqual(github.requests, ["GET /user/ssh_signing_keys"]);
});

// The answer applies to every request. An empty list therefore lets the search finish without a
// match, and the POST then gets an answer without an id. The redirect makes fetch itself fail.
for (const [registration, why, answer] of [
  ["manual_required", "the token may not list keys", { status: 404 }],
  ["pending", "GitHub fails", { status: 502 }],
  ["pending", "GitHub doesn't say under which number", { status: 200, body: [] }],
  ["pending", "GitHub sends the client elsewhere", { status: 302 }],
] as const) {
  test(`a signing key is ${registration} when ${why}`, async () => {
    const credential = await save();
    github.intercept = () => answer;
    assert.equal((await provider.register!(credential, allowed)).signing?.registration, registration);
  });
}

test("a signing key isn't added while it may stand on a page that was not read", async () => {
  const credential = await save();
  github.requests.length = 0;
  // Every page is full, so the end is never seen. After 10 pages the search gives up, and no POST
  // may follow.
  github.intercept = () => ({ status: 200, body: Array(100).fill({ id: 1, key: "other" }) });
  assert.equal((await provider.register!(credential, allowed)).signing?.registration, "pending");
  assert.deepEqual(github.requests, Array(10).fill("GET /user/ssh_signing_keys"));
});

test("GitHub has eight seconds for an answer", async (context) => {
  // Its types don't know yet that it can mock this one.
  context.mock.timers.enable({ apis: ["AbortSignal.timeout" as "setTimeout"] });
  // The clock moves on once the request has arrived, when its timeout is already running. The
  // answer never comes, so nothing but the abort can end the wait.
  github.intercept = () => {
    context.mock.timers.tick(8000);
    return new Promise(() => {});
  };
  // Passing init on hands over the abort signal; the path doesn't matter here.
  const punctual = githubConnectionProvider((_, init) => fetch(github.origin, init));
  await assert.rejects(punctual.save(input, null, allowed), { code: "github_unavailable" });
});

test("a lapsed access wins over a failed request, and nothing more is asked", async () => {
  const credential = await save();
  github.requests.length = 0;
  let lapsed = false;
  // Access lapses while the request is under way, and the request fails as well. The error of the
  // check must come out, not a pending registration.
  github.intercept = () => {
    lapsed = true;
    return { status: 500 };
  };
  const check = () => {
    if (lapsed) throw new Error("lapsed");
  };
  await assert.rejects(provider.register!(credential, check), { message: "lapsed" });
  assert.equal(github.requests.length, 1);
});
