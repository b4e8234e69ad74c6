import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ExecutionState } from "./ledger-rows.ts";

// What a sender asks for, and what it hears of its send

/** Whether the request waits for a turn of its own, or joins the one that runs. */
export type ExecutionIntent = { readonly mode: "queue" } | { readonly mode: "steer"; readonly expectedTurnId: string };

/** `replayed` tells that the caller's key had been used for the same send before, and nothing was written. */
export interface SendResult {
  readonly messageId: string | null;
  readonly requestId: string | null;
  readonly replayed: boolean;
}

/** How far a send into a conversation got. */
export interface ConversationDeliveryReceipt {
  readonly ref: ConversationRef;
  readonly operationKey: string;
  readonly messageId: string;
  readonly requestId: string;
  readonly mode: "queue" | "steer";
  readonly deliveryState: ExecutionState;
  readonly targetTurnId: string | null;
  readonly observedAt: number;
  readonly taskOutcome: "unknown";
}

export type ConversationLookup =
  | { readonly found: true; readonly receipt: ConversationDeliveryReceipt }
  | {
      readonly found: false;
      readonly ref: ConversationRef;
      readonly operationKey: string;
      readonly deliveryState: "unknown";
      readonly observedAt: number;
      readonly taskOutcome: "unknown";
    };
