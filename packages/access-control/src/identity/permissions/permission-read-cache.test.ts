import assert from "node:assert/strict";
import { test } from "node:test";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import {
  PermissionReadCache,
  type PermissionReadOptions,
  permissionKey,
  withPermissionWrite,
} from "./permission-read-cache.ts";

const direct = () => "from the database";

/** A projection of `rows`, which stand for the database. */
function project(rows: Record<string, unknown>, options?: PermissionReadOptions): PermissionReadCache {
  return new PermissionReadCache(() => Object.entries(rows), options);
}

const newOwner = () => nodeSqlDatabase(openConnection(":memory:"));

test("reads come from memory between writes, and from the database during a write", () => {
  const rows: Record<string, unknown> = { a: 1 };
  const cache = project(rows);
  const stranger = project({});
  rows.a = 2;
  assert.equal(cache.get("a", direct), 1);
  assert.equal(cache.get("b", direct), undefined);
  const seen = withPermissionWrite(() => [cache.get("a", direct), stranger.get("a", direct)], cache);
  assert.deepEqual(seen, [direct(), direct()]);
  assert.equal(cache.get("a", direct), 2);
  cache.close();
  assert.throws(() => cache.get("a", direct), { message: "Permission repository is closed" });
});

test("nested writes reload every projection of the database once, after the outermost, also when it fails", () => {
  const owner = newOwner();
  let loads = 0;
  const load = () => {
    loads += 1;
    return [["loads", loads]] as const;
  };
  const actors = new PermissionReadCache(load, { owner });
  const members = new PermissionReadCache(load, { owner });
  const writer = project({}, { owner, enabled: false });
  loads = 0;
  const failing = () =>
    withPermissionWrite(() => {
      withPermissionWrite(() => {}, members);
      assert.equal(loads, 0);
      throw new Error("The write failed");
    }, writer);
  assert.throws(failing, { message: "The write failed" });
  assert.deepEqual([actors.get("loads", direct), members.get("loads", direct)], [1, 2]);
  assert.equal(writer.get("loads", direct), direct());
});

test("a projection that cannot be reloaded takes its whole group out of service until a reload succeeds", () => {
  const owner = newOwner();
  const rows: Record<string, unknown> = { a: 1 };
  const small = project(rows, { owner, entries: 1 });
  const other = project({ b: 1 }, { owner });
  const budget = { message: "Permission projection exceeds its memory budget" };
  assert.throws(() => withPermissionWrite(() => (rows.c = 1), other), budget);
  for (const cache of [small, other]) {
    assert.throws(() => cache.get("b", direct), { message: "Permission projection is unavailable" });
  }
  delete rows.c;
  withPermissionWrite(() => {}, other);
  assert.equal(other.get("b", direct), 1);
});

test("the budget counts entries and the bytes of their JSON text, and both limits are inclusive", () => {
  const rows = { 'ü"': { name: 'é"\n' }, b: true };
  const bytes = Object.entries(rows).reduce(
    (sum, [key, row]) => sum + Buffer.byteLength(key) + Buffer.byteLength(JSON.stringify(row)),
    0,
  );
  assert.doesNotThrow(() => project(rows, { bytes, entries: 2 }));
  const budget = { message: "Permission projection exceeds its memory budget" };
  assert.throws(() => project(rows, { bytes: bytes - 1 }), budget);
  assert.throws(() => project(rows, { entries: 1 }), budget);

  const full = project(rows, { bytes });
  assert.throws(() => full.seedMissing("c", true), budget);
  assert.throws(() => full.get("b", direct), { message: "Permission projection is unavailable" });
});

test("a projection that may be switched off at its budget reads the database from then on", () => {
  const owner = newOwner();
  const rows: Record<string, unknown> = { a: 1, b: 1 };
  const options = { owner, entries: 2, dispensable: true };
  const [reloaded, seeded] = [project(rows, options), project(rows, options)];
  seeded.seedMissing("c", 1);
  assert.deepEqual([reloaded.get("a", direct), seeded.get("a", direct)], [1, direct()]);
  const other = project({ d: 1 }, { owner });
  rows.c = 1;
  withPermissionWrite(() => {}, other);
  delete rows.c;
  withPermissionWrite(() => {}, other);
  reloaded.seedMissing("d", 1);
  assert.deepEqual(
    [reloaded.get("d", direct), seeded.get("a", direct), other.get("d", direct)],
    [direct(), direct(), 1],
  );
  assert.equal(project({ ...rows, c: 1 }, options).get("a", direct), direct());
});

test("a projection that is too large from the start still reloads the others of its owner", () => {
  const owner = newOwner();
  const large = project({ a: 1, b: 2 }, { owner, entries: 1, dispensable: true });
  const roles = { ann: "admin" };
  const members = project(roles, { owner });
  roles.ann = "member";
  withPermissionWrite(() => {}, large);
  assert.equal(members.get("ann", direct), "member");
});

test("rows that would take long to read anew at every write are read one by one, where that is allowed", () => {
  const rows = Object.fromEntries(Array.from({ length: 10_000 }, (_, index) => [`row ${index}`, 1]));
  assert.equal(project(rows).get("row 1", direct), 1);
  assert.equal(project(rows, { dispensable: true }).get("row 1", direct), direct());
});

test("a reload that fails switches off what may be switched off, and leaves the others alone", () => {
  const owner = newOwner();
  let fails = false;
  const load = () => {
    if (fails) throw new Error("disk I/O error");
    return [["a", "from memory"]] as const;
  };
  const conversations = new PermissionReadCache(load, { owner, dispensable: true });
  const other = project({ a: 1 }, { owner });
  fails = true;
  assert.equal(
    withPermissionWrite(() => "written", other),
    "written",
  );
  assert.deepEqual([conversations.get("a", direct), other.get("a", direct)], [direct(), 1]);
  assert.throws(() => new PermissionReadCache(load, { owner, dispensable: true }), { message: "disk I/O error" });
  fails = false;
  withPermissionWrite(() => {}, other);
  assert.equal(conversations.get("a", direct), direct());
});

test("a write may not go on after it has returned, and no projection is built during one", () => {
  const cache = project({ a: 1 });
  const unfinished = () => withPermissionWrite(async () => {}, cache);
  assert.throws(unfinished, { message: "Permission writes must be synchronous" });
  for (const enabled of [true, false]) {
    assert.throws(() => withPermissionWrite(() => project({}, { enabled }), cache), {
      message: "Cannot initialize a permission projection inside a mutation",
    });
  }
  withPermissionWrite(() => cache.close(), cache);
});

test("publications add what is missing, retire for good and follow the newest name", () => {
  const bot = permissionKey("actor", "bot");
  const human = permissionKey("actor", "human");
  const credential = permissionKey("credential", "key");
  const cache = project({
    [bot]: { kind: "session", display_name: "Old" },
    [human]: { kind: "human", display_name: "Ann" },
  });
  cache.retireCredential("key");
  cache.seedMissing(credential, { id: "key", enabled: 1 });
  assert.deepEqual(cache.get(credential, direct), { id: "key", enabled: 0 });

  const botName = () => cache.get<{ display_name: string }>(bot, () => undefined)?.display_name;
  for (const [name, revision] of [
    ["Three", 3],
    ["Two", 2],
  ] as const)
    cache.updateActorName("bot", name, revision);
  assert.equal(botName(), "Three");
  withPermissionWrite(() => {}, cache);
  cache.updateActorName("bot", "Three again", 3);
  assert.equal(botName(), "Old");
  cache.updateActorName("bot", "Four", 4);
  assert.equal(botName(), "Four");

  cache.updateActorName("human", "Bot", 1);
  cache.updateActorName("nobody", "Bot", 1);
  assert.deepEqual(cache.get(human, direct), { kind: "human", display_name: "Ann" });
});

test("a name that does not fit leaves the projection as it was, or switches it off", () => {
  const bot = permissionKey("actor", "bot");
  const rows = { [bot]: { kind: "session", display_name: "Old" } };
  const cache = project(rows, { bytes: 70 });
  const rename = () => cache.updateActorName("bot", "x".repeat(70), 0);
  assert.throws(rename, { message: "Permission projection exceeds its memory budget" });
  cache.updateActorName("bot", "New", 0);
  assert.deepEqual(cache.get(bot, direct), { kind: "session", display_name: "New" });
  const dispensable = project(rows, { bytes: 70, dispensable: true });
  dispensable.updateActorName("bot", "x".repeat(70), 0);
  assert.equal(dispensable.get(bot, direct), direct());
});
