import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";

export async function personalAssistant(
  core: CollaborationCore,
  context: ActorContext,
  method: string,
  params: unknown,
): Promise<unknown> {
  throw new Error("not built");
}

export async function personalAssistantAssignments(core: CollaborationCore, after: string): Promise<unknown> {
  throw new Error("not built");
}

export async function provisionPersonalAssistant(
  core: CollaborationCore,
  context: ActorContext,
  botId: string | undefined,
): Promise<unknown> {
  throw new Error("not built");
}

export async function recordAssistantThreadAllocation(core: CollaborationCore, allocation: unknown): Promise<unknown> {
  throw new Error("not built");
}

export async function assistantAdmissions(core: CollaborationCore): Promise<unknown> {
  throw new Error("not built");
}
