// The owner of a store in a process of its own, so that tests can kill it or race several of them.
import { join } from "node:path";
import { openManagedDatabase } from "./open.ts";

/** Every later migration changes each number once, so their sum tells whether one was left out or done twice. */
export const chain = [
  `CREATE TABLE numbers (id INTEGER PRIMARY KEY, n INTEGER NOT NULL) STRICT;
   WITH RECURSIVE ids(id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM ids WHERE id < 500)
   INSERT INTO numbers SELECT id, 0 FROM ids;`,
  "UPDATE numbers SET n = n * 3 + 1; CREATE INDEX numbers_by_n ON numbers(n);",
  "UPDATE numbers SET n = n * 3 + 2; CREATE TABLE notes (text TEXT NOT NULL) STRICT;",
  "UPDATE numbers SET n = n * 3 + 1; ALTER TABLE notes ADD COLUMN author TEXT;",
].map((sql, index) => ({ version: index + 1, name: `step-${index + 1}`, sql }));

export const MIGRATED_SUM = 500 * 16;

function storePath(name: string): string {
  return join(directory!, name, "store.sqlite");
}

/** Creates store after store and upgrades each, until somebody kills this process. */
function createStores(): never {
  for (let number = 0; ; number += 1) {
    const path = storePath(String(number));
    openManagedDatabase({ path, migrations: chain.slice(0, 2) }).database.close();
    openManagedDatabase({ path, migrations: chain }).database.close();
    if (number === 0) process.send!("working");
  }
}

/** Opens each store that it is told to, and tells how that went. */
function openOnDemand(): void {
  process.on("message", (name: string) => {
    try {
      const { database, outcome } = openManagedDatabase({ path: storePath(name), migrations: chain });
      database.close();
      process.send!(outcome.status);
    } catch (error) {
      process.send!(String(error));
    }
  });
  process.send!("ready");
}

const [task, directory] = process.argv.slice(2);
if (task === "create-stores") createStores();
if (task === "open-on-demand") openOnDemand();
