import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { applyMigrations, prepareMigrations } from "@quillmoor/sqlite-node/migrations";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { SERVER_DATABASE } from "../server-directory.ts";
import { SERVER_MIGRATIONS } from "../server-migrations.ts";
import type { ServerDatabaseHandle } from "../types.ts";

/** Stands still until a test moves it: `clock.time += 60_000`. Stores are given `clock.now`. */
export class TestClock {
  time = Date.UTC(2030, 0, 1);
  readonly now = (): number => this.time;
}

/** A whole server database, as stores take it. */
interface TestServerDatabase extends ServerDatabaseHandle {
  readonly clock: TestClock;
}

interface TestServerFile extends TestServerDatabase {
  readonly location: string;
  /** One more connection to the same file, with the same clock. */
  connect(): TestServerFile;
}

/** A server database in memory, ready in milliseconds and gone with its last user: open one per test. */
export function openTestServerDatabase(): TestServerDatabase {
  const connection = openConnection(":memory:");
  connection.deserialize(migratedDatabase());
  return { ...handle(connection), clock: new TestClock() };
}

/** A server database in a file, for tests with several connections. It goes when the test `context` ends. */
export function openTestServerFile(context: { after(cleanUp: () => void): void }): TestServerFile {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-server-"));
  const location = join(directory, SERVER_DATABASE);
  const clock = new TestClock();
  const connections: DatabaseSync[] = [];
  context.after(() => {
    for (const connection of connections) connection.close();
    rmSync(directory, { recursive: true });
  });
  const connect = (): TestServerFile => {
    const connection = openConnection(location);
    connections.push(connection);
    return { ...handle(connection), location, clock, connect };
  };
  writeFileSync(location, migratedDatabase());
  return connect();
}

let migrated: Uint8Array | undefined;

/** The bytes of a new server database. Migrating once per process and copying is much faster than migrating. */
function migratedDatabase(): Uint8Array {
  if (migrated) return migrated;
  const connection = openConnection(":memory:");
  applyMigrations(connection, prepareMigrations(SERVER_MIGRATIONS));
  migrated = connection.serialize();
  connection.close();
  return migrated;
}

function handle(connection: DatabaseSync): ServerDatabaseHandle {
  return {
    database: nodeSqlDatabase(connection),
    outcome: { status: "fresh", appliedVersion: SERVER_MIGRATIONS.length, movedAsidePaths: [] },
  };
}
