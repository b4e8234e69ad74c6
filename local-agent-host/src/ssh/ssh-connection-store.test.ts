/*
 * Checks the store of SSH servers: what it keeps, which changes it refuses, and which directories
 * it will open. `openStore` gives a test an open store that closes at its end, while
 * `makeUsedDirectory` leaves a closed one with one server, whose files a test can then damage
 * through `alter` or plain file calls. A saved server has a revision that starts at 1 and grows
 * with each change, and callers must name the one they have read. Two tables of cases, for refused
 * changes and refused directories, make one test per row.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { fillDisk } from "@quillmoor/encoding/testing/replaced-fs";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { SqlMigration } from "@quillmoor/sql/contract";
import { STORE_MIGRATIONS } from "@quillmoor/sqlite-node/store-migrations.generated";
import { knownHostsPath } from "./ssh-connection.ts";
import { SshConnectionStore } from "./ssh-connection-store.ts";

const KEY = "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIAEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEB";
/**
 * The form of a known_hosts line: the host, the kind of key, the key. Without a port it stands for
 * port 22, as in the configuration.
 */
const HOST_KEY = `build.example ${KEY}`;
const configuration = {
  displayName: "Build box",
  hostname: "build.example",
  port: 22,
  username: "ann",
  enabled: true,
  workspaceBrowseRoots: ["/srv"],
};
const KILLS = 4;
const input = { ...configuration, password: "secret" };

/**
 * The path inside the temporary directory doesn't exist yet, so the store creates it itself. Tests
 * that put files there first make it with mode 0700.
 */
function makeDirectory(t: TestContext): string {
  return join(temporaryDirectory(t), "ssh");
}

/**
 * The closing is left to the end of the test, so a test that opens one directory twice has both
 * stores open at once.
 */
async function openStore(t: TestContext, directory = makeDirectory(t)): Promise<SshConnectionStore> {
  const store = await SshConnectionStore.open(directory);
  t.after(() => store.close());
  return store;
}

/** A directory in which one server was saved, and its store closed. */
async function makeUsedDirectory(t: TestContext) {
  const directory = makeDirectory(t);
  const store = await SshConnectionStore.open(directory);
  const { serverId } = store.save(null, 0, input, HOST_KEY);
  store.close();
  return {
    directory,
    serverId,
    key: join(directory, "credential.key"),
    database: join(directory, "connections.sqlite"),
  };
}

/**
 * Uses a connection of its own, past the store and its checks. The callers do this while no store
 * has the file open.
 */
function alter(database: string, sql: string): void {
  const connection = new DatabaseSync(database);
  connection.exec(sql);
  connection.close();
}

test("a server is kept with its password until it is removed", async (t) => {
  const store = await openStore(t);
  const added = store.save(null, 0, input, HOST_KEY);
  // What remains in `kept` must equal the configuration exactly, so a password among the returned
  // fields would fail the test.
  const { serverId, revision, fingerprint, ...kept } = added;
  assert.deepEqual([kept, revision], [configuration, 1]);
  assert.match(serverId, /^ssh:[0-9a-f-]{36}$/);
  assert.deepEqual(store.list(), [added]);
  assert.equal(store.password(serverId, 1), "secret");
  store.remove(serverId, 1);
  // The second removal names the same revision, but the server is gone, so it is "missing" and no
  // "conflict".
  assert.throws(() => store.remove(serverId, 1), { code: "missing", status: 404 });
  assert.deepEqual(store.list(), []);
});

test("a change keeps what it doesn't name, and the server's place in the list", async (t) => {
  const store = await openStore(t);
  const { serverId } = store.save(null, 0, { ...input, hideFromNewChat: true }, HOST_KEY);
  // A second server, so that the place in the list means something: after its change the first
  // must still be at index 0.
  store.save(null, 0, input, HOST_KEY);
  // Names neither a password, a host key nor `hideFromNewChat`. All three are kept from revision
  // 1, and the revision becomes 2.
  const renamed = store.save(serverId, 1, { ...configuration, displayName: "Old box" });
  assert.deepEqual([renamed.hideFromNewChat, renamed.revision], [true, 2]);
  assert.deepEqual(store.list()[0], renamed);
  assert.equal(store.password(serverId, 2), "secret");
  // Now each of them is named and replaced. `replace` alters the first match only, which gives a
  // key of the same length with another fingerprint.
  const pinned = store.save(
    serverId,
    2,
    { ...input, password: "new", hideFromNewChat: false },
    HOST_KEY.replace("QEB", "QIB"),
  );
  assert.deepEqual([pinned.hideFromNewChat, pinned.fingerprint !== renamed.fingerprint], [false, true]);
  assert.equal(store.password(serverId, 3), "new");
});

test("a password opens for an enabled server only, as it was when it was read", async (t) => {
  const store = await openStore(t);
  const { serverId } = store.save(null, 0, input, HOST_KEY);
  const { descriptor, connection } = store.binding(serverId);
  assert.deepEqual(descriptor, { serverId, displayName: "Build box", workspaceBrowseRoots: ["/srv"] });
  assert.ok(connection.authentication.kind === "password");
  // The function belongs to revision 1, at which the binding was read. It looks at the store when
  // it is called, not when it was handed out.
  const { resolvePassword } = connection.authentication;
  assert.equal(await resolvePassword(), "secret");
  // Even a change that alters no field raises the revision to 2, and the old function is refused.
  store.save(serverId, 1, configuration);
  await assert.rejects(resolvePassword(), { code: "conflict", status: 409 });
  store.save(serverId, 2, { ...configuration, enabled: false });
  // The revision is out of date here as well, yet the answer is "unavailable": that a server is
  // disabled is reported before a conflict.
  await assert.rejects(resolvePassword(), { code: "unavailable", status: 409 });
  assert.throws(() => store.binding(serverId), { code: "unavailable", status: 409 });
});

// The store of each row holds one server at revision 1, whose id is passed as `id`. So revision 0
// is too old for it, and 2 was never reached. A new server is saved with the id null and revision
// 0.
for (const [code, why, change] of [
  ["missing", "there is no such server", (store) => store.save("ssh:other", 1, input)],
  ["missing", "a new server can't have been read", (store) => store.save(null, 1, input, HOST_KEY)],
  ["conflict", "the server has changed", (store, id) => store.save(id, 0, input)],
  ["conflict", "a server has changed that is to go", (store, id) => store.remove(id, 2)],
  ["invalid", "it leads to another port", (store, id) => store.save(id, 1, { ...input, port: 2222 }, HOST_KEY)],
  ["invalid", "it leads to another account", (store, id) => store.save(id, 1, { ...input, username: "ben" })],
  ["invalid", "a new server has no password", (store) => store.save(null, 0, configuration, HOST_KEY)],
  ["invalid", "no revision can be negative", (store, id) => store.save(id, -1, input)],
  ["trust", "a new server has no host key", (store) => store.save(null, 0, input)],
  ["trust", "the host key is for another port", (store) => store.save(null, 0, { ...input, port: 2222 }, HOST_KEY)],
  ["trust", "the host key is for another host", (store, id) => store.save(id, 1, input, `other.example ${KEY}`)],
] satisfies [string, string, (store: SshConnectionStore, id: string) => void][]) {
  test(`a change is refused as "${code}" when ${why}`, async (t) => {
    const store = await openStore(t);
    const added = store.save(null, 0, input, HOST_KEY);
    assert.throws(() => change(store, added.serverId), { name: "SshManagementError", code });
    // A refused change must leave the list as it was, with the revision too.
    assert.deepEqual(store.list(), [added]);
  });
}

test("there is room for 32 servers", async (t) => {
  const store = await openStore(t);
  const add = () => store.save(null, 0, input, HOST_KEY);
  // `Array.from` calls `add` once per place, 32 times. The same configuration may be saved
  // repeatedly, since each server gets an id of its own.
  const [first] = Array.from({ length: 32 }, add);
  assert.throws(add, { code: "invalid" });
  // Removing one makes room again, so the limit counts the servers present and not those ever
  // added.
  store.remove(first!.serverId, 1);
  add();
});

test("the store is for its user alone, and stays the same when it is opened again", async (t) => {
  const { directory, serverId, key, database } = await makeUsedDirectory(t);
  // The search is in the raw bytes of the file, so the password would be found wherever in the
  // database it lay in plain text.
  assert.equal(readFileSync(database).includes("secret"), false);
  if (process.platform !== "win32") {
    for (const [path, mode] of [
      [directory, 0o700],
      [key, 0o600],
      [database, 0o600],
    ] as const) {
      // The mask drops the bits for the kind of file, which `mode` also holds.
      assert.equal(statSync(path).mode & 0o777, mode);
    }
  }
  const store = await openStore(t, directory);
  assert.deepEqual(store.outcome, { status: "up-to-date", appliedVersion: 2, movedAsidePaths: [] });
  assert.equal(store.password(serverId, 1), "secret");
});

test("a store opens after its first start was killed, whenever that was", async (t) => {
  const program = fileURLToPath(import.meta.resolve("./first-start.fixture.ts"));
  // Each directory gets a process that is killed at its own random moment, so the four reach
  // different points of the opening.
  const directories = Array.from({ length: KILLS }, () => makeDirectory(t));
  // `exit` comes for a killed process as for one that finished earlier, so either way the wait
  // ends.
  await Promise.all(
    directories.map((directory) => once(spawn(process.execPath, [program, directory], { stdio: "inherit" }), "exit")),
  );
  // Saving needs the key and the table, so it shows that the store is whole and not merely open.
  for (const directory of directories) (await openStore(t, directory)).save(null, 0, input, HOST_KEY);
});

test("a copy of the key that a killed first start has left goes with the next one", async (t) => {
  const directory = makeDirectory(t);
  mkdirSync(directory, { mode: 0o700 });
  const key = join(directory, "credential.key");
  const copy = `${key}.${crypto.randomUUID()}.tmp`;
  // The finished key and a leftover copy lie side by side. The key must survive with its bytes,
  // and the copy must go.
  for (const path of [key, copy]) writeFileSync(path, Buffer.alloc(32, 1), { mode: 0o600 });
  await openStore(t, directory);
  assert.equal(existsSync(copy), false);
  assert.deepEqual(readFileSync(key), Buffer.alloc(32, 1));
});

test("a file in which nothing was ever stored becomes a store", async (t) => {
  // An empty file is accepted although others may read it, whereas a used store with wider modes
  // is refused further below. The second case has a header from the journal mode but no table.
  for (const prepare of [
    (database: string) => writeFileSync(database, "", { mode: 0o644 }),
    (database: string) => {
      alter(database, "PRAGMA journal_mode = WAL");
      // SQLite has created the file with ordinary permissions, so they are narrowed here.
      chmodSync(database, 0o600);
    },
  ]) {
    const directory = makeDirectory(t);
    mkdirSync(directory, { mode: 0o700 });
    const database = join(directory, "connections.sqlite");
    prepare(database);
    assert.equal((await openStore(t, directory)).outcome.status, "fresh");
  }
});

test("a store whose second migration never ran gets it", async (t) => {
  const { directory, database } = await makeUsedDirectory(t);
  // Takes back both traces of the second migration, its row in the ledger and the version it set.
  // The table and its server stay, and must still be there after the opening.
  alter(database, "DELETE FROM schema_migrations WHERE version = 2; PRAGMA user_version = 0");
  const store = await openStore(t, directory);
  assert.deepEqual([store.outcome.status, store.outcome.appliedVersion, store.list().length], ["migrated", 2, 1]);
});

test("the store's table can change with a later migration", async (t) => {
  const { directory } = await makeUsedDirectory(t);
  const later = STORE_MIGRATIONS["ssh-connection-store"]!.migrations as SqlMigration[];
  // The list is shared by the whole process, so the extra migration is taken off again when the
  // test ends.
  later.push({ version: 3, name: "note", sql: "ALTER TABLE ssh_connections ADD note TEXT" });
  t.after(() => later.pop());
  // The first opening applies version 3, and the second finds it applied. The altered table must
  // not be mistaken for a foreign one then.
  for (const status of ["migrated", "up-to-date"]) {
    const store = await openStore(t, directory);
    assert.deepEqual([store.outcome.status, store.outcome.appliedVersion, store.list().length], [status, 3, 1]);
  }
});

/** Many programs have a table of this name for their migrations. */
function replaceByOther(database: string, migrations: number): void {
  rmSync(database);
  // The array is joined with commas when it goes into the statement, so two migrations become
  // ('0'),('1').
  const rows = Array.from({ length: migrations }, (_, index) => `('${index}')`);
  alter(database, `CREATE TABLE schema_migrations (version TEXT); INSERT INTO schema_migrations VALUES ${rows}`);
  // Without this the refusal could be about the permissions, and would say nothing about the
  // contents.
  chmodSync(database, 0o600);
}

const baseline = { message: "Unsupported SSH database baseline" };
const permissions = { message: "Private SSH storage permissions required" };

// Each row damages one thing in a used directory and names the refusal. A key of 31 bytes is told
// apart from one of 33, which already fails the check of the file itself. The last row stretches
// the database to one byte more than 32 MiB.
for (const [why, refusal, damage] of [
  ["has lost its key", { code: "ENOENT" }, ({ key }) => rmSync(key)],
  ["has a key that is too short", { message: "Invalid SSH credential key" }, ({ key }) => truncateSync(key, 31)],
  ["has a key that is too long", permissions, ({ key }) => writeFileSync(key, Buffer.alloc(33))],
  ["has lost its ledger", baseline, ({ database }) => alter(database, "DROP TABLE schema_migrations")],
  ["is another program's", baseline, ({ database }) => replaceByOther(database, 1)],
  ["is another program's, which has changed it often", baseline, ({ database }) => replaceByOther(database, 9)],
  ["has another table", baseline, ({ database }) => alter(database, "ALTER TABLE ssh_connections ADD more TEXT")],
  [
    "has a ledger of nothing",
    baseline,
    ({ database }) => alter(database, "DELETE FROM schema_migrations; PRAGMA user_version = 0"),
  ],
  ["is too large", permissions, ({ database }) => truncateSync(database, 33_554_433)],
] satisfies [string, object, (files: { key: string; database: string }) => void][]) {
  test(`a store isn't opened when it ${why}`, async (t) => {
    const { directory, ...files } = await makeUsedDirectory(t);
    damage(files);
    // The names are taken after the damage, so the comparison shows that a refused opening neither
    // adds a file nor removes one. A lost key, for instance, isn't replaced by a new one.
    const before = readdirSync(directory);
    await assert.rejects(SshConnectionStore.open(directory), refusal);
    assert.deepEqual(readdirSync(directory), before);
  });
}

/**
 * False elsewhere, which lets the tests run. On Windows it is the text given as the reason for
 * skipping.
 */
const onWindows = process.platform === "win32" && "Windows has no such modes";

test("a store isn't opened when others can reach it", { skip: onWindows }, async (t) => {
  const { directory, key, database } = await makeUsedDirectory(t);
  // The files are tried one at a time, and each is set right again, so every refusal has a single
  // cause.
  for (const path of [key, database]) {
    chmodSync(path, 0o640);
    await assert.rejects(SshConnectionStore.open(directory), permissions);
    chmodSync(path, 0o600);
  }
  const link = `${directory}-link`;
  symlinkSync(directory, link);
  // With a slash at its end the path resolves to the directory behind the link, so looking at it
  // unchanged would show no link. Both spellings must be refused.
  for (const path of [link, `${link}/`]) {
    await assert.rejects(SshConnectionStore.open(path), { message: "Private SSH directory required" });
  }
  chmodSync(directory, 0o750);
  await assert.rejects(SshConnectionStore.open(directory), { message: "Private SSH directory required" });
});

test("a lost database beside its log isn't replaced by an empty one", async (t) => {
  const { directory, key, database } = await makeUsedDirectory(t);
  rmSync(key);
  // Without key and database the directory would look like a first start, were it not for the log.
  // Creating a new database there would put it beside a log that belongs to the lost one.
  renameSync(database, `${database}-wal`);
  await assert.rejects(SshConnectionStore.open(directory), { name: "SqliteLifecycleError" });
  assert.deepEqual([existsSync(key), existsSync(database), existsSync(`${database}-wal`)], [false, false, true]);
});

test("with another key the servers are listed, and their passwords stay shut", async (t) => {
  const { directory, serverId, key } = await makeUsedDirectory(t);
  // The length is right, so the store opens. The names and addresses are readable without the key,
  // and the failure comes when a password is to be decrypted.
  writeFileSync(key, Buffer.alloc(32));
  const store = await openStore(t, directory);
  assert.equal(store.list().length, 1);
  assert.throws(() => store.password(serverId, 1));
});

test("a known_hosts file is never written through a link", { skip: onWindows }, async (t) => {
  const { directory, serverId, key } = await makeUsedDirectory(t);
  // The link leads to the key, so a write that followed it would destroy the key and with it
  // access to the passwords.
  symlinkSync(key, knownHostsPath(directory, serverId));
  const store = await openStore(t, directory);
  assert.throws(() => store.writeKnownHosts(serverId), { code: "ELOOP" });
});

test("a known_hosts file keeps its line when the disk is full", async (t) => {
  const { directory, serverId } = await makeUsedDirectory(t);
  const store = await openStore(t, directory);
  store.writeKnownHosts(serverId);
  // The first write has gone through before the disk fills up, so there is a line to lose.
  fillDisk(t);
  assert.throws(() => store.writeKnownHosts(serverId), { code: "ENOSPC" });
  // The failed write must not have emptied or shortened the file on its way.
  assert.equal(readFileSync(knownHostsPath(directory, serverId), "utf8"), `${HOST_KEY}\n`);
});
