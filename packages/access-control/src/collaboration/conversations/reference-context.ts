import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";

/** What an input's references to other conversations say, for the engine to read beside the input. */
export interface ReferenceContext {
  readonly sources: readonly unknown[];
  readonly instruction: string;
}

export async function referenceContext(
  core: CollaborationCore,
  context: ActorContext,
  input: readonly unknown[],
): Promise<ReferenceContext | null> {
  throw new Error("not built");
}

export async function queuedReferenceContext(
  core: CollaborationCore,
  threadId: string,
  inputId: string,
  input: readonly unknown[],
): Promise<ReferenceContext | null> {
  throw new Error("not built");
}
