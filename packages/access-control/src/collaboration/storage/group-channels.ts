import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelSummary } from "../../channels/channel-records.ts";
import type { CollaborationCore } from "../core/core.ts";
import type { ChannelGroupInput, ChannelMemberView } from "../core/types.ts";

export function createChannelGroup(
  core: CollaborationCore,
  context: ActorContext,
  title: unknown,
  members: unknown,
  key: unknown,
  onCreated: ((channelId: string, input: ChannelGroupInput) => void) | undefined,
): ChannelSummary {
  throw new Error("not built");
}

export function setChannelListHidden(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  hidden: unknown,
  key: unknown,
): ChannelSummary {
  throw new Error("not built");
}

export function leaveChannelGroup(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  key: unknown,
): void {
  throw new Error("not built");
}

export function dissolveChannelGroup(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  expectedRevision: unknown,
  key: unknown,
): ChannelSummary {
  throw new Error("not built");
}

export function setChannelMember(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  actorId: unknown,
  present: unknown,
  key: unknown,
): void {
  throw new Error("not built");
}

export function renameChannelGroup(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  title: unknown,
  key: unknown,
): ChannelSummary {
  throw new Error("not built");
}

export function channelMembers(core: CollaborationCore, context: ActorContext, channelId: string): ChannelMemberView[] {
  throw new Error("not built");
}
