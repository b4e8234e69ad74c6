import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "./core.ts";
import type { AssistantThreadGuard } from "./types.ts";

/** Whether the two are a person and their claimed assistant, in either direction. It grants no execution. */
export function canMessage(_core: CollaborationCore, _context: ActorContext, _targetActorId: string): boolean {
  // No assistant can be claimed before there are any.
  return false;
}

export function assistantThreadGuard(
  _core: CollaborationCore,
  _context: ActorContext,
  _profileId: string,
  _revision?: number,
  _epoch?: string,
): AssistantThreadGuard {
  throw new Error("not built");
}
