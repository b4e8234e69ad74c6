/*
 * Keeps the record of which actor has contributed which provider, and moves it between preparing,
 * shared and withdrawn. Each change runs in one ledger transaction that reads the row, tests owner
 * and state, writes, and adds an audit entry, so a refusal at any step leaves neither a change nor
 * an audit. The revision counts changes of scope and reconnections, and a caller that changes the
 * scope must present the revision it has read.
 */
import { requireRevision } from "../authority/limits.ts";
import { contribution } from "../authority/provider-use.ts";
import { ModelGatewayError } from "../gateway-error.ts";
import type { LedgerCore } from "../ledger-core.ts";
import type {
  GatewayContribution,
  GatewayContributionRow,
  GatewayContributionState,
  GatewayScope,
} from "../records.ts";
import { count, identifier, scopeOf } from "../rules.ts";

/** The template of a person's own subscription: it may not be shared with a team, but opened again. */
const SUBSCRIPTION = "codex-subscription";

/** The actor's own, the newest 100. */
export function contributions(core: LedgerCore, actor: string): GatewayContributionRow[] {
  // The rowid settles the order of contributions made in the same millisecond.
  return core
    .sql<GatewayContributionRow>(`
      SELECT provider, state, scope, revision, created_at FROM gateway_contributions
      WHERE actor = ? ORDER BY created_at DESC, rowid DESC LIMIT 100`)
    .all(identifier(actor));
}

export function prepareContribution(
  core: LedgerCore,
  provider: string,
  actor: string,
  templateProvider: string,
  scope: GatewayScope,
): void {
  scopeOf(scope);
  for (const value of [provider, actor, templateProvider]) identifier(value);
  core.transaction(() => {
    const now = core.now();
    // There is no look-up beforehand: a provider that is already contributed fails on the table's
    // unique constraint, before the audit is reached.
    core
      .sql(`
        INSERT INTO gateway_contributions (provider, actor, template_provider, state, created_at, scope, revision)
        VALUES (?, ?, ?, 'preparing', ?, ?, 0)`)
      .run(provider, actor, templateProvider, now, scope);
    core.audit(actor, "contribute", provider, { scope, shareWithTeam: scope === "team", templateProvider }, now);
  });
}

export function contributionState(
  core: LedgerCore,
  provider: string,
  actor: string,
  state: GatewayContributionState,
): void {
  core.transaction(() => {
    const current = requireOwn(core, provider, actor);
    // The move to shared is the one that depends on the present state. A withdrawn contribution
    // therefore goes back through preparing first: withdrawn, preparing, shared.
    if (state === "shared" && current.state !== "preparing") throw forbidden();
    core.sql("UPDATE gateway_contributions SET state = ? WHERE provider = ?").run(state, provider);
    core.audit(actor, state, provider, {}, core.now());
  });
}

/** The new revision voids the conversation bindings made before, also when the scope stays the same. */
export function setScope(
  core: LedgerCore,
  provider: string,
  actor: string,
  scope: GatewayScope,
  readRevision: number,
): GatewayContribution {
  scopeOf(scope);
  count(readRevision);
  return core.transaction(() => {
    const current = requireOwn(core, provider, actor);
    if (current.state !== "shared") throw forbidden();
    if (current.templateProvider === SUBSCRIPTION && scope !== "personal") {
      throw new ModelGatewayError("gateway_subscription_personal_only", 403);
    }
    // Of two callers who both read revision 0, the first writes 1 and the second is refused here,
    // since its 0 no longer matches.
    requireRevision(current.revision, readRevision);
    const revision = readRevision + 1;
    core
      .sql("UPDATE gateway_contributions SET scope = ?, revision = ? WHERE provider = ?")
      .run(scope, revision, provider);
    core.audit(actor, "scope", provider, { scope, revision }, core.now());
    // Built from the row read above; no other writer can have changed it within this transaction.
    return { ...current, scope, revision };
  });
}

/** Opens a withdrawn subscription again, for its owner alone. */
export function reconnectContribution(core: LedgerCore, provider: string, actor: string): void {
  core.transaction(() => {
    const current = requireOwn(core, provider, actor);
    if (current.state !== "withdrawn" || current.templateProvider !== SUBSCRIPTION) throw forbidden();
    // The scope is put back to personal and the revision raised in SQL, as the caller presents no
    // revision here. A setScope based on what was read before the reconnection then conflicts.
    core
      .sql(`
        UPDATE gateway_contributions SET state = 'preparing', scope = 'personal', revision = revision + 1
        WHERE provider = ?`)
      .run(provider);
    core.audit(actor, "subscription-reconnect", provider, {}, core.now());
  });
}

/**
 * Call it inside the transaction that writes, or the owner and state could change between test and
 * write. A provider without a contribution gives the same error as someone else's, because the
 * missing actor does not equal the caller.
 */
function requireOwn(core: LedgerCore, provider: string, actor: string): GatewayContribution {
  identifier(actor);
  const current = contribution(core, provider);
  if (current?.actor !== actor) throw forbidden();
  return current;
}

function forbidden(): ModelGatewayError {
  return new ModelGatewayError("gateway_contribution_forbidden", 403);
}
