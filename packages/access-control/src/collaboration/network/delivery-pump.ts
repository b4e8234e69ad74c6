import type { CollaborationCore } from "../core/core.ts";
import { ConversationFailureDiagnostics } from "./delivery-diagnostics.ts";
import { ReceiptReconciliation } from "./receipt-back-off.ts";

/** What the delivery remembers between its passes. A restart forgets it: the rows say what is still to be done. */
export class DeliveryState {
  timer: NodeJS.Timeout | undefined;
  readonly reconciliation: ReceiptReconciliation;
  readonly diagnostics: ConversationFailureDiagnostics;

  constructor(now: () => number) {
    this.reconciliation = new ReceiptReconciliation(now);
    this.diagnostics = new ConversationFailureDiagnostics(now);
  }
}

export function start(core: CollaborationCore): void {
  throw new Error("not built");
}

export function pump(core: CollaborationCore, paced: boolean): Promise<void> {
  throw new Error("not built");
}
