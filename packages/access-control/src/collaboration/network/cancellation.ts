/*
 * Decides who may cancel an execution request and carries the cancellation out. Both exports find
 * the request through the same lookup, which also checks the caller's rights. `cancel` then asks
 * the engine host what it holds, has it withdrawn there, and only afterwards marks the stored row
 * as cancelled. The rights and the admission are checked again after the first wait for the host,
 * since they may have changed meanwhile.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ExecutionBinding, ExecutionReceipt } from "../../ledger/execution-port.ts";
import { terminal, updateExecutionRequest } from "../../ledger/execution-state.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import type { ExecutionRequestRow } from "../../ledger/ledger-rows.ts";
import { conversationAllowed, requireAction } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { executionBinding } from "../core/execution-requests.ts";
import { getRequest, missing, request } from "../core/request-lookups.ts";

export function canCancel(core: CollaborationCore, context: ActorContext, requestId: string): boolean {
  try {
    // Looks at the stored state only and doesn't ask the host, so true is no promise: `cancel`
    // still refuses a request that the host is already dispatching.
    return !terminal.has(cancellationRequest(core, context, requestId).state);
  } catch {
    // Whoever can't be told whether they may cancel is not offered it.
    return false;
  }
}

/** Withdraws a request that the engine host has not taken yet. It never runs beside a delivery pass. */
export function cancel(
  core: CollaborationCore,
  context: ActorContext,
  requestId: string,
  assertAdmission: () => void,
): Promise<void> {
  return core.serial(async () => {
    const binding = executionBinding(core, cancellationRequest(core, context, requestId));
    assertAdmission();
    const { state } = request(core, requestId)!;
    if (terminal.has(state)) throw new CollaborationError(409, "execution_already_settled");

    const receipt = await core.execution.receipt(binding, requestId);
    // The caller may have been signed out or lost the right during the wait, so both checks run
    // again before anything is changed.
    assertAdmission();
    cancellationRequest(core, context, requestId);
    // With no receipt, only `accepted` shows that nothing was handed over. In `transferring` the
    // host may have got the request all the same, and calling it cancelled could be untrue.
    if (receipt) await withdraw(core, binding, requestId, receipt);
    else if (state !== "accepted") throw new CollaborationError(409, "execution_outcome_unknown");

    // Reached only when the host no longer holds the request or never did. State and audit entry
    // are written in one transaction, so neither exists without the other.
    core.database.transaction(() => {
      const now = core.now();
      const change = { id: requestId, state: "cancelled", reason: null, queueId: null, turnId: null, now } as const;
      updateExecutionRequest(core.database, change);
      core.audit("execution.cancel", context.actorId, requestId, {});
    });
  });
}

async function withdraw(
  core: CollaborationCore,
  binding: ExecutionBinding,
  requestId: string,
  receipt: ExecutionReceipt,
): Promise<void> {
  // A receipt past `queued` is refused without asking the host. A host that answers false to the
  // cancel leads to the same conflict.
  const withdrawn = receipt.state === "queued" && (await core.execution.cancel(binding, requestId, receipt.id));
  if (!withdrawn) throw new CollaborationError(409, "execution_already_claimed");
}

/**
 * The request, once the caller may cancel it: with a right on its conversation, as its requester, or as its target
 * with a right on itself.
 */
function cancellationRequest(core: CollaborationCore, context: ActorContext, requestId: string): ExecutionRequestRow {
  // A closed core and an outdated context look the same to the caller as an unknown request.
  const row = !core.closed && core.actors.isCurrent(context) ? request(core, requestId) : null;
  if (!row) throw missing();
  if (row.target_kind === "conversation") {
    const ref = { serverId: row.server_id!, threadId: row.thread_id };
    // Lacking the conversation right isn't final: the caller may still pass below as requester or
    // target.
    if (conversationAllowed(core, context, ref, "execution.cancel")) return row;
  }
  const visible = getRequest(core, context, requestId);
  // The requester needs no grant. Others who can see the request need the right on its target,
  // which a bot doesn't hold on itself by default.
  if (visible.requester_id !== context.actorId) requireAction(core, context, visible.target_id, "execution.cancel");
  return visible;
}
