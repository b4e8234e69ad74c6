import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

/**
 * The SQL of an actor's revocation revision: the newest audit entry that switched off a membership under one of
 * the keys, which the subquery `keys` selects; 0 if none ever did. Actions that are no JSON switch nothing off.
 */
export function revocationRevisionSql(keys: string): string {
  return `
    SELECT COALESCE(MAX(id), 0) AS revision FROM access_audit
    WHERE binding IN (${keys}) AND CASE WHEN json_valid(action) THEN json_extract(action, '$.enabled') END = 0`;
}

/**
 * Rises whenever the actor's own membership, or one under the given binding keys, is disabled, and never falls.
 * Whatever was sealed with an older revision is stale, even if the membership was enabled again at once.
 */
export function membershipRevocationRevision(
  database: SqlDatabase,
  actorId: string,
  bindingKeys: readonly string[],
): number {
  // One scan for all keys, since the audit has no index on them.
  const sql = revocationRevisionSql("SELECT value FROM json_each(?)");
  const keys = JSON.stringify([actorId, ...bindingKeys]);
  return preparedOnce<{ revision: number }>(database, sql).get(keys)!.revision;
}
