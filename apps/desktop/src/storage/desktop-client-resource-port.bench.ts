/*
 * Times saves of a draft through the port against the same kind of SQL run by hand, once with many
 * small texts and once with a large one. Both sides write to one database in a temporary
 * directory, each to a row of its own and with a revision counter of its own. The ratio between
 * them has a limit for each size, and the directory goes away even when a comparison fails.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { SqliteClientResources } from "@quillmoor/document-storage/client-resources";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { createDesktopClientResourcePort } from "./desktop-client-resource-port.ts";
import { openDesktopClientDatabase } from "./desktop-client-storage.ts";

const directory = mkdtempSync(join(tmpdir(), "quillmoor-draft-"));
const client = openDesktopClientDatabase(directory);
try {
  const { database } = client;
  const find = database.prepare("SELECT revision, version FROM client_resources WHERE identity = ?");
  const put = database.prepare(`
    INSERT INTO client_resources (identity, namespace, authority, revision, version, saved_at, value_json)
    VALUES (?, 'server', 'local', ?, 1, 1, ?)
    ON CONFLICT (identity) DO UPDATE SET revision = excluded.revision, version = excluded.version,
      saved_at = excluded.saved_at, value_json = excluded.value_json`);
  // LIMIT -1 means no limit in SQLite, so the inner query yields what comes after the 64 newest
  // remote rows. The row written here is local, so the statement costs time but deletes nothing.
  const evict = database.prepare(`
    DELETE FROM client_resources WHERE identity IN (
      SELECT identity FROM client_resources WHERE authority = 'remote' ORDER BY saved_at DESC, identity LIMIT -1 OFFSET 64)`);
  const saveRaw = (revision: number, value: string) => {
    database.exec("BEGIN IMMEDIATE");
    find.get("raw");
    put.run("raw", revision + 1, JSON.stringify(value));
    evict.run();
    database.exec("COMMIT");
  };

  const store = new SqliteClientResources(client);
  const resources = createDesktopClientResourcePort(() => store);
  const key = { namespace: "server", name: "composer-draft", id: "1", authority: "local" };
  // Both go up: SQLite writes nothing for a row that stays the same.
  let [revision, rawRevision] = [0, 0];
  for (const [size, bytes, saves, limit] of [
    ["2 KB", 2 << 10, 100, 1.2],
    // Mostly 1.05, but the allocator gives either side good and bad runs with such texts.
    ["8 MB", 8 << 20, 1, 1.6],
  ] as const) {
    // The text unit has 7 characters and repeat drops the fraction: 2048 / 7 gives 292 repeats, so
    // 2044 characters.
    const value = "a word ".repeat(bytes / 7);
    const repeated = (save: () => void) => () => {
      for (let count = 0; count < saves; count += 1) save();
    };
    await reportComparedTimes(
      `saving a draft of ${size}`,
      repeated(() => resources.compareAndSet(key, revision++, { version: 1, savedAt: 1, value })),
      repeated(() => saveRaw(rawRevision++, value)),
      "the same statements with a bare JSON.stringify",
      limit,
    );
  }
} finally {
  client.database.close();
  rmSync(directory, { recursive: true });
}
