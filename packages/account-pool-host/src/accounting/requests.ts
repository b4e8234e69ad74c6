/*
 * Accounts for the tokens of model requests. A request is reserved against the budget of whoever
 * pays and, if it uses someone else's contributed provider, against that owner's too; it is then
 * marked as dispatched and at last finished with a count or reconciled by an administrator. Its
 * row carries the state from reserved through dispatched to settled, released or unknown, and the
 * budget tests read their totals through summary. Each step reads and writes in one ledger
 * transaction, so its tests still hold when it writes.
 */
import { randomUUID } from "@quillmoor/encoding/digests";
import { changed } from "@quillmoor/sql/contract";
import { claimTurn, execution, findExecution, requireCurrent } from "../authority/executions.ts";
import { monthlyBudget } from "../authority/limits.ts";
import { canUseForExecution, contribution, isOpenTo } from "../authority/provider-use.ts";
import { lockToKeyOwner, sponsor } from "../authority/sponsors.ts";
import { configuredProvider, isConfiguredModel, parseConfiguredModel } from "../configured-models.ts";
import { ModelGatewayError } from "../gateway-error.ts";
import type { LedgerCore } from "../ledger-core.ts";
import type {
  GatewayExecution,
  GatewayRequestRow,
  GatewayRequestState,
  GatewayReservation,
  GatewayUsage,
} from "../records.ts";
import { count, identifier, periodOf } from "../rules.ts";
import { summary } from "./summaries.ts";

/**
 * Holds tokens for a request. All is read, tested and written under one write lock, so that no two callers pass the
 * same budget. What a caller leaves behind stays held until it is finished or reconciled.
 */
export function reserve(
  core: LedgerCore,
  thread: string,
  model: string,
  turn: string | null | undefined,
): GatewayReservation {
  identifier(thread);
  identifier(model);
  return core.transaction(() => {
    const now = core.now();
    const head = execution(core, thread);
    if (head) requireGoverned(core, head, model, turn, now);
    // An execution's authorizer pays, whoever the thread is bound to; the sponsor is asked for
    // only where there is no execution.
    const actor = head?.authorizer ?? sponsor(core, thread);
    if (actor === null) throw new ModelGatewayError("gateway_human_sponsor_required", 403);
    const period = periodOf(now);
    const reservedTokens = requireOwnBudget(core, actor, period);
    // Null for a plain model name and for a configured provider that nobody has contributed. It is
    // stored with the request, so the charge to the owner does not depend on later changes to the
    // contribution.
    const keyOwner = isConfiguredModel(model) ? (contribution(core, configuredProvider(model))?.actor ?? null) : null;
    // An owner who pays for the request has just passed the same test as its actor.
    if (keyOwner !== null && keyOwner !== actor) requireOwnersBudget(core, keyOwner, period, reservedTokens);
    const id = randomUUID();
    core
      .sql(`
        INSERT INTO gateway_requests (id, actor, thread, model, period, reserved, state, created_at, updated_at,
          execution, key_owner, turn)
        VALUES (?, ?, ?, ?, ?, ?, 'reserved', ?, ?, ?, ?, ?)`)
      .run(id, actor, thread, model, period, reservedTokens, now, now, head?.id ?? null, keyOwner, turn ?? null);
    return { id, actor, reservedTokens };
  });
}

/** A thread under an execution serves the execution's model and one turn, and nothing once that has ended. */
function requireGoverned(
  core: LedgerCore,
  head: GatewayExecution,
  model: string,
  turn: string | null | undefined,
  now: number,
): void {
  requireCurrent(core, head.id, now);
  if (head.model !== model) throw new ModelGatewayError("gateway_execution_model_forbidden", 403);
  // Undefined skips the test of the turn altogether, whereas null and an empty string are refused
  // as a turn that is missing.
  if (turn === undefined) return;
  if (turn === null || turn === "") throw new ModelGatewayError("gateway_execution_turn_required", 403);
  claimTurn(core, head, identifier(turn));
}

/** Returns what each of the actor's requests holds. */
function requireOwnBudget(core: LedgerCore, actor: string, period: string): number {
  const { limit, personalLimit, activeRequests, usedTokens, heldTokens } = summary(core, actor, period);
  if (!limit) throw new ModelGatewayError("gateway_limit_not_configured", 403);
  // The new request is not among the active ones yet: with a concurrency of 2, two active requests
  // already fill it.
  if (activeRequests >= limit.concurrency) throw new ModelGatewayError("gateway_concurrency_exhausted", 429);
  // Reaching the budget is allowed, passing it is not. With 51 used, 100 held and 100 asked for, a
  // budget of 251 suffices and 250 does not.
  if (usedTokens + heldTokens + limit.requestTokens > monthlyBudget(limit, personalLimit)) {
    throw new ModelGatewayError("gateway_budget_exhausted", 429);
  }
  return limit.requestTokens;
}

/**
 * Tests the size of the payer's reservation, not the owner's own request size. The owner's
 * concurrency plays no part, and a missing limit is left to monthlyBudget instead of being refused
 * here.
 */
function requireOwnersBudget(core: LedgerCore, owner: string, period: string, reservedTokens: number): void {
  const { limit, personalLimit, usedTokens, heldTokens } = summary(core, owner, period);
  if (usedTokens + heldTokens + reservedTokens > monthlyBudget(limit, personalLimit)) {
    throw new ModelGatewayError("gateway_budget_exhausted", 429);
  }
}

type DispatchedRequest = Pick<GatewayRequestRow, "actor" | "thread" | "execution">;

/** Records that the request went out, and with whose credential; a repeat replaces the credential. */
export function dispatched(core: LedgerCore, id: string, credential: string | null): void {
  if (credential !== null) identifier(credential);
  core.transaction(() => {
    const now = core.now();
    const request = core
      .sql<DispatchedRequest>("SELECT actor, thread, execution FROM gateway_requests WHERE id = ?")
      .get(identifier(id));
    if (!request) throw new ModelGatewayError("gateway_request_not_found", 404);
    // Tests the execution the request was reserved under, by its stored id, since it may have
    // ended in the meantime.
    if (request.execution !== null) requireCurrent(core, request.execution, now);
    if (credential !== null) requireProviderOpen(core, request, credentialProvider(credential));
    // The state is part of the condition, so a request that is unknown, settled or released
    // changes no row and is refused below. That error also undoes a lock on the thread taken just
    // before.
    const dispatch = core
      .sql(`
        UPDATE gateway_requests SET state = 'dispatched', credential = ?, updated_at = ?
        WHERE id = ? AND state IN ('reserved', 'dispatched')`)
      .run(credential, now, id);
    if (!changed(dispatch)) throw new ModelGatewayError("gateway_request_not_dispatchable", 409);
  });
}

/**
 * A credential names a provider directly or as a configured model: "key" and "configured/key/m"
 * both give "key".
 */
function credentialProvider(credential: string): string {
  if (!isConfiguredModel(credential)) return credential;
  const configured = parseConfiguredModel(credential);
  if (!configured) throw new ModelGatewayError("invalid_gateway_identity", 400);
  return configured.provider;
}

function requireProviderOpen(core: LedgerCore, request: DispatchedRequest, provider: string): void {
  const contributed = contribution(core, provider);
  // A provider that nobody contributed has no owner whose consent would matter.
  if (!contributed) return;
  const { actor, thread } = request;
  // Without an execution the payer alone decides; under one, the thread and the execution's parent
  // are taken into account. The execution is expected to exist, because dispatched has already put
  // its id through requireCurrent.
  const open =
    request.execution === null
      ? isOpenTo(contributed, actor)
      : canUseForExecution(core, thread, provider, actor, findExecution(core, request.execution)!.parent);
  if (!open) throw new ModelGatewayError("gateway_personal_key_forbidden", 403);
  // From here on the thread belongs to the key's owner, so that nobody else can be bound to it and
  // go on using the key.
  if (contributed.scope === "personal" && request.execution === null) lockToKeyOwner(core, thread, contributed.actor);
}

type SettledRequest = Pick<GatewayRequestRow, "state" | "actual">;

/**
 * Settles the request with what it used. Without a count, one that never went out is released; one that did stays
 * held as unknown until its count is found.
 */
export function finish(core: LedgerCore, id: string, actual: number | null, usage: GatewayUsage | undefined): void {
  if (actual !== null) count(actual);
  if (usage) requireConsistentUsage(actual, usage);
  core.transaction(() => {
    const request = findSettlement(core, id);
    if (!request) throw new ModelGatewayError("gateway_request_not_found", 404);
    if (isSettled(request)) {
      // A repeated call is accepted without a write: after settling at 30, both 30 and a missing
      // count return quietly, and 31 conflicts. A released request has no count and is compared as
      // 0.
      if (actual === null || actual === (request.actual ?? 0)) return;
      throw new ModelGatewayError("gateway_settlement_conflict", 409);
    }
    // The execution is not tested here, so a request can be settled after its execution has ended.
    core
      .sql(`
        UPDATE gateway_requests SET state = ?, actual = ?, updated_at = ?, input_tokens = ?, output_tokens = ?,
          cache_read_tokens = ?, cache_write_tokens = ?
        WHERE id = ?`)
      .run(
        finishedState(request.state, actual),
        actual,
        core.now(),
        usage?.inputTokens ?? null,
        usage?.outputTokens ?? null,
        usage?.cacheReadTokens ?? null,
        usage?.cacheWriteTokens ?? null,
        id,
      );
  });
}

/**
 * A count settles from any open state. Without one, a reserved request is released, and a
 * dispatched or already unknown one is unknown and goes on holding its tokens.
 */
function finishedState(state: GatewayRequestState, actual: number | null): GatewayRequestState {
  if (actual !== null) return "settled";
  return state === "reserved" ? "released" : "unknown";
}

function requireConsistentUsage(actual: number | null, usage: GatewayUsage): void {
  const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens } = usage;
  // A usage without a total is refused too, as null equals no sum. For 20 tokens in and 5 out, the
  // total has to be 25.
  if (actual !== count(inputTokens) + count(outputTokens)) throw new ModelGatewayError("invalid_gateway_usage", 400);
  for (const cached of [cacheReadTokens, cacheWriteTokens]) {
    // Cached tokens are part of the input, so neither figure may exceed it. Each is compared by
    // itself, and null passes as not reported.
    if (cached !== null && count(cached) > inputTokens) throw new ModelGatewayError("invalid_gateway_usage", 400);
  }
}

/** An administrator's count for a request that nobody finished. */
export function reconcile(core: LedgerCore, id: string, actual: number, administrator: string, reason: string): void {
  count(actual);
  identifier(administrator);
  identifier(reason);
  core.transaction(() => {
    const request = findSettlement(core, id);
    // Takes any request that is still open, also one that was never sent. One that does not exist
    // gives the same conflict as one already settled.
    if (!request || isSettled(request)) throw new ModelGatewayError("gateway_reconciliation_conflict", 409);
    const now = core.now();
    core
      .sql("UPDATE gateway_requests SET state = 'settled', actual = ?, updated_at = ? WHERE id = ?")
      .run(actual, now, id);
    // The state was read before the update, so the audit keeps what the administrator's count
    // replaced.
    core.audit(administrator, "reconcile", id, { actual, reason, before: request.state }, now);
  });
}

/**
 * Called within the caller's transaction, so that the state it returns is still true when the
 * caller writes.
 */
function findSettlement(core: LedgerCore, id: string): SettledRequest | undefined {
  return core.sql<SettledRequest>("SELECT state, actual FROM gateway_requests WHERE id = ?").get(identifier(id));
}

/**
 * In these two states a request holds no tokens and takes no further count.
 */
function isSettled({ state }: SettledRequest): boolean {
  return state === "settled" || state === "released";
}

/** The newest 100. Ordered by month first, in which the index helps: otherwise all of the actor's would be sorted. */
export function requests(core: LedgerCore, actor: string): GatewayRequestRow[] {
  // Selects by who pays: requests that others made through the actor's provider carry it as
  // key_owner and are not listed. The id settles the order among equal times.
  return core
    .sql<GatewayRequestRow>(`
      SELECT id, thread, turn, execution, actor, key_owner, model, credential, period, reserved, actual, input_tokens,
        output_tokens, cache_read_tokens, cache_write_tokens, state, created_at, updated_at
      FROM gateway_requests WHERE actor = ? ORDER BY period DESC, created_at DESC, id DESC LIMIT 100`)
    .all(identifier(actor));
}
