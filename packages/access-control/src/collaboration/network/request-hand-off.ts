import type { ExecutionBinding, ExecutionReceipt } from "../../ledger/execution-port.ts";
import {
  deliveredState,
  type ExecutionReason,
  isProtocolFailure,
  receiptConflicts,
} from "../../ledger/execution-state.ts";
import { inputIdOf, inputOrigin } from "../../ledger/input-origins.ts";
import type { ExecutionRequestRow, ExecutionState } from "../../ledger/ledger-rows.ts";
import type { ExecutionStorage } from "../core/attached-parts.ts";
import type { CollaborationCore } from "../core/core.ts";
import { executionBinding } from "../core/execution-requests.ts";
import { allowed } from "../core/input-authorization.ts";
import { inputMessages, request } from "../core/request-lookups.ts";
import { type DeliveryProgress, isSameProgress } from "./delivery-pacing.ts";
import { modelInput } from "./model-input.ts";

/** How long a delivered input may go without a receipt before the host is no longer asked about it. */
const RECEIPT_LOST_MS = 300_000;

/**
 * Takes one request as far as it gets in one pass of the delivery.
 *
 * An input is handed over at most once, whatever crashes. It goes out only from "accepted", and only when the engine
 * host knows nothing of it; "transferring" is committed first. A request that is found in "transferring" or later
 * without a receipt may have been handed over, and never is again.
 */
export class RequestHandOff {
  readonly #core: CollaborationCore;
  readonly #storage: ExecutionStorage;
  /** The request as the pass selected it. */
  readonly #found: ExecutionRequestRow;
  /** As found, and then as each successful write asked for it. The ledger may have refused that. */
  #progress: DeliveryProgress;

  #phase: "binding" | "receipt" | "authorization" | "cancel" | "add" | "steer" = "binding";
  #binding: ExecutionBinding | undefined;
  /** Whether the engine host has nothing of the request, and never had. */
  #isWaiting = false;

  constructor(core: CollaborationCore, storage: ExecutionStorage, found: ExecutionRequestRow) {
    this.#core = core;
    this.#storage = storage;
    this.#found = found;
    this.#progress = found;
  }

  get progress(): DeliveryProgress {
    return this.#progress;
  }

  /** Fails only when the ledger doesn't take the outcome of a failed hand-off. */
  async run(): Promise<void> {
    try {
      await this.#advance();
    } catch (error) {
      await this.#settleFailure(error);
    }
  }

  async #advance(): Promise<void> {
    const core = this.#core;
    const found = this.#found;
    this.#binding = this.#findBinding();
    const receipt = await this.#readReceipt();
    if (core.closed) return;
    if (receipt && receiptConflicts(found, receipt)) return this.#write("unknown", "receipt_identity_mismatch");
    if (receipt && isDelivered(receipt)) return this.#write(deliveredState(found, receipt), null, receipt);
    if (found.state === "submitted") return this.#awaitTurn(receipt);

    this.#phase = "authorization";
    await this.#refreshGrant();
    // A closed service allows nothing, which is no reason to reject anything.
    if (core.closed) return;
    const current = request(core, found.id)!;
    this.#isWaiting = !receipt && this.#isUntaken(current);
    if (!allowed(core, current)) return this.#withdraw(receipt);
    if (this.#isWaiting) return this.#handOver();
    if (!receipt) return this.#write("unknown", "handoff_unconfirmed");
    if (receipt.state === "discarded") return this.#write("rejected", "queue_discarded", receipt);
    if (receipt.state !== "queued") return this.#write("unknown", "engine_outcome_unknown", receipt);
    await this.#follow(receipt);
  }

  #isUntaken({ id, state }: ExecutionRequestRow): boolean {
    return state === "accepted" || (state === "transferring" && this.#core.delivery.untaken.has(id));
  }

  #findBinding(): ExecutionBinding {
    try {
      return executionBinding(this.#core, this.#found);
    } catch (error) {
      this.#core.delivery.reconciliation.failed(this.#found.id, error);
      throw error;
    }
  }

  async #readReceipt(): Promise<ExecutionReceipt | null> {
    const { reconciliation } = this.#core.delivery;
    const { id } = this.#found;
    this.#phase = "receipt";
    try {
      const receipt = await this.#core.execution.receipt(this.#binding!, id);
      reconciliation.succeeded(id);
      return receipt;
    } catch (error) {
      reconciliation.failed(id, error);
      throw error;
    }
  }

  /** The input was delivered and only its turn is still unknown. */
  async #awaitTurn(receipt: ExecutionReceipt | null): Promise<void> {
    const isLost = !receipt && this.#core.now() - this.#found.updated_at >= RECEIPT_LOST_MS;
    if (isLost) await this.#write("submitted", "submitted_receipt_missing");
  }

  async #refreshGrant(): Promise<void> {
    const { id, thread_id: threadId } = this.#found;
    const grant = inputOrigin(this.#core.database, threadId, inputIdOf(id))?.assistantGrant;
    if (grant) await this.#core.attached.assistantThreads?.refreshInput(grant, threadId);
  }

  /** Takes back what is no longer allowed, as far as the engine host hasn't begun with it. */
  async #withdraw(receipt: ExecutionReceipt | null): Promise<void> {
    this.#phase = "cancel";
    if (receipt?.state === "queued" && !(await this.#cancelInput(receipt))) {
      await this.#write("unknown", "authorization_changed_after_claim", receipt);
      const claimed = await this.#readReceipt();
      return this.#write("unknown", "authorization_changed_after_claim", claimed ?? receipt);
    }
    const mayRun = receipt ? receipt.state === "unknown" || receipt.state === "dispatching" : !this.#isWaiting;
    if (mayRun) return this.#write("unknown", "authorization_changed_after_claim", receipt);
    await this.#write("rejected", "authorization_or_binding_changed", receipt);
  }

  async #cancelInput(receipt: ExecutionReceipt): Promise<boolean> {
    return this.#core.execution.cancel(this.#binding!, this.#found.id, receipt.id);
  }

  async #handOver(): Promise<void> {
    const core = this.#core;
    const { id, thread_id: threadId } = this.#found;
    const text = modelInput(core, threadId, id, inputMessages(core, id));
    await this.#write("transferring");
    if (core.closed) return this.#write("accepted");

    this.#phase = "add";
    this.#isWaiting = false;
    core.delivery.untaken.delete(id);
    const receipt = await core.execution.add(this.#binding!, id, text, () => this.#isAllowedNow());
    if (!receipt) return this.#putBack();
    if (!core.closed) await this.#follow(receipt);
  }

  /** Permissions that can't be read allow nothing. The host then takes nothing, and the request goes on waiting. */
  #isAllowedNow(): boolean {
    try {
      return allowed(this.#core, request(this.#core, this.#found.id)!);
    } catch {
      return false;
    }
  }

  /** The host took nothing, so the request goes on waiting; after a restart too, if the service closes just now. */
  async #putBack(): Promise<void> {
    const { untaken } = this.#core.delivery;
    this.#isWaiting = true;
    // Until the ledger says so too, only this tells the request from one that may have been handed over.
    untaken.add(this.#found.id);
    await this.#write("accepted");
    untaken.delete(this.#found.id);
  }

  /** The engine host holds the input in its queue. */
  async #follow(receipt: ExecutionReceipt): Promise<void> {
    await this.#write("queued", null, receipt);
    const { id, mode, expected_turn_id: expectedTurnId } = this.#found;
    if (mode !== "steer") return;
    this.#phase = "steer";
    await this.#core.execution.steer(this.#binding!, id, receipt.id, expectedTurnId!);
    await this.#write("injected", null, { ...receipt, targetTurnId: expectedTurnId! });
  }

  async #settleFailure(error: unknown): Promise<void> {
    if (this.#core.closed) return;
    const { code } = Object(error);
    if (code === "assistant_authority_unavailable") return;
    this.#report(this.#phase, error);
    const { reconciliation } = this.#core.delivery;
    if (reconciliation.status(this.#found.id).state === "recovery_required") this.#report("recovery_required", error);

    if (this.#phase === "binding" || this.#phase === "receipt") return;
    // Permissions that can't be read now, or a storage that is busy, say nothing about the request.
    if (this.#isWaiting) return;
    if (isProtocolFailure(code)) return this.#reconcile();
    await this.#write("unknown", "engine_outcome_unknown");
  }

  /** The engine host refused a call as such. What it holds of the input is looked up, and withdrawn if that goes. */
  async #reconcile(): Promise<void> {
    try {
      const receipt = await this.#readReceipt();
      if (this.#core.closed) return;
      await this.#settleRefused(receipt);
    } catch (error) {
      if (this.#core.closed) return;
      this.#report("reconcile", error);
      await this.#write("unknown", "engine_outcome_unknown");
    }
  }

  async #settleRefused(receipt: ExecutionReceipt | null): Promise<void> {
    if (receipt && isDelivered(receipt)) {
      return this.#write(deliveredState(this.#found, receipt), "engine_outcome_unknown", receipt);
    }
    const isWithdrawn =
      receipt?.state === "discarded" || (receipt?.state === "queued" && (await this.#cancelInput(receipt)));
    if (!isWithdrawn) return this.#write("unknown", "engine_outcome_unknown", receipt);
    if (!this.#core.closed) await this.#write("rejected", "execution_rejected", receipt);
  }

  #report(phase: string, error: unknown): void {
    const { id, thread_id: threadId } = this.#found;
    this.#core.delivery.diagnostics.report(id, this.#binding ?? { hostId: "unresolved", threadId }, phase, error);
  }

  /** Ids that the receipt doesn't name stay as they are. */
  async #write(
    state: ExecutionState,
    reason: ExecutionReason | null = null,
    receipt: ExecutionReceipt | null = null,
  ): Promise<void> {
    const queueId = receipt?.id ?? null;
    const turnId = receipt?.targetTurnId ?? null;
    const { queue_id, turn_id } = this.#progress;
    const progress = { state, reason, queue_id: queueId ?? queue_id, turn_id: turnId ?? turn_id };
    if (isSameProgress(progress, this.#progress)) return;
    await this.#storage.updateExecution({ id: this.#found.id, state, reason, queueId, turnId, now: this.#core.now() });
    this.#progress = progress;
  }
}

function isDelivered(receipt: ExecutionReceipt): boolean {
  return receipt.state === "delivered" || receipt.state === "steering";
}
