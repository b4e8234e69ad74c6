/*
 * Exercises attached connections next to the owner's connection on the same file. The owner takes
 * the write lock with BEGIN IMMEDIATE, and the tests watch whether the attached side retries
 * through the fence callback or fails at once. Others cover which files may be attached to and
 * where temporary tables are kept.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync, readlinkSync } from "node:fs";
import { test } from "node:test";
import { isBusy } from "@quillmoor/sqlite-node/errors";
import { attachServerDatabase } from "./attach.ts";
import { openTestServerFile } from "./testing/server-database.ts";

const WRITE = "INSERT INTO conversation_tool_budget (authority_id, sent) VALUES (?, 1)";

test("a write that finds the file busy answers the fence and then goes through, once", (t) => {
  const { database: owner, location } = openTestServerFile(t);
  let answers = 0;
  const attached = attachServerDatabase(location, () => {
    answers += 1;
    // The owner lets go only at each second answer, so one answer alone doesn't free the file and
    // the write has to try at least three times.
    if (answers % 2 === 0) owner.exec("COMMIT");
  });
  t.after(() => attached.close());

  owner.exec("BEGIN IMMEDIATE");
  attached.database.prepare(WRITE).run("single");
  // Locks the file again for the grouped write. Two answers per write make four in all, while the
  // action runs once, since it is the start of the transaction that is refused and repeated.
  owner.exec("BEGIN IMMEDIATE");
  let runs = 0;
  attached.database.transaction(() => {
    runs += 1;
    attached.database.prepare(WRITE).run("grouped");
  });
  assert.deepEqual([answers, runs], [4, 1]);
  assert.equal(owner.prepare("SELECT * FROM conversation_tool_budget").all().length, 2);
});

test("without a fence to answer a busy file fails the write at once", (t) => {
  const { database: owner, location } = openTestServerFile(t);
  const attached = attachServerDatabase(location);
  t.after(() => attached.close());
  owner.exec("BEGIN IMMEDIATE");
  const started = performance.now();
  // Even an empty action fails, because the transaction asks for the write lock before it runs the
  // action.
  assert.throws(() => attached.database.transaction(() => {}), isBusy);
  // Waiting would take 5 s.
  assert.ok(performance.now() - started < 2500);
  owner.exec("COMMIT");
});

test("a failure of the action is never taken for a busy file", (t) => {
  const { location } = openTestServerFile(t);
  const attached = attachServerDatabase(location, () => assert.fail("nothing is busy"));
  t.after(() => attached.close());
  // Carries 5, SQLite's code for a busy database, but is thrown after the transaction has begun.
  // Repeating it would run the action twice, so it must come out unchanged and the fence must stay
  // unasked.
  const failure = Object.assign(new Error("busy elsewhere"), { errcode: 5 });
  const fail = () => {
    throw failure;
  };
  assert.throws(() => attached.database.transaction(fail), failure);
});

test("only a file that its owner keeps in WAL mode is attached to, and a missing one isn't made", (t) => {
  const { database, location } = openTestServerFile(t);
  assert.throws(() => attachServerDatabase(`${location}.missing`), { message: "unable to open database file" });
  assert.equal(existsSync(`${location}.missing`), false);
  // The file exists and is migrated, so the journal mode is the one thing left to refuse it for.
  database.exec("PRAGMA journal_mode=DELETE");
  assert.throws(() => attachServerDatabase(location), { message: "Orchestration worker requires managed WAL storage" });
});

test("no connection to the server database needs room in the temp directory", {
  skip: process.platform !== "linux" && "needs the list of a process's open files",
}, (t) => {
  const { database: owner, location } = openTestServerFile(t);
  const attached = attachServerDatabase(location);
  t.after(() => attached.close());
  // More than a connection keeps in its cache.
  const many = "WITH RECURSIVE n (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM n WHERE n < 10000)";
  // Writes about 10 MB (10,000 rows of 1,000 bytes) on each connection. Both stay open until the
  // check, as closing one would also close its temporary files.
  for (const database of [owner, attached.database]) {
    database.exec(`CREATE TEMP TABLE many AS ${many} SELECT zeroblob(1000) FROM n`);
  }
  assert.deepEqual(openDeletedFiles(), []);
});

/** SQLite deletes its temporary files as soon as it has opened them. */
function openDeletedFiles(): string[] {
  // Linux appends " (deleted)" to the link target of an open file whose name has been removed,
  // which is how a spilled temporary file would show up here.
  return readdirSync("/proc/self/fd")
    .map((descriptor) => {
      try {
        return readlinkSync(`/proc/self/fd/${descriptor}`);
      } catch {
        // The listing's own handle is closed again.
        return "";
      }
    })
    .filter((file) => file.endsWith(" (deleted)"));
}
