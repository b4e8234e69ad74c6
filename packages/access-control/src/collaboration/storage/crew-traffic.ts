import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";

export function crewDispatch(
  core: CollaborationCore,
  context: ActorContext,
  body: unknown,
): { messageId: string; workId: string; work: unknown } {
  throw new Error("not built");
}

export function crewMessage(core: CollaborationCore, context: ActorContext, body: unknown): { messageId: string } {
  throw new Error("not built");
}
