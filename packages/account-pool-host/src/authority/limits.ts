import { ModelGatewayError } from "../gateway-error.ts";
import type { LedgerCore } from "../ledger-core.ts";
import type { GatewayLimit, GatewayPersonalLimit } from "../records.ts";
import { count, identifier } from "../rules.ts";

/** Names the limit of every actor that has none of its own. */
const EVERYONE = "*";

const MAX_CONCURRENCY = 1000;

/**
 * Without the fallback, null means that the actor has no row of its own, so its first configure
 * must name revision 0.
 */
export function limit(core: LedgerCore, actor: string, fallback: boolean): GatewayLimit | null {
  return ownLimit(core, identifier(actor)) ?? (fallback ? ownLimit(core, EVERYONE) : null);
}

export function configure(
  core: LedgerCore,
  actor: string,
  { monthlyTokens, requestTokens, concurrency }: Omit<GatewayLimit, "revision">,
  readRevision: number,
  administrator: string,
): GatewayLimit {
  identifier(actor);
  identifier(administrator);
  count(readRevision);
  // Checked before the transaction opens, so a bad number writes nothing; monthly tokens may be 0,
  // the other two start at 1.
  const after = {
    monthlyTokens: count(monthlyTokens),
    requestTokens: count(requestTokens, 1),
    concurrency: count(concurrency, 1, MAX_CONCURRENCY),
  };
  return core.transaction(() => {
    const before = ownLimit(core, actor);
    // Two callers who both read revision 3 cannot both write: the first stores 4, and the second,
    // still naming 3, gets a conflict.
    requireRevision(before?.revision ?? 0, readRevision);
    const revision = readRevision + 1;
    core
      .sql(`
        INSERT INTO gateway_limits (actor, monthly_tokens, request_tokens, concurrency, revision) VALUES (?, ?, ?, ?, ?)
        ON CONFLICT (actor) DO UPDATE SET monthly_tokens = excluded.monthly_tokens,
          request_tokens = excluded.request_tokens, concurrency = excluded.concurrency, revision = excluded.revision`)
      .run(actor, monthlyTokens, requestTokens, concurrency, revision);
    core.audit(administrator, "configure", actor, { before, after, revision }, core.now());
    return { ...after, revision };
  });
}

export function personalLimit(core: LedgerCore, actor: string): GatewayPersonalLimit {
  const stored = core
    .sql<GatewayPersonalLimit>(
      "SELECT monthly_tokens AS monthlyTokens, revision FROM gateway_personal_limits WHERE actor = ?",
    )
    .get(identifier(actor));
  // Null means no cap, whereas a stored 0 is a cap that allows nothing.
  return stored ?? { monthlyTokens: null, revision: 0 };
}

export function setPersonalLimit(
  core: LedgerCore,
  actor: string,
  monthlyTokens: number,
  readRevision: number,
): GatewayPersonalLimit {
  identifier(actor);
  count(monthlyTokens);
  count(readRevision);
  return core.transaction(() => {
    requireRevision(personalLimit(core, actor).revision, readRevision);
    const revision = readRevision + 1;
    core
      .sql(`
        INSERT INTO gateway_personal_limits (actor, monthly_tokens, revision) VALUES (?, ?, ?)
        ON CONFLICT (actor) DO UPDATE SET monthly_tokens = excluded.monthly_tokens, revision = excluded.revision`)
      .run(actor, monthlyTokens, revision);
    return { monthlyTokens, revision };
  });
}

/** The most that an actor may spend in a month under its limit and its own cap; infinite without either. */
export function monthlyBudget(limited: GatewayLimit | null, personal: GatewayPersonalLimit): number {
  // A limit of 500 with a cap of 70 gives 70. The ?? replaces only a missing value, so a ceiling
  // of 0 stays 0 and does not become infinite.
  return Math.min(
    limited?.monthlyTokens ?? Number.POSITIVE_INFINITY,
    personal.monthlyTokens ?? Number.POSITIVE_INFINITY,
  );
}

export function requireRevision(stored: number, read: number): void {
  if (stored !== read) throw new ModelGatewayError("gateway_revision_conflict", 409);
}

function ownLimit(core: LedgerCore, actor: string): GatewayLimit | null {
  const stored = core
    .sql<GatewayLimit>(`
      SELECT monthly_tokens AS monthlyTokens, request_tokens AS requestTokens, concurrency, revision
      FROM gateway_limits WHERE actor = ?`)
    .get(actor);
  return stored ?? null;
}
