import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";
import type { ActorMessageRow, InboxRow } from "../core/types.ts";

export function inbox(core: CollaborationCore, context: ActorContext, after: number, limit: number): InboxRow[] {
  throw new Error("not built");
}

export function messages(
  core: CollaborationCore,
  context: ActorContext,
  peerActorId: string,
  after: number,
  limit: number,
): ActorMessageRow[] {
  throw new Error("not built");
}

export function read(core: CollaborationCore, context: ActorContext, messageId: string): void {
  throw new Error("not built");
}
