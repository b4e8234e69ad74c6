/*
 * Checks how stores get at their data: through leases on one owner's connection, or through their
 * own older file while the directory has not been consolidated. The lease tests open several
 * repositories on one owner and watch what closing or failing in one does to the others.
 */
import assert from "node:assert/strict";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { openServerRepository } from "./repository.ts";
import { openTestServerDatabase, openTestServerFile } from "./testing/server-database.ts";

test("a closed lease refuses all further work and leaves its owner and the other leases alone", () => {
  const owner = openTestServerDatabase();
  const first = openServerRepository(owner, "actors");
  const second = openServerRepository(owner, "memberships");
  // Prepared while the lease is open, to show that closing it also stops statements handed out
  // earlier.
  const statement = first.database.prepare("SELECT count(*) AS count FROM members");
  first.close();
  assert.throws(() => statement.get(), { message: "Server repository is closed" });
  assert.throws(() => first.database.exec("DELETE FROM members"), { message: "Server repository is closed" });
  for (const { database } of [second, owner]) database.exec("DELETE FROM members");
});

test("a transaction of another store inside one is undone alone when it fails", () => {
  const owner = openTestServerDatabase();
  const [members, accounts] = [openServerRepository(owner, "memberships"), openServerRepository(owner, "human-logins")];
  members.database.transaction(() => {
    members.database.exec("INSERT INTO access_imports VALUES ('kept')");
    // The error is caught inside the outer callback, so the outer transaction still completes; if
    // it escaped, that one would fail as well. Both leases use the same connection, which is why
    // the second transaction is nested in the first.
    assert.throws(() =>
      accounts.database.transaction(() => {
        accounts.database.exec("INSERT INTO access_imports VALUES ('undone')");
        throw new Error("The inner store gives up");
      }),
    );
  });
  const rows = owner.database.prepare<{ source: string }>("SELECT source FROM access_imports").all();
  assert.deepEqual(
    rows.map(({ source }) => source),
    ["kept"],
  );
});

test("a borrower learns where the database lies only when its owner says so", (t) => {
  const file = openTestServerFile(t);
  assert.equal(openServerRepository(file, "actors").location, file.location);
  // The property must be absent, not merely undefined, so the test uses "in".
  assert.ok(!("location" in openServerRepository(openTestServerDatabase(), "actors")));
});

test("a store opens its own older file until the directory has the server database", async (t) => {
  const directory = temporaryDirectory(t);
  const path = join(directory, "memberships.sqlite");
  const members = openServerRepository(path, "memberships");
  assert.equal(members.location, path);
  assert.equal(members.database.prepare("SELECT count(*) AS count FROM actor_members").get()?.count, 0);
  members.close();
  // A database in memory has no directory to check and no location to report.
  const notes = openServerRepository(":memory:", "thread-notes");
  assert.ok(!("location" in notes));
  notes.close();
  // An empty import directory is enough: only its existence is checked, so the store's file is
  // refused even before a server database exists.
  mkdirSync(join(directory, ".server-import"));
  assert.throws(() => openServerRepository(path, "memberships"), {
    kind: "unsupported-legacy",
    message: "Server data is consolidated; use the Server storage owner",
  });
});
