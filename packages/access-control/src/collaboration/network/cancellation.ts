import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";

export function canCancel(core: CollaborationCore, context: ActorContext, requestId: string): boolean {
  throw new Error("not built");
}

export async function cancel(
  core: CollaborationCore,
  context: ActorContext,
  requestId: string,
  assertAdmission: () => void,
): Promise<void> {
  throw new Error("not built");
}
