import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";
import type { CollaborationSubmission, ConversationCreationResult } from "../core/types.ts";

export type CreationLookup =
  | { readonly found: false; readonly serverId: string; readonly operationKey: string }
  | { readonly found: true; readonly receipt: ConversationCreationResult };

export async function createConversation(
  core: CollaborationCore,
  context: ActorContext,
  body: Record<string, unknown>,
  submission: CollaborationSubmission | undefined,
): Promise<ConversationCreationResult> {
  throw new Error("not built");
}

export async function lookupCreation(
  core: CollaborationCore,
  context: ActorContext,
  args: Record<string, unknown>,
): Promise<CreationLookup> {
  throw new Error("not built");
}
