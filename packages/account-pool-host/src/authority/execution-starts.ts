/*
 * Starts executions on threads: the input is checked first, then one transaction decides and
 * writes. A request naming the thread's current execution continues that one, while another id
 * needs the thread to be free and becomes its new head. A delegated start is also measured against
 * its parent, whose chain must still hold. Provider access is checked before the head is even
 * read, so a repeat can be refused too.
 */
import { configuredProvider, isConfiguredModel } from "../configured-models.ts";
import { ModelGatewayError } from "../gateway-error.ts";
import type { LedgerCore } from "../ledger-core.ts";
import type { GatewayExecution, GatewayExecutionInput } from "../records.ts";
import { identifier } from "../rules.ts";
import { execution, findExecution, requireCurrent } from "./executions.ts";
import { canUseForExecution } from "./provider-use.ts";

const MAX_LIFETIME_MS = 24 * 60 * 60 * 1000;

/** Makes the execution the thread's; a repeat returns the stored one and reopens it when it was closed. */
export function beginExecution(core: LedgerCore, thread: string, input: GatewayExecutionInput): GatewayExecution {
  const { id, authorizer, executor, model, expiresAt, authorityId } = input;
  for (const value of [thread, id, authorizer, model]) identifier(value);
  if (executor !== null) identifier(executor);
  if (authorityId !== undefined) identifier(authorityId);
  const now = core.now();
  // The deadline must lie after now and at most 24 hours ahead, that bound included; the integer
  // test also refuses NaN and fractions.
  if (!Number.isSafeInteger(expiresAt) || expiresAt <= now || expiresAt > now + MAX_LIFETIME_MS) {
    throw new ModelGatewayError("gateway_execution_expired", 403);
  }
  const parent = input.parent || null;
  return core.transaction(() => {
    if (isConfiguredModel(model) && !canUseForExecution(core, thread, configuredProvider(model), authorizer, parent)) {
      throw new ModelGatewayError("gateway_personal_key_forbidden", 403);
    }
    const head = execution(core, thread);
    if (head?.id === id) return continueExecution(core, head, input, now);
    // Only an active, unexpired head blocks the thread; a closed or expired one gives way to the
    // new id.
    if (head?.state === "active" && head.expiresAt > now) throw new ModelGatewayError("gateway_execution_busy", 409);
    if (parent !== null) requireDelegable(core, identifier(parent), input, now);
    core
      .sql(`
        INSERT INTO gateway_executions (id, thread, authorizer, executor, model, parent, expires_at, state, created_at,
          authority)
        VALUES (?, ?, ?, ?, ?, ?, ?, 'active', ?, ?)`)
      .run(id, thread, authorizer, executor, model, parent, expiresAt, now, authorityId ?? null);
    // The head moves to the new execution, while the earlier row stays in gateway_executions.
    core
      .sql(`
        INSERT INTO gateway_execution_heads (thread, execution) VALUES (?, ?)
        ON CONFLICT (thread) DO UPDATE SET execution = excluded.execution`)
      .run(thread, id);
    core.audit(authorizer, "execution.authorize", id, { thread, executor, model, parent, expiresAt }, now);
    return execution(core, thread)!;
  });
}

/** Compares after the reopening: a call that differs is told first when the execution no longer holds at all. */
function continueExecution(
  core: LedgerCore,
  head: GatewayExecution,
  { authorizer, executor, model }: GatewayExecutionInput,
  now: number,
): GatewayExecution {
  // Must precede requireCurrent, which refuses a closed execution here. A revoked or expired one
  // is not reopened and fails there.
  if (head.state === "closed" && head.expiresAt > now) {
    core.sql("UPDATE gateway_executions SET state = 'active' WHERE id = ?").run(head.id);
  }
  requireCurrent(core, head.id, now);
  if (head.authorizer !== authorizer || head.model !== model || head.executor !== executor) {
    throw new ModelGatewayError("gateway_execution_changed", 409);
  }
  // The head was read before the update and may still say closed.
  return { ...head, state: "active" };
}

/** What is delegated keeps the payer and the model, and ends no later. */
function requireDelegable(
  core: LedgerCore,
  parentId: string,
  { authorizer, model, expiresAt }: GatewayExecutionInput,
  now: number,
): void {
  // A closed parent may still delegate; a revoked or expired one, or such an ancestor, may not.
  requireCurrent(core, parentId, now, true);
  const parent = findExecution(core, parentId)!;
  if (parent.authorizer !== authorizer || parent.model !== model || parent.expiresAt < expiresAt) {
    throw new ModelGatewayError("gateway_delegation_forbidden", 403);
  }
}
