/*
 * Opens gateway files in different conditions and checks what the opener makes of them: a relative
 * path, a store in memory, a foreign database and a file left at the first schema version. The
 * last test writes its file with plain SQLite, then reads the migrated rows back through the
 * store.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import test, { type TestContext } from "node:test";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { MIGRATION_LEDGER_SQL } from "@quillmoor/sql/migrations";
import { MODEL_GATEWAY_MIGRATIONS } from "./migrations.ts";
import { openModelGatewayDatabase, openModelGatewayStore } from "./open.ts";

test("a gateway file needs an absolute path, unless it is in memory", () => {
  assert.throws(() => openModelGatewayDatabase("gateway.sqlite"), {
    kind: "gateway_path_must_be_absolute",
    status: 503,
  });
  const storage = openModelGatewayDatabase(":memory:");
  // The version of the last migration: appending one to the list changes this number.
  assert.equal(storage.outcome.appliedVersion, 4);
  const gateway = openModelGatewayStore(storage);
  assert.equal(gateway.db, storage.database);
  gateway.close();
});

test("a file with tables but without a history is refused", (t) => {
  const path = gatewayPath(t);
  const foreign = new DatabaseSync(path);
  foreign.exec("CREATE TABLE notes (id TEXT) STRICT");
  foreign.close();
  assert.throws(() => openModelGatewayDatabase(path), { kind: "unsupported-legacy" });
});

test("an older file learns who owned the keys of its requests, and its contributions stay the team's", (t) => {
  const path = gatewayPath(t);
  const older = new DatabaseSync(path);
  older.exec(MIGRATION_LEDGER_SQL);
  // Applies version 1 alone and records its digest in the history, so that opening the file has
  // versions 2 to 4 left to run.
  for (const { version, name, sql } of MODEL_GATEWAY_MIGRATIONS.slice(0, 1)) {
    older.exec(sql);
    older.prepare("INSERT INTO schema_migrations VALUES (?, ?, ?, 1)").run(version, name, sha256Hex(sql));
  }
  older.exec(`INSERT INTO gateway_contributions VALUES ('p_1', 'olga', 'template', 'shared', 1)`);
  // Id, model, credential and expected owner. The migration falls back to the model only when the
  // credential is null, so "other" hides a model that would match. It compares the first 15
  // characters with "configured/p_1/", from which "px1" and "P_1" differ.
  const expected = [
    ["by credential", "m", "p_1", "olga"],
    ["by the credential's model", "m", "configured/p_1/m", "olga"],
    ["by model", "configured/p_1/m", null, "olga"],
    ["by neither", "configured/p_1/m", "other", null],
    ["a wildcard is none", "configured/px1/m", null, null],
    ["capitals count", "configured/P_1/m", null, null],
  ] as const;
  const insert = older.prepare(
    "INSERT INTO gateway_requests VALUES (?, 'ann', 't', ?, ?, '2026-01', 5, NULL, 'reserved', 1, 1)",
  );
  for (const [id, model, credential] of expected) insert.run(id, model, credential);
  older.close();

  const gateway = openModelGatewayStore(path);
  t.after(() => gateway.close());
  assert.equal(gateway.outcome.status, "migrated");
  const owners = new Map(gateway.requests("ann").map((request) => [request.id, request.key_owner]));
  for (const [id, , , owner] of expected) assert.equal(owners.get(id), owner, id);
  // Scope and revision come from the column defaults of versions 2 and 3; the inserted row had
  // neither.
  assert.deepEqual(
    { ...gateway.contribution("p_1") },
    {
      provider: "p_1",
      actor: "olga",
      templateProvider: "template",
      state: "shared",
      scope: "team",
      revision: 0,
    },
  );
});

function gatewayPath(t: TestContext): string {
  return join(temporaryDirectory(t), "gateway.sqlite");
}
