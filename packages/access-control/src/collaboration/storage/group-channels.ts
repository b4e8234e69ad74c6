/*
 * Creates and changes channel groups for an actor and lists their members. Changes check the form
 * of their values first, then write once per key: creation hands its key to `createGroup` in a
 * transaction of its own, the others go through `applyOnce`. Only a call that changed something is
 * announced, and only after the write. Summaries are read last, so a repeated key answers with the
 * group as it is now.
 */
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { MAX_MEMBERS, MAX_TITLE } from "../../channels/channel-lifecycle.ts";
import type { ChannelSummary } from "../../channels/channel-records.ts";
import { callExtensionHook } from "../../channels/communication-extension.ts";
import { plainError, text } from "../../ledger/fields.ts";
import type { CollaborationCore } from "../core/core.ts";
import { dedupe } from "../core/send-keys.ts";
import { type ChannelMemberView, wakeState } from "./group-wakes.ts";

export interface ChannelGroupInput {
  readonly title: string;
  readonly members: readonly string[];
}

export function createChannelGroup(
  core: CollaborationCore,
  context: ActorContext,
  title: unknown,
  members: unknown,
  key: unknown,
  onCreated: ((channelId: string, input: ChannelGroupInput) => void) | undefined,
): ChannelSummary {
  // One place is kept for the creator: if `MAX_MEMBERS` were 10, the list could name nine others.
  if (!Array.isArray(members) || members.length > MAX_MEMBERS - 1) throw plainError("invalid_input");
  // The length is checked before trimming, so spaces around the title count towards `MAX_TITLE`.
  const input = { members: members.map((member) => text(member)), title: text(title, MAX_TITLE).trim() };
  const creationKey = text(key, 128);
  const { id, created } = core.database.transaction(() => {
    const group = core.channels.createGroup(context, input.title, input.members, creationKey);
    // Runs inside the transaction, so an error in the callback undoes the group as well. A
    // repeated key finds the group already created and skips the callback.
    if (group.created) onCreated?.(group.id, input);
    return group;
  });
  // Announced outside the transaction, so listeners never hear of a group that was rolled back.
  if (created) core.channels.changed({ channelId: id, directory: true });
  return core.channels.getGroup(context, id);
}

export function setChannelListHidden(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  hidden: unknown,
  key: unknown,
): ChannelSummary {
  if (typeof hidden !== "boolean") throw plainError("invalid_input");
  const applied = applyOnce(core, context, key, ["channel-list-state", channelId, hidden], () => {
    core.channels.setListHidden(context, channelId, hidden);
    // Any new key counts as a change, even if the list state was already the wanted one.
    return true;
  });
  if (applied) core.channels.changed({ channelId, directory: true });
  return core.channels.getGroup(context, channelId);
}

export function leaveChannelGroup(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  key: unknown,
): void {
  const applied = applyOnce(core, context, key, ["channel-leave", channelId], () => {
    core.channels.leave(context, channelId, core.now());
    // Written in the same callback as the leave, so a replay adds no second audit row.
    core.audit("channel.leave", context.actorId, channelId, {});
    return true;
  });
  if (applied) core.channels.changed({ channelId, directory: true, memberActorId: context.actorId });
}

export function dissolveChannelGroup(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  expectedRevision: unknown,
  key: unknown,
): ChannelSummary {
  // Revisions count from 1 here; 0 is refused before the key is used.
  if (!isWholeNumber(expectedRevision, 1)) throw plainError("invalid_input");
  const applied = applyOnce(core, context, key, ["channel-dissolve", channelId, expectedRevision], () => {
    core.channels.dissolve(context, channelId, expectedRevision, core.now());
    core.audit("channel.dissolve", context.actorId, channelId, {});
    return true;
  });
  if (applied) core.channels.changed({ channelId, directory: true });
  return core.channels.getGroup(context, channelId);
}

export function setChannelMember(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  actorId: unknown,
  present: unknown,
  key: unknown,
): void {
  if (typeof present !== "boolean") throw plainError("invalid_input");
  const memberActorId = text(actorId);
  // The key is checked here because the extension hook receives it too.
  const clientKey = text(key, 128);
  const applied = applyOnce(core, context, clientKey, ["channel-member", channelId, memberActorId, present], () => {
    const mutation = { kind: "member", actorId: memberActorId, present } as const;
    // The hook comes before the write, so an extension that throws stops the change, and the same
    // key can be tried again.
    callExtensionHook("groupMutation", core.service, core.database, context, channelId, clientKey, mutation);
    // False when the member list already is as wanted. The key is then used, but nothing is
    // announced.
    return core.channels.setMember(context, channelId, memberActorId, present);
  });
  if (applied) core.channels.changed({ channelId, directory: true, memberActorId });
}

export function renameChannelGroup(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  title: unknown,
  key: unknown,
): ChannelSummary {
  // Trimmed before it enters the payload, so "Choir " and "Choir" under one key are the same
  // request.
  const name = text(title, MAX_TITLE).trim();
  const clientKey = text(key, 128);
  const applied = applyOnce(core, context, clientKey, ["channel-rename", channelId, name], () => {
    const mutation = { kind: "name", name } as const;
    callExtensionHook("groupMutation", core.service, core.database, context, channelId, clientKey, mutation);
    return core.channels.rename(context, channelId, name);
  });
  if (applied) core.channels.changed({ channelId, directory: true });
  return core.channels.get(context, channelId);
}

export function channelMembers(core: CollaborationCore, context: ActorContext, channelId: string): ChannelMemberView[] {
  // Asked once for the channel; `wakeState` combines it with the permission for each single
  // member.
  const waker = core.actors.allows(context, "channel.wake", channelId);
  return core.channels.members(context, channelId).map((member) => {
    const mentionDelivery = callExtensionHook(
      "mentionDelivery",
      core.service,
      core.database,
      channelId,
      member.actorId,
    );
    // Without an answer from the extension the field is left out, not set to undefined.
    return {
      ...member,
      ...(mentionDelivery !== undefined && { mentionDelivery }),
      ...wakeState(core, context, member, waker),
    };
  });
}

/** Runs a change once per key of its actor. Answers whether it changed anything now. */
function applyOnce(
  core: CollaborationCore,
  context: ActorContext,
  key: unknown,
  payload: readonly unknown[],
  change: () => boolean,
): boolean {
  // Stays false on a replay, because `dedupe` then does not run the callback. A first call may
  // answer true; its repeat answers false.
  let applied = false;
  dedupe(core, context, key, payload, () => {
    applied = change();
    // `dedupe` wants the result of a send; a group change has neither a message nor a request to
    // name.
    return { messageId: null, requestId: null };
  });
  return applied;
}
