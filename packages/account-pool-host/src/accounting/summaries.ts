import { limit, personalLimit } from "../authority/limits.ts";
import type { LedgerCore } from "../ledger-core.ts";
import type { GatewaySummary } from "../records.ts";
import { calendarMonth, identifier } from "../rules.ts";

type Totals = Pick<GatewaySummary, "usedTokens" | "heldTokens" | "unresolved" | "activeRequests">;

/**
 * The ledger keeps every request for good and only the index (actor, period, state) leads to them. What still holds
 * tokens is few: it is found by stepping through the months of each billed actor. One statement reads it all, so
 * that no request is missed or counted twice while it is settled.
 */
function totalsSql(billedActors: string, usedTokens: string): string {
  return `
    WITH RECURSIVE billed (actor) AS (${billedActors}),
    months (actor, period) AS (
      SELECT actor, (SELECT min(period) FROM gateway_requests WHERE actor = billed.actor)
      FROM billed WHERE actor IS NOT NULL
      UNION ALL
      SELECT actor, (SELECT min(period) FROM gateway_requests WHERE actor = months.actor AND period > months.period)
      FROM months WHERE period IS NOT NULL
    )
    SELECT coalesce((${usedTokens}), 0) AS usedTokens,
      coalesce(sum(request.reserved) FILTER (WHERE request.period = ?2), 0) AS heldTokens,
      count(*) FILTER (WHERE request.period = ?2) AS unresolved,
      count(*) AS activeRequests
    FROM months CROSS JOIN gateway_requests AS request
      ON request.actor = months.actor AND request.period = months.period
        AND request.state IN ('reserved', 'dispatched', 'unknown')
    WHERE request.actor = ?1 OR request.key_owner = ?1`;
}

const BILLED_TOTALS = totalsSql(
  "VALUES (?1)",
  "SELECT sum(actual) FROM gateway_requests WHERE actor = ?1 AND period = ?2 AND state = 'settled'",
);

/**
 * Others' requests with the actor's providers may be billed to anyone. Those settled in the month are read in the
 * order in which they are stored, from the month's first on: by the index they would lie scattered all over the file.
 */
const BILLED_AND_OWNED_TOTALS = totalsSql(
  `SELECT min(actor) FROM gateway_requests
   UNION ALL
   SELECT (SELECT min(actor) FROM gateway_requests WHERE actor > billed.actor) FROM billed WHERE actor IS NOT NULL`,
  `SELECT sum(actual) FROM gateway_requests
   WHERE period = ?2 AND state = 'settled' AND (actor = ?1 OR key_owner = ?1) AND rowid >= (
     SELECT min((
       SELECT rowid FROM gateway_requests
       WHERE actor = billed.actor AND period = ?2 AND state = 'settled' ORDER BY rowid LIMIT 1
     )) FROM billed
   )`,
);

export function summary(core: LedgerCore, actor: string, period: string): GatewaySummary {
  identifier(actor);
  calendarMonth(period);
  const totals = ownsProviders(core, actor) ? BILLED_AND_OWNED_TOTALS : BILLED_TOTALS;
  return {
    actor,
    period,
    ...core.sql<Totals>(totals).get(actor, period)!,
    limit: limit(core, actor, true),
    personalLimit: personalLimit(core, actor),
  };
}

/** Requests name a key owner only when it has a contribution, and contributions are never removed nor given away. */
function ownsProviders(core: LedgerCore, actor: string): boolean {
  return core.sql("SELECT 1 FROM gateway_contributions WHERE actor = ? LIMIT 1").get(actor) !== undefined;
}
