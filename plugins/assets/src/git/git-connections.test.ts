/*
 * Exercises connection updates against a test vault, with one stub token host and one SSH host.
 * The cases follow the revision that a caller must name: a successful write raises it by one, so a
 * sequence of updates has to count along, and a number that doesn't match ends in a conflict. Some
 * cases step in while the stub provider is at work, by writing to the vault or letting the access
 * lapse, to show that the late write is dropped.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestVault } from "../testing/test-vault.ts";
import type { GitTokenProvider } from "./git-connection-provider.ts";
import { GitConnections } from "./git-connections.ts";
import { generateGitSigningKey } from "./git-signing-key.ts";

const ANN = "actor:human://local/ann";
const identity = { username: "ann", name: "Ann", email: "ann@example.com" };
const save = { host: "ssh.example", action: "save", revision: 0, ...identity };
const allowed = () => {};

/** A token host that believes what it is told, and one that is reached over SSH. */
function openConnections(change: Partial<GitTokenProvider> = {}) {
  const { vault, connection } = openTestVault();
  const provider: GitTokenProvider = {
    host: "token.example",
    auth: "token",
    // A new signing key comes back from this stub on each save, so a save against it is followed
    // by a registration and writes twice.
    async save({ token, ...identity }, _previous, check) {
      check();
      return { identity, token, signing: generateGitSigningKey() };
    },
    async register(credential, check) {
      check();
      return { ...credential, signing: { ...credential.signing!, registration: "registered" } };
    },
    ...change,
  };
  const connections = new GitConnections(vault, [provider, { host: "ssh.example", auth: "ssh", name: "Example" }]);
  return { vault, connection, connections };
}

test("a host that is reached over SSH gets an identity and a key, each without the other", async () => {
  const { vault, connections } = openConnections();
  const update = async (action: string, revision: number, fields = {}) => {
    const { hosts } = await connections.update(ANN, { host: "ssh.example", action, revision, ...fields }, allowed);
    return hosts["ssh.example"]!;
  };
  assert.equal(connections.snapshot(ANN).hosts["ssh.example"]!.revision, 0);
  // The spaces around the username are trimmed before storing, and an identity without a key
  // leaves the host unconfigured.
  const saved = await update("save", 0, { ...identity, username: " ann " });
  assert.deepEqual([saved.configured, saved.identity], [false, identity]);
  const generated = await update("generate-ssh", 1);
  assert.deepEqual([generated.configured, generated.tokenConfigured, generated.identity], [true, false, identity]);
  // Saving an identity again carries the existing key over, so only the name differs afterwards.
  const renamed = await update("save", 2, { ...identity, name: "Anna" });
  assert.deepEqual([renamed.sshAuth, renamed.identity?.name], [generated.sshAuth, "Anna"]);
  const deleted = await update("delete-ssh", 3);
  assert.deepEqual([deleted.configured, deleted.sshAuth, deleted.identity?.name], [false, null, "Anna"]);
  assert.equal((await update("clear", 4)).identity, null);
  // Five updates wrote once each, which takes the revision from 0 to 5. Clearing is a write too,
  // so the number doesn't start again at 0.
  assert.equal(vault.read(ANN, "ssh.example").revision, 5);
});

// Refusals arise at different depths: shape and action are checked first, then the revision, then
// the field values. A lone username on generate-ssh counts as a new identity, which must be
// complete, so the missing name is what fails.
for (const [code, input] of [
  ["invalid", null],
  ["invalid", { ...save, host: "other.example" }],
  ["invalid", { ...save, action: "constructor" }],
  ["invalid", { ...save, revision: -1 }],
  ["invalid", { ...save, token: "secret" }],
  ["invalid", { host: "ssh.example", action: "register", revision: 0 }],
  ["invalid", { host: "ssh.example", action: "delete-ssh", revision: 0 }],
  ["invalid", { host: "token.example", action: "generate-ssh", revision: 0 }],
  ["invalid", { host: "token.example", action: "register", revision: 0 }],
  ["invalid", { ...save, host: "token.example" }],
  ["invalid", { ...save, host: "token.example", token: "a b" }],
  ["conflict", { ...save, revision: 1 }],
  ["git_username_invalid", { ...save, username: `${"x".repeat(128)} ` }],
  ["git_username_invalid", { ...save, username: " " }],
  ["git_username_invalid", { host: "ssh.example", action: "generate-ssh", revision: 0 }],
  ["git_name_invalid", { host: "ssh.example", action: "generate-ssh", revision: 0, username: "ann" }],
  ["git_email_invalid", { ...save, email: "ann@home@example.com" }],
] as const) {
  test(`an update is refused as ${code}: ${JSON.stringify(input)?.slice(0, 120)}`, async () => {
    const { connections } = openConnections();
    const before = connections.snapshot(ANN);
    await assert.rejects(connections.update(ANN, input, allowed), { name: "SandboxConfigurationError", code });
    assert.deepEqual(connections.snapshot(ANN), before);
  });
}

test("a token is kept when none is given, and its signing key can be registered again", async () => {
  const { vault, connections } = openConnections();
  const token = { ...save, host: "token.example" };
  // Save and registration write once each: the first update goes from 0 to 2, the second from 2 to
  // 4, and the lone registration from 4 to 5.
  await connections.update(ANN, { ...token, token: "secret" }, allowed);
  await connections.update(ANN, { ...token, revision: 2, token: "" }, allowed);
  assert.equal(vault.read(ANN, "token.example").credential?.token, "secret");
  const { hosts } = await connections.update(ANN, { host: "token.example", action: "register", revision: 4 }, allowed);
  assert.equal(hosts["token.example"]!.revision, 5);
});

test("what another writer stored while a host was asked is kept", async () => {
  const theirs = { identity, token: "theirs" };
  const { vault, connections } = openConnections({
    // The other writer moves the revision from 0 to 1, so the guard's own read no longer finds 0
    // and throws before the provider can go on.
    async save(_input, _previous, check) {
      vault.write(ANN, "token.example", 0, theirs);
      check();
      return assert.fail("went on");
    },
  });
  const input = { ...save, host: "token.example", token: "mine" };
  await assert.rejects(connections.update(ANN, input, allowed), { code: "conflict", status: 409 });
  assert.deepEqual(vault.read(ANN, "token.example"), { revision: 1, credential: theirs });
});

test("a registration stops when another signing key has taken the place of its own", async () => {
  const { vault, connection, connections } = openConnections({
    async register(credential, check) {
      // The same revision again, as after a restored backup.
      connection.exec("DELETE FROM employee_git_credentials");
      // The save has left revision 1, and writing from 0 after the delete gives 1 again. The
      // revision alone would pass, so it is the signing key's generation that gives the change
      // away.
      vault.write(ANN, "token.example", 0, { ...credential, signing: generateGitSigningKey() });
      check();
      return assert.fail("went on");
    },
  });
  const input = { ...save, host: "token.example", token: "mine" };
  await assert.rejects(connections.update(ANN, input, allowed), { code: "conflict" });
});

test("an access that lapses while a host is asked changes nothing", async () => {
  let current = true;
  const { connections } = openConnections({
    async save({ token, ...identity }) {
      // This stub doesn't call its check, so the lapse goes unnoticed until the edit asks again
      // just before writing.
      current = false;
      return { identity, token };
    },
  });
  const check = () => {
    if (!current) throw new Error("lapsed");
  };
  const input = { ...save, host: "token.example", token: "secret" };
  await assert.rejects(connections.update(ANN, input, check), { message: "lapsed" });
  assert.equal(connections.snapshot(ANN).hosts["token.example"]!.revision, 0);
});

test("a caller without access learns nothing, not even that the connection was stored", async () => {
  const { vault, connections } = openConnections();
  const lapsedAt = (revision: number) => () => {
    if (vault.read(ANN, "ssh.example").revision === revision) throw new Error("lapsed");
  };
  // Revision 7 doesn't match the stored 0, yet the lapsed access is what gets reported, because
  // access is checked before revisions are compared.
  await assert.rejects(connections.update(ANN, { ...save, revision: 7 }, lapsedAt(0)), { message: "lapsed" });
  // Here the check first fails after the write has reached revision 1. The caller gets the error
  // and no snapshot, while the identity stays stored.
  await assert.rejects(connections.update(ANN, save, lapsedAt(1)), { message: "lapsed" });
  assert.deepEqual(vault.read(ANN, "ssh.example").credential?.identity, identity);
});

test("providers must have names of their own", () => {
  const { vault } = openTestVault();
  const provider = { host: "ssh.example", auth: "ssh", name: "Example" } as const;
  // In turn: one host listed twice, a blank display name, and capitals in a host.
  for (const providers of [[provider, provider], [{ ...provider, name: " " }], [{ ...provider, host: "SSH" }]]) {
    assert.throws(() => new GitConnections(vault, providers), { code: "invalid" });
  }
});
