import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";
import type { CollaborationSubmission } from "../core/types.ts";

export async function command(
  core: CollaborationCore,
  context: ActorContext,
  body: unknown,
  submission: CollaborationSubmission | undefined,
): Promise<unknown> {
  throw new Error("not built");
}
