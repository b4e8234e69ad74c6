/*
 * Checks the participant store against real Host database files in temporary directories. Each
 * test sets up the senders through the owner's connection and then works through a store with a
 * connection of its own, as both would share the file in use. The early tests follow order,
 * revision and creator through single calls; the later ones let a second connection write between
 * or during the reads. Stores and owners close when their test ends, while the workers are closed
 * by the test that opens them.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { openHostDatabase } from "@quillmoor/sqlite-node/absent-owners/host-database";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import { type ParticipantMethods, ParticipantStore } from "./participant-store.ts";
import { type ParticipantProjection, SqlParticipantStore } from "./sql-participant-store.ts";

/** A Host database with the senders of some messages, and a connection of its owner. */
function makeHostDatabase(context: TestContext, senders: Record<string, unknown> = {}) {
  const directory = temporaryDirectory(context);
  const path = join(directory, "host.sqlite");
  const { database: owner } = openHostDatabase(path);
  context.after(() => owner.close());
  const insert = owner.prepare("INSERT INTO message_senders VALUES ('thread', ?, ?)");
  for (const [messageId, sender] of Object.entries(senders)) {
    // A string is stored as it stands, which lets a test put in JSON that doesn't parse.
    insert.run(messageId, typeof sender === "string" ? sender : JSON.stringify(sender));
  }
  return { path, owner };
}

function openStore(context: TestContext, path: string): ParticipantStore {
  const store = new ParticipantStore(path);
  context.after(() => store.close());
  return store;
}

const employee = (loginName: string) => ({ kind: "employee", loginName });

test("whoever wrote last stands last, and each change raises the revision", (context) => {
  const { path } = makeHostDatabase(context, { m1: employee("ann"), m2: employee("bob"), m3: employee("ann") });
  const store = openStore(context, path);
  // A repeated id gets an answer in each of its places, and a thread without rows reads as
  // revision 0.
  assert.deepEqual(store.load(["thread", "thread"])[1], {
    threadId: "thread",
    revision: 0,
    creator: null,
    participants: [],
  });
  const apply = (messageIds: string[], replace = false) => {
    const { projection, changed, recorded } = store.apply("thread", messageIds, replace);
    // `apply` may answer from names that it kept in memory, so its answer is held against a fresh
    // read.
    assert.deepEqual(projection, store.load(["thread"])[0]);
    return [projection.revision, projection.participants.join(), changed, recorded.join()];
  };
  // The second m1 is dropped as a duplicate and doesn't move ann behind bob.
  assert.deepEqual(apply(["m1", "m2", "m1"]), [1, "ann,bob", true, "m1,m2"]);
  // Both messages have rows already, so the order holds, yet `recorded` lists them because their
  // senders are verified.
  assert.deepEqual(apply(["m2", "m1"]), [1, "ann,bob", false, "m2,m1"]);
  // Another message of ann's adds a row and moves her to the end.
  assert.deepEqual(apply(["m3"]), [2, "bob,ann", true, "m3"]);
  // Starting anew with bob and then ann gives the list that was there before, so the revision
  // stays at 2.
  assert.deepEqual(apply(["m2", "m3"], true), [2, "bob,ann", false, "m2,m3"]);
  assert.deepEqual(apply(["m3", "m2"], true), [3, "ann,bob", true, "m3,m2"]);
  assert.deepEqual(apply([], true), [4, "", true, ""]);
});

test("only people whom a message itself verifies take part", (context) => {
  // Each entry but the last fails one check: an origin row, the kind, a space in the name, 129
  // letters where 128 are allowed, text that doesn't parse, or a value that is no record. The id
  // `unknown` has no sender row at all.
  const { path, owner } = makeHostDatabase(context, {
    inherited: employee("ann"),
    bot: { kind: "bot", loginName: "ann" },
    spaced: employee("ann b"),
    long: employee("a".repeat(129)),
    broken: "{",
    null: "null",
    longest: employee("a".repeat(128)),
  });
  owner.exec("INSERT INTO message_sender_origins VALUES ('thread', 'inherited')");
  const ids = ["inherited", "bot", "spaced", "long", "broken", "null", "unknown", "longest"];
  assert.deepEqual(openStore(context, path).apply("thread", ids, false).recorded, ["longest"]);
});

test("a thread keeps its first creator, and its revision after it was forgotten", (context) => {
  const { path } = makeHostDatabase(context, { m1: employee("ann") });
  const store = openStore(context, path);
  assert.throws(() => store.recordCreator("thread", "ann b"), { message: "Invalid creation identity" });
  // Counts as a change although the creator reads as null before and after, because a row now
  // exists; that row also keeps ann out in the next step.
  assert.equal(store.recordCreator("anonymous", null).changed, true);
  assert.equal(store.recordCreator("anonymous", "ann").projection.creator, null);
  assert.equal(store.recordCreator("thread", "ann").changed, true);
  assert.equal(store.recordCreator("thread", "bob").projection.creator, "ann");
  store.apply("thread", ["m1"], false);

  // Revision 1 came from the creator and 2 from the message; bob's attempt changed nothing, and
  // forgetting makes it 3.
  const forgotten = { threadId: "thread", revision: 3, creator: null, participants: [] };
  assert.deepEqual(store.forget("thread"), { projection: forgotten, changed: true });
  assert.deepEqual(store.forget("thread"), { projection: forgotten, changed: false });
  // With the creator's row gone, bob is the first again, but the count goes on from 3.
  assert.equal(store.recordCreator("thread", "bob").projection.revision, 4);
});

test("a Host database is used as its owner has made it, or not at all", (context) => {
  const { path, owner } = makeHostDatabase(context);
  owner.exec("DROP TABLE message_senders; DROP TABLE vez_presence_sync");
  // The missing tables come in the order of `PARTICIPANT_TABLES`, not in the order in which they
  // were dropped.
  assert.throws(() => new ParticipantStore(path), {
    message: "Host database lacks participant tables: vez_presence_sync, message_senders",
  });
  const other = `${path}-other`;
  // A new database isn't in WAL mode. It has no tables either, but the mode is checked first.
  new DatabaseSync(other).close();
  assert.throws(() => new ParticipantStore(other), {
    message: "Thread participants require the Host database in WAL mode",
  });
  assert.throws(() => new ParticipantStore(`${path}-missing`), /unable to open/);
});

test("the answer to a write shows what another has written meanwhile, and all of it", (context) => {
  const { path, owner } = makeHostDatabase(context, { m1: employee("ann"), m2: employee("bob") });
  const other = openStore(context, path);
  const database = nodeSqlDatabase(owner);
  const interrupted: SqlDatabase = {
    prepare: database.prepare.bind(database),
    exec: database.exec.bind(database),
    inTransaction: false,
    transaction(action) {
      const result = database.transaction(action);
      // Comes after the first write has committed and before its answer is read. Should it run
      // again, m2 already has its row and nothing changes.
      other.apply("thread", ["m2"], false);
      return result;
    },
  };
  const { projection } = new SqlParticipantStore(interrupted).apply("thread", ["m1"], false);
  // The names kept from the write belong to revision 1. The read finds revision 2, so it must
  // fetch the names again instead of joining old names to the new revision.
  assert.deepEqual(projection, { threadId: "thread", revision: 2, creator: null, participants: ["ann", "bob"] });
});

test("two looks at one revision of a thread are the same, whoever writes meanwhile", async (context) => {
  const names = ["ann", "bob", "cleo"];
  const ids = Array.from({ length: 60 }, (_, index) => `m${index}`);
  const senders = Object.fromEntries(ids.map((id, index) => [id, employee(names[(index * index) % 3]!)]));
  const { path } = makeHostDatabase(context, senders);
  // Two workers have a connection and a thread each, so reads and writes can really overlap;
  // within one thread these synchronous calls would take turns.
  const [reader, writer] = await Promise.all([openWorker(path), openWorker(path)]);
  let writing = true;
  // Every tenth message replaces the list, and every seventh is followed by forgetting the thread,
  // so creator, names and revision all keep changing.
  const writes = ids.flatMap((id, index) => [
    writer.call.apply("thread", [id], index % 10 === 0),
    index % 7 ? writer.call.recordCreator("thread", "ann") : writer.call.forget("thread"),
  ]);
  // Also ends the reading loop below when a write fails.
  const written = Promise.all(writes).finally(() => {
    writing = false;
  });
  const seen = new Map<number, ParticipantProjection>();
  const compare = (projection: ParticipantProjection) => {
    const before = seen.get(projection.revision);
    if (before) assert.deepEqual(projection, before);
    else seen.set(projection.revision, projection);
  };
  // Twenty looks in one call give the writer many chances to commit between two of them.
  while (writing) for (const projection of await reader.call.load(Array(20).fill("thread"))) compare(projection);
  // The writer's own answers must match what the reader saw at the same revisions.
  for (const { projection } of await written) compare(projection);
  await Promise.all([reader.close(), writer.close()]);
});

async function openWorker(path: string): Promise<WorkerOwner<ParticipantMethods>> {
  const entry = new URL("thread-participants.worker.ts", import.meta.url);
  const { owner } = await WorkerOwner.open<ParticipantMethods>(entry, {
    name: "Thread participants",
    workerData: { path },
  });
  return owner;
}
