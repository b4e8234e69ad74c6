/*
 * Checks that a server directory survives the death of its opener, has one owner at a time and
 * opens from write-protected files. The openers are child processes: each says when it is ready,
 * opens the directory when told to and answers with the status or an error code. In the tests of
 * kills, this process then opens the same directory and compares it with what an undisturbed open
 * gave.
 */
import assert from "node:assert/strict";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, cpSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { describe, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { asOrdinaryUser } from "@quillmoor/encoding/testing/ordinary-user";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { openServerDatabase } from "./server-database.ts";
import { SERVER_MIGRATIONS } from "./server-migrations.ts";
import { writeLegacyStores } from "./testing/legacy-stores.ts";

const KILLS = 4;

// Side by side, because most of their time goes into the start of processes.
describe("a server directory", { concurrency: true }, () => {
  for (const [what, prepare, status] of [
    ["first open", () => {}, "fresh"],
    ["migration", writeOlderDatabase, "migrated"],
    ["import of the older files", writeLegacyStores, "migrated"],
  ] as const) {
    test(`opens again with nothing lost or doubled when its opener was killed during the ${what}`, async (t) => {
      const directories = Array.from({ length: KILLS }, () => temporaryDirectory(t));
      const untouched = temporaryDirectory(t);
      prepare(untouched);
      // All copies come from one prepared directory, so that the row counts of the one undisturbed
      // open hold for each of them.
      for (const directory of directories) cpSync(untouched, directory, { recursive: true });
      const openers = await Promise.all(directories.map(startOpener));
      const started = performance.now();
      const expected = await openAndCount(untouched);
      // If this is 50 ms, each kill falls at a random moment between 0 and 100 ms after the order
      // to open, so an opener may also have finished by then.
      const duration = performance.now() - started;
      assert.equal(expected.status, status);
      await Promise.all(
        openers.map(async (opener) => {
          opener.send("open");
          // A new process takes about twice as long as this one, which has run the code before.
          await setTimeout(Math.random() * 2 * duration);
          await kill(opener);
        }),
      );
      for (const directory of directories) {
        // What the first open still has to do depends on the moment of the kill, so only its rows
        // are compared and not its status. The second must find nothing left to do.
        assert.deepEqual((await openAndCount(directory)).rows, expected.rows);
        assert.equal((await openAndCount(directory)).status, "up-to-date");
      }
    });
  }

  test("goes to one of two processes that open it together, and the other is refused at once", async (t) => {
    const directory = temporaryDirectory(t);
    const openers = await Promise.all([startOpener(directory), startOpener(directory)]);
    // Listening starts before the orders go out, so that no answer is missed.
    const answers = openers.map((opener) => once(opener, "message"));
    for (const opener of openers) opener.send("open");
    const found = (await Promise.all(answers)).map(([answer]) => answer);
    await Promise.all(openers.map(kill));
    // Either process may win; sorting puts the upper-case code first in both cases.
    assert.deepEqual(found.sort(), ["ELOCKED", "fresh"]);
    assert.equal((await openAndCount(directory)).status, "up-to-date");
  });

  test("opens when it was restored from a write-protected copy", { skip: process.platform === "win32" }, async (t) => {
    const directory = temporaryDirectory(t);
    await openAndCount(directory);
    for (const entry of readdirSync(directory, { withFileTypes: true })) {
      if (entry.isFile()) chmodSync(join(directory, entry.name), 0o400);
    }
    chmodSync(directory, 0o500);
    // Permission bits don't hold root back, so the open runs in a process started through
    // asOrdinaryUser.
    const opener = await startOpener(directory);
    const answer = once(opener, "message");
    opener.send("open");
    const [status] = await answer;
    await kill(opener);
    assert.equal(status, "up-to-date");
  });
});

async function startOpener(directory: string): Promise<ChildProcess> {
  const [program, args] = asOrdinaryUser(join(import.meta.dirname, "interrupted-open.fixture.ts"), directory);
  const opener = spawn(program, args, { stdio: ["ignore", "inherit", "inherit", "ipc"] });
  await once(opener, "message");
  return opener;
}

/**
 * SIGKILL can't be caught, so the opener gets no chance to close or unlock anything. It must still
 * be running when this is called, as the exit event is awaited only from here on.
 */
async function kill(opener: ChildProcess): Promise<void> {
  const exit = once(opener, "exit");
  opener.kill("SIGKILL");
  await exit;
}

/** Old enough to lack channels, which a later migration makes for the messages that it finds. */
function writeOlderDatabase(directory: string): void {
  const path = join(directory, "quillmoor-server.sqlite");
  const { database } = openManagedDatabase({ path, migrations: SERVER_MIGRATIONS.slice(0, 5) });
  // Gives 500 messages over 20 channel ids, 25 for each: n = 1, 21, 41 and so on share channel 1.
  database.exec(`
    WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 500)
    INSERT INTO actor_messages (id, seq, channel_id, author_id, target_id, content, created_at)
    SELECT n, n, n % 20, 'a' || n % 20, 'b' || n % 20, 'text', n FROM numbers`);
  database.close();
}

/**
 * The rows hold each table's name and count in the order of sqlite_master, so equal results don't
 * prove equal contents. The directory is closed before the return, because the next call opens it
 * again.
 */
async function openAndCount(directory: string) {
  const { database, outcome, close } = await openServerDatabase(directory);
  const tables = database.prepare<{ name: string }>("SELECT name FROM sqlite_master WHERE type='table'").all();
  const rows = tables.map(({ name }) => ({ name, ...database.prepare(`SELECT count(*) AS count FROM ${name}`).get() }));
  await close();
  return { status: outcome.status, rows };
}
