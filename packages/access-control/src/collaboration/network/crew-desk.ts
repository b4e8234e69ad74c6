import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";

export async function crewDesk(core: CollaborationCore, context: ActorContext, params: unknown): Promise<unknown> {
  throw new Error("not built");
}
