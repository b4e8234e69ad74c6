import { existsSync } from "node:fs";
import type { DatabaseSync } from "node:sqlite";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { serverMigrationComposition } from "../composition-registry.ts";
import { historyMismatch } from "../histories/history-mismatch.ts";
import { legacyFile } from "../server-directory.ts";
import type { ServerStoreId } from "../types.ts";
import { LEGACY_STORES } from "./migrations.ts";
import { ABSENT, hasSidecars, sourceDigest } from "./source-digest.ts";

/** These joined the server database later than the others, so an early directory may still have them to import. */
const additiveStores: ReadonlySet<ServerStoreId> = new Set(["thread-access", "thread-notes"]);

/** The lengths of the histories with which such early directories were installed. */
const BASELINE_LENGTHS = [1, 2, 8, 13];

/**
 * The stores that the server database has taken over. Raises when a file of one of them was written since: what it
 * gained would be missing from the server database.
 */
export function verifySources(
  database: DatabaseSync,
  directory: string,
  installedHash: string,
): ReadonlySet<ServerStoreId> {
  const rows = database.prepare("SELECT source, source_digest FROM quillmoor_server_imports").all();
  const receipts = new Map(rows.map((row) => [row.source as ServerStoreId, String(row.source_digest)]));
  const missing = LEGACY_STORES.filter((store) => !receipts.has(store));
  const known = LEGACY_STORES.length - missing.length === receipts.size;
  if (!known || (missing.length > 0 && !maybePending(database, missing, installedHash))) {
    throw historyMismatch("Incomplete Server import receipts");
  }
  for (const store of LEGACY_STORES) {
    const signature = receipts.get(store);
    if (signature !== undefined) verifySource(store, legacyFile(directory, store), signature);
  }
  return new Set(receipts.keys());
}

function maybePending(database: DatabaseSync, missing: readonly ServerStoreId[], installedHash: string): boolean {
  return (
    missing.length === additiveStores.size &&
    missing.every((store) => additiveStores.has(store)) &&
    baselineContractHashes().has(installedHash) &&
    ["thread_access", "thread_access_audit", "thread_notes"].every(
      (table) => database.prepare(`SELECT 1 FROM ${table} LIMIT 1`).get() === undefined,
    )
  );
}

function baselineContractHashes(): ReadonlySet<string> {
  const { canonical, alternates } = serverMigrationComposition();
  const chains = [canonical, ...alternates.map(({ migrations }) => migrations)];
  return new Set(
    chains.flatMap((chain) =>
      BASELINE_LENGTHS.filter((length) => length <= chain.length).map((length) =>
        sha256Hex(JSON.stringify(chain.slice(0, length))),
      ),
    ),
  );
}

function verifySource(store: ServerStoreId, path: string, signature: string): void {
  if (signature !== ABSENT && !existsSync(path)) {
    if (hasSidecars(path)) throw historyMismatch(`Retired Server source has orphaned sidecars (${store})`);
    return;
  }
  if (sourceDigest(path) !== signature) {
    throw historyMismatch(`Retired Server source changed (${store}); stop old writers and resolve the data conflict`);
  }
}
