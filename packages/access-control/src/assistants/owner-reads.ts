import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelMessageView, MessagePage } from "../channels/channel-records.ts";
import { invalidInput, parameters } from "../ledger/fields.ts";
import type { AssistantCore } from "./assistant-core.ts";
import { bounded, fail } from "./assistant-input.ts";
import type { AssistantRow, GroupReference } from "./assistant-records.ts";
import { callingBot, ownerAuthority } from "./bot-authority.ts";

// What an assistant reads as its owner. Every read is audited, and its result leaves the system only after a second
// look at the assistant's epoch and at the owner's membership.

const GROUP_METHODS = "quillmoor/personal-assistant/groups/";

/** The groups in which the owner can write. */
export function listGroups(
  core: AssistantCore,
  context: ActorContext,
  row: AssistantRow,
  params: unknown,
): { groups: GroupReference[] } {
  parameters(params, []);
  const groups = core.service.channels
    .list(ownerAuthority(core, context, row).context)
    .filter((channel) => channel.kind === "group" && channel.canSend)
    .map(({ id, title }) => ({ id, title, kind: "group" as const }));
  core.audit("groups/list", context.actorId, row);
  return { groups };
}

export function groupHistory(
  core: AssistantCore,
  context: ActorContext,
  row: AssistantRow,
  params: unknown,
): MessagePage {
  const { channelId, before } = parameters(params, ["channelId", "before"]);
  const { id, owner } = readableGroup(core, context, row, channelId, before);
  const page = core.service.channels.history(owner, id, before);
  core.audit("groups/history", context.actorId, row, id);
  return withoutRequests(page);
}

export function searchGroup(
  core: AssistantCore,
  context: ActorContext,
  row: AssistantRow,
  params: unknown,
): MessagePage {
  const { channelId, query, before, limit } = parameters(params, ["channelId", "query", "before", "limit"]);
  const { id, owner } = readableGroup(core, context, row, channelId, before);
  const page = core.service.channels.search(owner, id, query, before, limit);
  core.audit("groups/search", context.actorId, row, id);
  return withoutRequests(page);
}

/** An assistant never reads its owner's direct channels this way. */
function readableGroup(
  core: AssistantCore,
  context: ActorContext,
  row: AssistantRow,
  channelId: unknown,
  before: unknown,
): { id: string; owner: ActorContext } {
  const { channels } = core.service;
  const id = bounded(channelId);
  const owner = ownerAuthority(core, context, row).context;
  channels.assertWritable(owner, id);
  if (channels.channel(id)?.peerId !== null) fail();
  if (before !== undefined && !isWholeNumber(before, 1)) invalidInput();
  return { id, owner };
}

function withoutRequests({ messages, hasEarlier }: MessagePage): MessagePage {
  return {
    messages: messages.map(({ executionRequests: _, ...message }): ChannelMessageView => message),
    hasEarlier,
  };
}

/** Under what an assistant read its owner's groups; the answer counts only while all of it still holds. */
export interface PersonalReadGuard {
  readonly epoch: string;
  readonly groups: readonly { readonly id: string; readonly epoch: string | null }[];
}

/** Under what the groups of a result were read; undefined for methods that read none. */
export function groupGuard(
  core: AssistantCore,
  context: ActorContext,
  method: string,
  params: unknown,
  result: unknown,
): PersonalReadGuard | undefined {
  if (!method.startsWith(GROUP_METHODS)) return undefined;
  const { epoch, ownerId } = callingBot(core, context);
  const read =
    method === `${GROUP_METHODS}list`
      ? (result as { groups: GroupReference[] }).groups.map(({ id }) => id)
      : [(params as { channelId: string }).channelId];
  return { epoch, groups: read.map((id) => ({ id, epoch: core.service.channels.memberEpoch(id, ownerId) })) };
}

export function checkGroups(core: AssistantCore, context: ActorContext, { epoch, groups }: PersonalReadGuard): null {
  const row = callingBot(core, context);
  const isUnchanged =
    row.epoch === epoch &&
    groups.every((group) => core.service.channels.memberEpoch(group.id, row.ownerId) === group.epoch);
  return isUnchanged ? null : fail();
}

/** Records that the network side read the owner's conversations for the assistant, unless its life changed meanwhile. */
export function finish(core: AssistantCore, context: ActorContext, params: unknown): null {
  const { epoch, operation, source } = parameters(params, ["epoch", "operation", "source"]);
  const row = callingBot(core, context);
  if (epoch !== row.epoch) fail();
  if (operation !== "conversations.list" && operation !== "conversations.history") invalidInput();
  core.audit(operation, context.actorId, row, source === undefined || source === null ? null : bounded(source));
  return null;
}
