import { ConversationFailureDiagnostics } from "./delivery-diagnostics.ts";
import { DeliveryPacing } from "./delivery-pacing.ts";
import { ReceiptReconciliation } from "./receipt-back-off.ts";

/** What the delivery remembers between its passes. A restart forgets it: the rows say what is still to be done. */
export class DeliveryMemory {
  timer: NodeJS.Timeout | undefined;
  /** The pass that waits or runs. */
  pass: Promise<void> | undefined;
  /** The row id of the last request whose turn it was. */
  cursor = 0;
  /** Requests that the engine host did not take, for as long as the ledger could not be told. */
  readonly untaken = new Set<string>();
  readonly pacing: DeliveryPacing;
  readonly reconciliation: ReceiptReconciliation;
  readonly diagnostics: ConversationFailureDiagnostics;

  constructor(now: () => number) {
    this.pacing = new DeliveryPacing(now);
    this.reconciliation = new ReceiptReconciliation(now);
    this.diagnostics = new ConversationFailureDiagnostics(now);
  }
}
