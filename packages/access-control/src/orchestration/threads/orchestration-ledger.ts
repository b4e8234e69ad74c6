import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { InputOrigin } from "../../ledger/input-origins.ts";
import { LedgerCore } from "./ledger-core.ts";
import * as notices from "./parent-notices.ts";
import * as views from "./runtime-views.ts";
import * as relations from "./thread-relations.ts";
import * as calls from "./tool-calls.ts";
import * as waits from "./wait-tickets.ts";

/**
 * How conversation threads hang together, what the engine side last reported of their runs, and what their
 * orchestration tools did: the tool calls, the waits for other threads and the notices to parents.
 */
export class ThreadOrchestrationLedger {
  readonly #core: LedgerCore;

  constructor(database: SqlDatabase, now: () => number = Date.now) {
    this.#core = new LedgerCore(database, now);
  }

  // Threads

  relation(threadId: string): relations.ThreadRelation | null {
    return relations.relation(this.#core, threadId);
  }

  /** Who owns the threads of a list, by thread id. */
  owners(threadIds: readonly string[]): Map<string, relations.ThreadOwner> {
    return relations.owners(this.#core, threadIds);
  }

  /** Every relation there is, by thread id. */
  threads(): relations.ThreadRelation[] {
    return relations.threads(this.#core);
  }

  /** The relations of a thread's children in the order of their registration; continue after the last `cursor`. */
  children(parentThreadId: string, after: number, limit: number): relations.ChildThread[] {
    return relations.children(this.#core, parentThreadId, after, limit);
  }

  /** Registers a thread once; a repeat by the same owner under the same parents answers the first registration. */
  createThread(relation: relations.ThreadRelation): relations.ThreadRelation {
    return relations.createThread(this.#core, relation);
  }

  runtime(threadId: string, run: relations.ThreadRun): void {
    relations.recordRun(this.#core, threadId, run);
  }

  /** Marks that a person's own input reached the thread in its current root turn. */
  directUserInput(threadId: string, excerpt: string | null): void {
    relations.markDirectUserInput(this.#core, threadId, excerpt);
  }

  // What the engine side reports

  /** Records a report, carries it over to the thread's relation and queues the notice that its parent is due. */
  observeSnapshot(snapshot: views.RuntimeSnapshot): void {
    views.observeSnapshot(this.#core, snapshot);
  }

  observeRuntime(snapshot: views.RuntimeSnapshot): void {
    views.observeRuntime(this.#core, snapshot);
  }

  runtimeSnapshot(threadId: string): views.RuntimeView | null {
    return views.runtimeSnapshot(this.#core, threadId);
  }

  observedRuntimeThreads(includeTerminal: boolean): string[] {
    return views.observedRuntimeThreads(this.#core, includeTerminal);
  }

  /** Where the input that started the turn came from. It authorizes nothing: the authority may be long gone. */
  turnOrigin(threadId: string, turnId: string): InputOrigin | null {
    return views.turnOrigin(this.#core, threadId, turnId);
  }

  // Tool calls

  operation(toolCallKey: string): calls.OrchestrationOperation | null {
    return calls.operation(this.#core, toolCallKey);
  }

  operationById(operationId: string): calls.OrchestrationOperation | null {
    return calls.operationById(this.#core, operationId);
  }

  /** Accepts a tool call once: a replay answers the first operation. `validateNew` may still refuse a new one. */
  accept(request: calls.OrchestrationOperationRequest, validateNew?: () => void): calls.OrchestrationOperation {
    return calls.accept(this.#core, request, validateNew);
  }

  /** Stores the one final result of an operation. */
  finish(
    toolCallKey: string,
    result: unknown,
    state = "completed",
    targetThreadId: string | null = null,
    clientMessageId: string | null = null,
  ): calls.OrchestrationOperation {
    return calls.finish(this.#core, toolCallKey, { result, state, targetThreadId, clientMessageId });
  }

  /** The operation that an item of the sender's turn called for. */
  callForItem(senderThreadId: string, turnId: string, itemId: string): calls.OrchestrationOperation | null {
    return calls.callsForItems(this.#core, senderThreadId, [{ turnId, itemId }])[0] ?? null;
  }

  /** `callForItem` for a whole list, each answer in the place of its item: what the calls miss is searched once. */
  callsForItems(senderThreadId: string, items: readonly calls.TurnItem[]): (calls.OrchestrationOperation | null)[] {
    return calls.callsForItems(this.#core, senderThreadId, items);
  }

  pendingOperations(): calls.OrchestrationOperation[] {
    return calls.pendingOperations(this.#core);
  }

  // Waits

  createWait(ticket: waits.WaitRequest): waits.WaitTicket {
    return waits.createWait(this.#core, ticket);
  }

  wait(waitTicketId: string): waits.WaitTicket | null {
    return waits.wait(this.#core, waitTicketId);
  }

  /** Expires the tickets whose time is over and answers the others, oldest first. */
  activeWaits(): waits.WaitTicket[] {
    return waits.activeWaits(this.#core);
  }

  settleWait(waitTicketId: string, state: waits.WaitTicket["state"]): void {
    waits.settleWait(this.#core, waitTicketId, state);
  }

  // Notices to parents

  queueNotification(outcome: notices.ChildOutcome): notices.ParentNotification {
    return notices.queueNotification(this.#core, outcome);
  }

  dueNotifications(): notices.ParentNotification[] {
    return notices.dueNotifications(this.#core);
  }

  markNotificationsDelivered(batchIds: readonly string[], clientMessageId: string): void {
    notices.markNotificationsDelivered(this.#core, batchIds, clientMessageId);
  }
}
