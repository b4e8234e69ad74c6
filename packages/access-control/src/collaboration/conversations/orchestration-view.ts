/*
 * Builds a read-only picture of the orchestration calls that a thread made, for a caller who may
 * read that thread. The requested items are validated and matched by position with recorded
 * operations, and each match becomes a view that combines the operation, the request it sent and
 * the runtime state of its targets. Read access is checked twice: for the calling thread, where a
 * refusal throws, and for each target, where it only hides the target. Nothing is written.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import { CollaborationError, fields, text } from "../../ledger/fields.ts";
import { requestIdOf } from "../../ledger/input-origins.ts";
import type { ExecutionState } from "../../ledger/ledger-rows.ts";
import type { OrchestrationOperation, TurnItem } from "../../orchestration/threads/tool-calls.ts";
import { conversation, conversationAllowed, serverOf } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { request } from "../core/request-lookups.ts";

/** How the orchestration calls of a thread stand, as far as the caller may see their targets. */
export interface OrchestrationView {
  readonly threadId: string;
  readonly calls: readonly OrchestrationCallView[];
}

export interface OrchestrationCallView {
  readonly turnId: string;
  readonly itemId: string;
  readonly toolCallStatus: "running" | "failed" | "complete";
  /**
   * Null if the call sent no known request, and also if the caller may not read all of its
   * targets.
   */
  readonly deliveryStatus: ExecutionState | null;
  /**
   * Keyed by thread id, with an entry for each of the receiver threads and no others.
   */
  readonly childRuntimeStatus: Readonly<Record<string, string>>;
  readonly receiverThreadIds: readonly string[];
}

export interface ThreadTopology {
  readonly parentThreadId: string | null;
  readonly visibility: "visible" | "hidden";
}

const MAX_CALLS = 100;

export function orchestrationView(
  core: CollaborationCore,
  context: ActorContext,
  threadId: string,
  calls: unknown,
): OrchestrationView {
  // Comes before the calls are validated, so a caller without access learns only that, whatever
  // list was sent.
  conversation(core, context, { serverId: serverOf(core, threadId), threadId }, "conversation.read");
  if (!Array.isArray(calls) || calls.length > MAX_CALLS)
    throw new CollaborationError(400, "invalid_orchestration_calls");
  // A single malformed item refuses the whole view, whereas an unknown one is merely left out
  // below.
  const items = calls.map(turnItem);
  const operations = core.orchestration.callsForItems(threadId, items);
  const views = items.flatMap((item, index) => {
    // The operations are matched to the items by position, so neither list may be filtered or
    // sorted before this.
    const operation = operations[index];
    return operation ? [callView(core, context, item, operation)] : [];
  });
  return { threadId, calls: views };
}

function turnItem(value: unknown): TurnItem {
  const item = fields(value, ["turnId", "itemId"]);
  return { turnId: text(item.turnId), itemId: text(item.itemId) };
}

function callView(
  core: CollaborationCore,
  context: ActorContext,
  { turnId, itemId }: TurnItem,
  operation: OrchestrationOperation,
): OrchestrationCallView {
  const targets = targetsOf(operation);
  // Hidden targets are dropped without a trace in the receivers, so the missing delivery status is
  // the only sign of them.
  const visible = targets.filter((target) => isReadable(core, context, target));
  return {
    turnId,
    itemId,
    toolCallStatus: toolCallStatus(operation),
    deliveryStatus: visible.length === targets.length ? deliveryStatus(core, operation) : null,
    childRuntimeStatus: Object.fromEntries(visible.map((target) => [target, runtimeStatus(core, target)])),
    receiverThreadIds: visible,
  };
}

/** A call that acts on several threads names them in its arguments, as the model wrote them. */
function targetsOf({ targetThreadId, arguments: args }: OrchestrationOperation): string[] {
  if (targetThreadId !== null) return [targetThreadId];
  // The cast checks nothing, hence the tests below: {threadIds: ["x", 7]} gives ["x"], and a value
  // that isn't an array gives no targets.
  const { threadIds } = (args ?? {}) as { threadIds?: unknown };
  return Array.isArray(threadIds) ? threadIds.filter((id) => typeof id === "string") : [];
}

function isReadable(core: CollaborationCore, context: ActorContext, threadId: string): boolean {
  const serverId = serverOf(core, threadId);
  // A thread with no known server counts as unreadable. A refusal has to be a plain false here,
  // because one hidden target must not fail the whole view.
  return serverId !== undefined && conversationAllowed(core, context, { serverId, threadId }, "conversation.read");
}

function toolCallStatus({ result, state }: OrchestrationOperation): OrchestrationCallView["toolCallStatus"] {
  // A finished call may have the result null.
  if (result === null && (state === "accepted" || state === "applying")) return "running";
  // Whatever is neither running nor failed is complete, so an accepted call that already has a
  // result counts as complete.
  return state === "failed" ? "failed" : "complete";
}

function deliveryStatus(core: CollaborationCore, { clientMessageId }: OrchestrationOperation): ExecutionState | null {
  // Only a message id that carries a request id leads to a delivery status; for others there is no
  // request to look up.
  const requestId = clientMessageId === null ? null : requestIdOf(clientMessageId);
  return requestId === null ? null : (request(core, requestId)?.state ?? null);
}

/** A thread that never ran a turn has neither completed nor come to rest, whatever was reported of it. */
function runtimeStatus(core: CollaborationCore, threadId: string): string {
  const snapshot = core.orchestration.runtimeSnapshot(threadId);
  // A reported snapshot wins over the relation, even where it comes out as unknown.
  if (snapshot) return snapshot.state === "completed" && !snapshot.rootTurnId ? "unknown" : snapshot.state;
  const relation = core.orchestration.relation(threadId);
  // The relation's counterpart of the rule above: idle without a root turn is unknown, while other
  // statuses stand without one.
  if (!relation?.runtimeStatus || (relation.runtimeStatus === "idle" && !relation.rootTurnId)) return "unknown";
  return relation.runtimeStatus;
}

/** Adds to what an authorized read has shown of the thread; it checks nothing itself. */
export function threadTopology(core: CollaborationCore, threadId: string): ThreadTopology | null {
  // Takes no caller context, so whoever calls this must have checked read access first. The result
  // is null for a thread without a relation.
  const relation = core.orchestration.relation(threadId);
  return relation && { parentThreadId: relation.parentThreadId, visibility: relation.visibility };
}
