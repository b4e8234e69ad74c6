/*
 * Builds profiles with older files in a temporary directory, opens the shared storage over them
 * and compares rows, receipts and errors with what the older files held. The helpers read
 * databases directly, past the stores' own openers, because a file that was taken in is refused by
 * those. Besides the plain import, the tests cover refused starts, an import cut off before the
 * file was retired, and processes killed at random moments.
 */
import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import { cpSync, rmSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { describe, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { DESKTOP_STORES } from "@quillmoor/document-storage/desktop-stores";
import {
  openConnectorConfigurationDatabase,
  openDocumentDatabase,
  openUiPreferencesDatabase,
} from "@quillmoor/document-storage/older-desktop-stores";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { LEGACY_DESKTOP_CLIENT_SOURCES, openDesktopClientStorage } from "./desktop-client-storage.ts";

/** One of them is empty, and one is from before the migration ledgers, with integers that no double holds. */
function writeOlderFiles(directory: string): void {
  // b goes in before a, so a digest over rows in the order of insertion would differ from the
  // expected one. Its text has characters that JSON escapes and some that it leaves alone.
  const preferences = openUiPreferencesDatabase(join(directory, "quillmoor-ui.sqlite")).database;
  preferences.exec(`INSERT INTO ui_preferences VALUES ('b', '"\u2028ü\u0007\n"', 2, 20), ('a', 'true', 1, 10)`);
  preferences.close();
  const connectors = openConnectorConfigurationDatabase(join(directory, "quillmoor-connectors.sqlite")).database;
  connectors.exec("INSERT INTO connector_configuration VALUES (1, 7, '{}')");
  connectors.close();
  openDocumentDatabase(join(directory, "quillmoor-extensions.sqlite")).database.close();
  const resources = new DatabaseSync(join(directory, "quillmoor-client-resources.sqlite"));
  // Only the SQL of the first migration is run, which makes the table without the record of
  // migrations that an opener would keep.
  resources.exec(DESKTOP_STORES["client-resources-sqlite"]![0]!.sql);
  // The times start at 9007199254740994, above 2^53, where doubles hold only even integers. The
  // next one, ending in 995, would be rounded if it passed through a number.
  resources.exec(`
    WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 500)
    INSERT INTO client_resources SELECT 'r' || n, 'space', 'local', 1, 1, 9007199254740993 + n, 'null' FROM numbers`);
  resources.close();
}

/** The rows of the four stores, from one database or from the older files. */
function contents(databaseOf: (file: string) => DatabaseSync) {
  return LEGACY_DESKTOP_CLIENT_SOURCES.map(({ file, table, columns }) => {
    // Sorted by the first column on both sides, so the comparison doesn't depend on the order in
    // which rows were inserted.
    const rows = databaseOf(file).prepare(`SELECT * FROM ${table} ORDER BY ${columns[0]}`);
    // Without this, node:sqlite throws on integers beyond the safe range instead of returning
    // them.
    rows.setReadBigInts(true);
    return rows.all();
  });
}

function contentsOfOlderFiles(directory: string) {
  // Read-only, so that looking at an older file can't change what a later open finds in it.
  return contents((file) => new DatabaseSync(join(directory, file), { readOnly: true }));
}

function changeDatabase(directory: string, file: string, sql: string): void {
  // Creates the file if there is none, which the case of a database without a ledger relies on.
  const database = new DatabaseSync(join(directory, file));
  database.exec(sql);
  database.close();
}

function open(directory: string) {
  // The time of import is left out of the receipts below, since it differs between runs and would
  // spoil comparisons of whole results.
  const { database, outcome } = openDesktopClientStorage(directory);
  const found = {
    status: outcome.status,
    contents: contents(() => database),
    receipts: database.prepare("SELECT source, row_count AS rows, digest FROM desktop_client_imports").all(),
  };
  database.close();
  return found;
}

test("a new profile has empty stores and imports nothing", (t) => {
  assert.deepEqual(open(temporaryDirectory(t)), { status: "fresh", contents: [[], [], [], []], receipts: [] });
});

test("older files come in once, exactly as they were, and can't be used by their old stores again", (t) => {
  const directory = temporaryDirectory(t);
  writeOlderFiles(directory);
  const older = contentsOfOlderFiles(directory);
  const first = open(directory);
  assert.deepEqual(first.contents, older);
  assert.deepEqual(
    first.receipts.map(({ source, rows }) => `${source}: ${rows}`),
    [
      "quillmoor-ui.sqlite: 2",
      "quillmoor-connectors.sqlite: 1",
      "quillmoor-extensions.sqlite: 0",
      "quillmoor-client-resources.sqlite: 500",
    ],
  );
  // The exact text behind the digest: rows by key, columns in the order of the source's list,
  // integers as bare digits. The line separator and the ü stay as they are, while the bell and the
  // line break are escaped.
  const preferences =
    '[{"key":"a","value_json":"true","revision":1,"updated_at":10},' +
    '{"key":"b","value_json":"\\"\u2028ü\\u0007\\n\\"","revision":2,"updated_at":20}]';
  assert.equal(first.receipts[0]!.digest, sha256Hex(preferences));
  // Only the status differs. Rows and receipts stay the same, so the second start has added
  // nothing.
  assert.deepEqual(open(directory), { ...first, status: "up-to-date" });
  for (const { file, open } of LEGACY_DESKTOP_CLIENT_SOURCES) {
    // This open is the older store's own opener from the list, not the helper above.
    assert.throws(() => open(join(directory, file)), { kind: "newer-schema" });
  }
  // Retiring marks a file but leaves its rows, which remain readable for a recovery by hand.
  assert.deepEqual(contentsOfOlderFiles(directory), older);
});

// The 90 values of 1,000,000 characters would make 540,000,000 characters of JSON, more than the
// roughly 536.9 million that a V8 string can have. The import passes only if it hashes row by row.
test("more drafts than one text can hold come in as well", (t) => {
  const directory = temporaryDirectory(t);
  const drafts = openUiPreferencesDatabase(join(directory, "quillmoor-ui.sqlite")).database;
  // A control character takes six in JSON.
  drafts.exec(`
    WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 90)
    INSERT INTO ui_preferences SELECT n, replace(hex(zeroblob(1000000)), '00', char(1)), 1, 1 FROM numbers`);
  drafts.close();
  const { database } = openDesktopClientStorage(directory);
  // Summed up in SQL, so the test itself needn't load the values.
  const { length } = database.prepare("SELECT sum(length(value_json)) AS length FROM ui_preferences").get()!;
  database.close();
  assert.equal(length, 90_000_000);
});

for (const [why, change, file, kind, message] of [
  [
    "the database holds rows of its own",
    (directory) => {
      // The first start finds no older files and leaves no receipts. The row added next therefore
      // looks like the database's own, and the import stops at the connectors, after the
      // preferences have come in.
      openDesktopClientStorage(directory).database.close();
      changeDatabase(directory, "quillmoor-desktop.sqlite", "INSERT INTO connector_configuration VALUES (1, 1, '{}')");
      writeOlderFiles(directory);
    },
    "quillmoor-connectors.sqlite",
    "history-mismatch",
    "Desktop client storage already holds connector_configuration; quillmoor-connectors.sqlite was not merged",
  ],
  [
    "an older file has changed since",
    (directory) => {
      writeOlderFiles(directory);
      openDesktopClientStorage(directory).database.close();
      // Taking the mark away lets the old store open the file again, and the new revisions give it
      // a digest other than the one in the receipt.
      const restored =
        "DELETE FROM schema_migrations WHERE name LIKE 'retired%'; UPDATE ui_preferences SET revision = 9";
      changeDatabase(directory, "quillmoor-ui.sqlite", restored);
    },
    "quillmoor-ui.sqlite",
    "history-mismatch",
    "quillmoor-ui.sqlite changed after it was imported; both files are kept for manual recovery",
  ],
  [
    "the database that took the older files in is gone",
    (directory) => {
      writeOlderFiles(directory);
      openDesktopClientStorage(directory).database.close();
      // The receipts go with the database. The older files are still marked as retired, and
      // without a receipt that mark is an error and not a reason to skip the file.
      rmSync(join(directory, "quillmoor-desktop.sqlite"));
      // SQLite may have removed these at the last close, hence the force below.
      for (const journal of ["-wal", "-shm"]) {
        rmSync(join(directory, `quillmoor-desktop.sqlite${journal}`), { force: true });
      }
    },
    "quillmoor-ui.sqlite",
    "newer-schema",
    /./,
  ],
  [
    "the database has no ledger",
    (directory) => changeDatabase(directory, "quillmoor-desktop.sqlite", DESKTOP_STORES["desktop-client"]![0]!.sql),
    "quillmoor-desktop.sqlite",
    "unsupported-legacy",
    "This owner requires a database migration ledger",
  ],
] as [string, (directory: string) => void, string, string, string | RegExp][]) {
  test(`the start is refused, and the failure names the file, when ${why}`, (t) => {
    const directory = temporaryDirectory(t);
    change(directory);
    // Each property is compared, and a pattern is matched against the message. The path is put on
    // the error by the storage code, as the failure itself doesn't carry it.
    const failure = { name: "SqliteLifecycleError", kind, message, path: join(directory, file) };
    assert.throws(() => openDesktopClientStorage(directory), failure);
  });
}

test("an import that was cut off before the older file was retired is finished by the next start", (t) => {
  const directory = temporaryDirectory(t);
  writeOlderFiles(directory);
  const first = open(directory);
  // Brings back the state between the two steps: the rows and the receipt are in, but the older
  // file has no mark. Its rows are unchanged, so the digest matches and only the retiring is left
  // to do.
  changeDatabase(directory, "quillmoor-ui.sqlite", "DELETE FROM schema_migrations WHERE name LIKE 'retired%'");
  assert.deepEqual(open(directory).receipts, first.receipts);
  assert.throws(() => openUiPreferencesDatabase(join(directory, "quillmoor-ui.sqlite")), { kind: "newer-schema" });
});

describe("a process that is killed during the import", { concurrency: true }, () => {
  for (const kill of [1, 2, 3, 4]) {
    test(`leaves everything for the next start, time ${kill}`, async (t) => {
      // Two equal profiles: one is opened undisturbed and gives the expected result and the
      // duration, the other is handed to the process that gets killed.
      const [directory, untouched] = [temporaryDirectory(t), temporaryDirectory(t)];
      writeOlderFiles(untouched);
      cpSync(untouched, directory, { recursive: true });
      const opener = fork(new URL("./desktop-client-storage.fixture.ts", import.meta.url), [directory]);
      // Waits until the child has loaded its modules, so that the delay below falls into the
      // import and not into the start of the process.
      await once(opener, "message");
      const started = performance.now();
      const expected = open(untouched);
      const duration = performance.now() - started;
      opener.send("open");
      // A new process takes about twice as long as this one, which has run the code before.
      await setTimeout(Math.random() * 2 * duration);
      opener.kill("SIGKILL");
      // The next open must not meet a process that still holds locks on the files.
      await once(opener, "close");
      // The status is left out, because it depends on whether the killed process had already
      // created the database.
      const { contents, receipts } = open(directory);
      assert.deepEqual({ contents, receipts }, { contents: expected.contents, receipts: expected.receipts });
      for (const { file, open } of LEGACY_DESKTOP_CLIENT_SOURCES) {
        // Retiring must be complete too, whichever step the kill interrupted.
        assert.throws(() => open(join(directory, file)), { kind: "newer-schema" });
      }
    });
  }
});
