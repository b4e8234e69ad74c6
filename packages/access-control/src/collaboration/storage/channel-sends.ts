import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelImage, ChannelMessageView } from "../../channels/channel-records.ts";
import type { CollaborationCore } from "../core/core.ts";

export function sendChannel(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  key: unknown,
  content: unknown,
  replyTo?: unknown,
  wakeActorIds?: unknown,
  image?: ChannelImage,
  mentions?: unknown,
): ChannelMessageView {
  throw new Error("not built");
}

export function sendAttachment(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  key: unknown,
  attachment: unknown,
  caption?: unknown,
): ChannelMessageView {
  throw new Error("not built");
}

export function channelDelivery(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  key: unknown,
): ChannelMessageView | null {
  throw new Error("not built");
}
