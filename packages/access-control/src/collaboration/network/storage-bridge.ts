import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";
import type { ChannelSyncRequest, ExecutionStorage } from "../core/types.ts";

export async function communicate(
  core: CollaborationCore,
  context: ActorContext,
  method: string,
  params: unknown,
): Promise<unknown> {
  throw new Error("not built");
}

export async function synchronizeChannels(core: CollaborationCore, request: ChannelSyncRequest): Promise<unknown> {
  throw new Error("not built");
}

export async function syncInbox(
  core: CollaborationCore,
  context: ActorContext,
  cursor: string | undefined,
  limit: number,
): Promise<unknown> {
  throw new Error("not built");
}

export function communicationStorage(core: CollaborationCore): ExecutionStorage | undefined {
  throw new Error("not built");
}

export async function runtimeStorage(core: CollaborationCore): Promise<ExecutionStorage> {
  throw new Error("not built");
}
