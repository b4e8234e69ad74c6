import type { ChannelAttachment } from "@quillmoor/appserver-protocol/channel-attachments";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelSummary } from "../../channels/channel-records.ts";
import type { CollaborationCore } from "../core/core.ts";
import type { CrewPass, SendResult } from "../core/types.ts";

export function send(
  core: CollaborationCore,
  context: ActorContext,
  body: unknown,
  attachment?: ChannelAttachment,
  pass?: CrewPass,
): SendResult {
  throw new Error("not built");
}

export function request(core: CollaborationCore, context: ActorContext, body: unknown): SendResult {
  throw new Error("not built");
}

export function openChannelDirect(
  core: CollaborationCore,
  context: ActorContext,
  targetActorId: unknown,
): ChannelSummary {
  throw new Error("not built");
}
