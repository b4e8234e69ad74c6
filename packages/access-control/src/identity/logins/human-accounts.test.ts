/*
 * Tests browser logins from issue to their end, over a test database whose clock the tests move by
 * hand. openAccounts builds the stores on that one clock, and withLocalAccount adds a local
 * account with a provider that reads its version from storage. Most tests issue a login, change
 * something behind it and authenticate the token again, because a login's validity is worked out
 * anew at each check. The others cover local accounts, labels and the announcement of changes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "../actors/actor-store.ts";
import { HumanAccounts } from "./human-accounts.ts";
import type { LocalAccountProvider } from "./local-accounts.ts";

const HOUR = 60 * 60 * 1000;

function openAccounts() {
  const server = openTestServerDatabase();
  const actors = new ActorStore(server, server.clock.now);
  const accounts = new HumanAccounts(server, actors, server.clock.now);
  // Verified for 72 hours, well beyond the eight of a login, so the login's own limit decides
  // unless a test shortens this.
  const verified = (subject: string, provider = "corp"): VerifiedPrincipal => ({
    provider,
    subject,
    displayName: subject,
    expiresAt: server.clock.time + 72 * HOUR,
    attributes: {},
    aliases: [],
  });
  // Counts rows, including those of logins that no longer authenticate.
  const stored = () => server.database.prepare("SELECT * FROM human_logins").all().length;
  return { server, actors, accounts, verified, stored };
}

/** Adds the local account "id-ada" and a provider that vouches for whatever version the account has. */
function withLocalAccount(accounts: HumanAccounts) {
  const storage = accounts.localAccountRepository;
  // Read from storage at each call, so a change of password or state shows at the next check of a
  // login.
  const version = (id: string) => storage.byId(id)?.version ?? null;
  const provider: LocalAccountProvider = {
    available: true,
    labelFor: () => null,
    verifiedVersion: (principal) => version(principal.subject),
    currentVersion: version,
    close: () => {},
  };
  const password = { salt: "salt", passwordDigest: "digest" };
  storage.insert({ id: "id-ada", username: "ada", displayName: "Ada", ...password, enabled: true, version: 1 });
  return { storage, provider, unregister: accounts.registerLocalAccounts(provider) };
}

test("a token signs its human in until it is revoked, and only its digest is stored", () => {
  const { server, accounts, verified } = openAccounts();
  const { token, login } = accounts.issue(verified("ada"));
  assert.deepEqual(accounts.authenticate(token), login);
  const [row] = server.database.prepare("SELECT * FROM human_logins").all();
  assert.equal(JSON.stringify(row).includes(token), false);
  // One character short, one too many, a wrong first character and no token at all: each must give
  // null and not throw.
  for (const malformed of [token.slice(1), `${token}a`, `+${token.slice(1)}`, null]) {
    assert.equal(accounts.authenticate(malformed), null);
  }
  accounts.revoke(token);
  assert.equal(accounts.authenticate(token), null);
});

test("a login lasts eight hours, or as long as the verification behind it", () => {
  const { server, accounts, verified, stored } = openAccounts();
  const start = server.clock.time;
  const long = accounts.issue(verified("ada"));
  const short = accounts.issue({ ...verified("bob"), expiresAt: start + 2 * HOUR });
  assert.deepEqual(
    [long.login.context.expiresAt, long.login.principal.expiresAt],
    [start + 8 * HOUR, start + 8 * HOUR],
  );
  assert.equal(short.login.context.expiresAt, start + 2 * HOUR);
  server.clock.time = start + 2 * HOUR;
  // The clock stands exactly at the expiry, which already counts as expired.
  assert.equal(accounts.authenticate(short.token), null);
  assert.ok(accounts.authenticate(long.token));
  // Bob's row is still stored after his failed check. Issuing Eve's login deletes it, which leaves
  // Ada's and hers.
  accounts.issue(verified("eve"));
  assert.equal(stored(), 2, "the next login of anyone clears away what has expired");
});

test("a human keeps the 32 newest logins, in the order they were issued", () => {
  const { server, accounts, verified } = openAccounts();
  const bystander = accounts.issue(verified("bob")).token;
  const tokens = Array.from({ length: 34 }, () => accounts.issue(verified("ada")).token);
  const alive = tokens.map((token) => accounts.authenticate(token) !== null);
  // Of 34 logins the 32 latest rows stay, so the first two are gone. The limit counts per actor,
  // which is why Bob's older login survives.
  assert.deepEqual(alive, [false, false, ...Array<boolean>(32).fill(true)]);
  assert.ok(accounts.authenticate(bystander));

  // The next two logins carry an earlier creation time than the 32 before them. Sorted by time
  // they would be the first to be dropped; sorted by row they are the newest.
  server.clock.time -= HOUR;
  const [phone, laptop] = [accounts.issue(verified("ada")).token, accounts.issue(verified("ada")).token];
  assert.ok(accounts.authenticate(phone) && accounts.authenticate(laptop), "also after the clock was put back");
});

test("a login ends when its identity or its human loses the right to it", () => {
  const { actors, accounts, verified } = openAccounts();
  const { token, login } = accounts.issue(verified("ada"));
  actors.bindHuman(login.context, verified("lovelace"));
  // The human still exists, but "ada" no longer leads to it, and that alone must end a login made
  // through "ada".
  actors.unbindHuman(login.context, { provider: "corp", subject: "ada" });
  assert.equal(accounts.authenticate(token), null);
  const next = accounts.issue(verified("lovelace")).token;
  actors.setEnabled(login.context.actorId, false, "operator");
  assert.equal(accounts.authenticate(next), null);
  assert.throws(() => accounts.issue(verified("lovelace")), { message: "Human unavailable" });
});

test("a local login dies with its account's version", () => {
  const { accounts, verified } = openAccounts();
  const ada = verified("id-ada", "local");
  const unverified = { message: "Local account verification unavailable or changed" };
  assert.throws(() => accounts.issue(ada), unverified);
  const { storage } = withLocalAccount(accounts);
  // Only an omitted version is asked of the provider. An explicit null is taken as given and
  // refused, although a provider is now registered.
  assert.throws(() => accounts.issue(ada, null), unverified, "null is what another thread could not verify");

  const first = accounts.issue(ada).token;
  assert.ok(accounts.authenticate(first));
  // A new password raises the version from 1 to 2, while the first login was stored with 1.
  assert.equal(storage.updatePassword("id-ada", "salt 2", "digest 2"), true);
  assert.equal(accounts.authenticate(first), null);

  // The version is handed in, as when another thread has verified the account. Disabling the
  // account then raises it to 3 and ends this login.
  const second = accounts.issue(ada, 2).token;
  assert.ok(accounts.authenticate(second));
  assert.equal(storage.setEnabled("id-ada", false), true);
  assert.equal(accounts.authenticate(second), null);
  assert.equal(storage.setEnabled("nobody", false), false);
  assert.deepEqual(
    [storage.byUsername("ada")?.enabled, storage.byUsername("ada")?.version, storage.byId("nobody")],
    [false, 3, null],
  );
  // Compared as entries to show that the salt, the digest and the version stay out of the list.
  assert.deepEqual(accounts.listLocalAccounts().map(Object.entries), [
    [
      ["id", "id-ada"],
      ["username", "ada"],
      ["displayName", "Ada"],
      ["enabled", false],
    ],
  ]);
});

test("local accounts have one provider at a time, and none of their logins outlives it", () => {
  const { accounts, verified, stored } = openAccounts();
  const { provider, unregister } = withLocalAccount(accounts);
  assert.throws(() => accounts.registerLocalAccounts(provider), {
    message: "Local account provider unavailable or already registered",
  });
  const corporate = accounts.issue(verified("bob")).token;
  accounts.issue(verified("id-ada", "local"));
  provider.close = () => {
    throw new Error("The provider is stuck");
  };
  // The provider's error is passed on only after the remaining steps have run, so the local login
  // is deleted all the same and Bob's is the one left.
  assert.throws(unregister, { message: "The provider is stuck" });
  assert.equal(stored(), 1);
  assert.ok(accounts.authenticate(corporate));

  accounts.registerLocalAccounts(provider);
  // The provider is the same object, but the registration is a new one, and the old function
  // compares registrations. Otherwise it would end the new one.
  unregister();
  assert.equal(accounts.localAccounts, provider, "an earlier registration has no say over a later one");
});

test("logins outlive the store that issued them", () => {
  const { server, actors, accounts, verified } = openAccounts();
  const { provider } = withLocalAccount(accounts);
  const tokens = [accounts.issue(verified("bob")).token, accounts.issue(verified("id-ada", "local")).token];
  accounts.close();
  assert.equal(accounts.authenticate(tokens[0]), null);

  const next = new HumanAccounts(server, actors, server.clock.now);
  const signedIn = () => tokens.map((token) => next.authenticate(token)?.principal.subject);
  // Ada's row is still stored, but without a provider nobody can confirm her account's version, so
  // her login doesn't hold for now.
  assert.deepEqual(signedIn(), ["bob", undefined]);
  // The provider's own currentVersion reads through the closed store. A fixed 1, the version at
  // which the account was inserted, takes its place.
  next.registerLocalAccounts({ ...provider, currentVersion: () => 1 });
  assert.deepEqual(signedIn(), ["bob", "id-ada"]);
});

test("a login identity is shown by the best label there is", () => {
  const { accounts } = openAccounts();
  const ada = { provider: "local", subject: "id-ada" };
  assert.equal(accounts.bindingLabel(ada), "企业账号 · id-ada");
  accounts.rememberLabel(ada, "Ada of old");
  assert.equal(accounts.bindingLabel(ada), "Ada of old");
  const { provider } = withLocalAccount(accounts);
  // The account's username takes precedence over the remembered label, and a label from the
  // provider over both.
  assert.equal(accounts.bindingLabel(ada), "本地账号 · ada");
  provider.labelFor = () => "Ada's account";
  assert.equal(accounts.bindingLabel(ada), "Ada's account");
  // Blank, with a line break, and one character over the limit of 512.
  for (const label of [" ", "a\nb", "a".repeat(513)]) {
    assert.throws(() => accounts.rememberLabel(ada, label), { message: "Invalid identity label" });
  }
});

test("every change of a login or an account is announced", () => {
  const { accounts, verified } = openAccounts();
  let changes = 0;
  accounts.onAuthorityChanged(() => {
    changes += 1;
  });
  const counted = (action: () => unknown) => {
    const before = changes;
    action();
    return changes - before;
  };
  const { token } = accounts.issue(verified("ada"));
  assert.equal(
    counted(() => accounts.issue(verified("ada"))),
    1,
  );
  assert.equal(
    counted(() => accounts.revoke(token)),
    1,
  );
  // Announced even though no such account exists: listeners may hear of a change that altered
  // nothing.
  assert.equal(
    counted(() => accounts.localAccountRepository.setEnabled("nobody", true)),
    1,
  );
  // A label gives nobody any right, so remembering one isn't announced.
  assert.equal(
    counted(() => accounts.rememberLabel(verified("ada"), "Ada")),
    0,
  );
  assert.equal(
    counted(() => accounts.close()),
    1,
  );
});
