import assert from "node:assert/strict";
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { openServerDatabase } from "./server-database.ts";
import { SERVER_MIGRATIONS } from "./server-migrations.ts";
import { writeLegacyStores } from "./testing/legacy-stores.ts";

for (const [what, prepare, status] of [
  ["first open", () => {}, "fresh"],
  ["migration", writeOlderDatabase, "migrated"],
  ["import of the older files", writeLegacyStores, "migrated"],
] as const) {
  test(`a directory whose opener is killed during the ${what} opens again with nothing lost or doubled`, async (t) => {
    const template = temporaryDirectory(t);
    prepare(template);
    const untouched = join(temporaryDirectory(t), "untouched");
    cpSync(template, untouched, { recursive: true });
    const started = performance.now();
    const expected = await openAndCount(untouched);
    assert.equal(expected.status, status);
    const duration = performance.now() - started;
    const killed = await Promise.all(
      Array.from({ length: 4 }, async () => {
        const directory = temporaryDirectory(t);
        const opener = fork(program, ["open-copies", directory, template]);
        await once(opener, "message");
        await setTimeout(Math.random() * duration);
        await kill(opener);
        return lastOpened(directory);
      }),
    );
    for (const directory of killed) {
      assert.deepEqual((await openAndCount(directory)).rows, expected.rows);
      assert.equal((await openAndCount(directory)).status, "up-to-date");
    }
  });
}

test("of two processes that open a directory together one gets it and the other is refused at once", async (t) => {
  const directory = temporaryDirectory(t);
  const openers = [1, 2].map(() => fork(program, ["open-when-told", directory]));
  await Promise.all(openers.map((opener) => once(opener, "message")));
  const answers = openers.map((opener) => once(opener, "message"));
  for (const opener of openers) opener.send("open");
  assert.deepEqual((await Promise.all(answers)).map(([answer]) => answer).sort(), ["ELOCKED", "fresh"]);
  await Promise.all(openers.map(kill));
  assert.equal((await openAndCount(directory)).status, "up-to-date");
});

const program = new URL("./interrupted-open.fixture.ts", import.meta.url);

async function kill(opener: ChildProcess): Promise<void> {
  const exit = once(opener, "exit");
  opener.kill("SIGKILL");
  await exit;
}

function lastOpened(directory: string): string {
  const numbers = readdirSync(directory).filter((name) => !name.endsWith(".partial"));
  return join(directory, String(Math.max(...numbers.map(Number))));
}

/** Old enough to lack channels, which a later migration makes for the messages that it finds. */
function writeOlderDatabase(directory: string): void {
  const path = join(directory, "quillmoor-server.sqlite");
  const { database } = openManagedDatabase({ path, migrations: SERVER_MIGRATIONS.slice(0, 5) });
  database.exec(`
    WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 500)
    INSERT INTO actor_messages (id, seq, channel_id, author_id, target_id, content, created_at)
    SELECT n, n, n % 20, 'a' || n % 20, 'b' || n % 20, 'text', n FROM numbers`);
  database.close();
}

async function openAndCount(directory: string) {
  const { database, outcome, close } = await openServerDatabase(directory);
  const tables = database.prepare<{ name: string }>("SELECT name FROM sqlite_master WHERE type='table'").all();
  const rows = tables.map(({ name }) => ({ name, ...database.prepare(`SELECT count(*) AS count FROM ${name}`).get() }));
  await close();
  return { status: outcome.status, rows };
}

function temporaryDirectory(context: TestContext): string {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-interrupted-"));
  context.after(() => rmSync(directory, { recursive: true }));
  return directory;
}
