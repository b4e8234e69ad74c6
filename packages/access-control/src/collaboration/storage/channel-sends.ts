/*
 * Stores what an actor writes into a channel, be it text, an image or a file, and returns the
 * stored message as that actor sees it. Input is checked first. A channel with a direct peer is
 * then handed on to `send`, while a group is written here, in a callback passed to `dedupe`. In
 * that callback the message is inserted before files, mentions, outgoing delivery and wakes,
 * because those refer to its id. The `replayed` flag of the result decides whether a group's
 * change is announced.
 */
import { type ChannelAttachment, validChannelAttachment } from "@quillmoor/appserver-protocol/channel-attachments";
import { channelImageType } from "@quillmoor/appserver-protocol/channel-images";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { MAX_CAPTION, storeFile } from "../../channels/channel-files.ts";
import { admitChannelMentions, channelMentionInputs, persistChannelMentions } from "../../channels/channel-mentions.ts";
import type { ChannelImage, ChannelMentionInput, ChannelMessageView } from "../../channels/channel-records.ts";
import { callExtensionHook } from "../../channels/communication-extension.ts";
import { activeSource, enqueueChannelDelivery } from "../../channels/connections/channel-outbox.ts";
import { MAX_CONTENT, plainError, text } from "../../ledger/fields.ts";
import { insertActorMessage } from "../../ledger/ledger-writes.ts";
import type { SendResult } from "../../ledger/sends.ts";
import type { CollaborationCore } from "../core/core.ts";
import { dedupe, sendOf } from "../core/send-keys.ts";
import { send } from "./direct-messages.ts";
import { wakeMember } from "./group-wakes.ts";

const MAX_WAKES = 8;

/** Writes a text or an image into a channel, and sets members to work on it. */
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
  // Null marks a group; the checks and the choice of path below hang on it.
  const peerId = core.channels.directPeer(context, channelId);
  // The declared type has to agree with what the bytes themselves are recognised as.
  const isPicture = image !== undefined && channelImageType(image.bytes) === image.type;
  if (image && (peerId !== null || !isPicture)) throw plainError("invalid_input");
  core.channels.assertWritable(context, channelId);
  const mentioned = channelMentionInputs(mentions);
  // An empty list passes even for a direct peer, since the length is tested and not the presence
  // of the list.
  if (mentioned.length > 0 && (peerId !== null || image)) throw plainError("invalid_channel_mentions");
  const message: ChannelSend = {
    channelId,
    body: image ? "" : text(content, MAX_CONTENT),
    replyTo: replyTo === undefined ? null : text(replyTo),
    wakeIds: wakeTargets(core, context, channelId, wakeActorIds),
    mentions: mentions === undefined ? undefined : mentioned,
    image,
  };
  const sent =
    peerId === null ? sendToGroup(core, context, key, message) : sendToPeer(core, context, peerId, key, message);
  return messageView(core, context, sent);
}

interface ChannelSend {
  readonly channelId: string;
  readonly body: string;
  readonly replyTo: string | null;
  /** In ascending order. */
  readonly wakeIds: readonly string[];
  /** Undefined when the client submitted none, not even an empty list. */
  readonly mentions: readonly ChannelMentionInput[] | undefined;
  readonly image: ChannelImage | undefined;
}

/**
 * Turns the submitted ids into a sorted list without duplicates. Sorting matters because the list
 * becomes part of the payload for `dedupe`: ["b","a"] and ["a","b"] both give ["a","b"], so a
 * repeat in another order still counts as the same send.
 */
function wakeTargets(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  wakeActorIds: unknown,
): string[] {
  if (wakeActorIds === undefined) return [];
  if (!Array.isArray(wakeActorIds) || wakeActorIds.length > MAX_WAKES) throw plainError("invalid_input");
  const ids = wakeActorIds.map((id) => text(id)).sort();
  // Two equal ids shrink the set: ["a","a"] gives size 1 against length 2 and is refused, not
  // quietly merged.
  if (new Set(ids).size < ids.length) throw plainError("invalid_input");
  // An empty list leaves before the permission is asked for, so it spends no wake.
  if (ids.length === 0) return ids;
  // Asking spends one of the caller's wakes, whatever becomes of the send, so it comes after the cheaper test.
  const refused = ids.includes(context.actorId) || !core.actors.allows(context, "channel.wake", channelId, true);
  if (refused) throw plainError("channel_denied");
  return ids;
}

/**
 * Sends to the one other actor of a direct channel. A wake isn't handled by `wakeMember` here but
 * becomes a queued execution of the message itself.
 */
function sendToPeer(
  core: CollaborationCore,
  context: ActorContext,
  peerId: string,
  key: unknown,
  { body, replyTo, wakeIds }: Pick<ChannelSend, "body" | "replyTo" | "wakeIds">,
  attachment?: ChannelAttachment,
): SendResult {
  // The peer is the sole actor that can be woken here, so a single foreign id refuses the whole
  // send.
  if (!core.admittedActor(peerId) || wakeIds.some((id) => id !== peerId)) throw plainError("channel_denied");
  // Absent options are left out altogether: spreading `false` adds no property, whereas an
  // explicit null execution would be refused by `send`.
  const direct = {
    targetActorId: peerId,
    content: body,
    idempotencyKey: key,
    ...(replyTo !== null && { replyTo }),
    ...(wakeIds.length > 0 && { execution: { mode: "queue" } }),
  };
  return send(core, context, direct, attachment);
}

function sendToGroup(core: CollaborationCore, context: ActorContext, key: unknown, message: ChannelSend): SendResult {
  const { channelId, body, replyTo, wakeIds, mentions, image } = message;
  // The payload tells a repeat from a different send under the same key. Optional parts are
  // appended at the end when present, so a plain text keeps its five items. An empty mention list
  // is still truthy and adds ["mentions", []], which sets it apart from no list at all.
  const payload: unknown[] = ["channel", channelId, body, replyTo, wakeIds];
  if (mentions) payload.push(["mentions", mentions]);
  if (image) payload.push(sha256Hex(image.bytes));
  const sent = dedupe(core, context, key, payload, () => {
    const messageId = storeGroupMessage(core, context, message);
    enqueueChannelDelivery(core.database, core.service, context, channelId, messageId, body, image);
    // The hook is told of messages that wake nobody and came without a mention list; even an empty
    // list keeps it from being called.
    if (wakeIds.length === 0 && !mentions) {
      callExtensionHook("nativeMessage", core.service, core.database, context, channelId, messageId, body);
    }
    for (const actorId of wakeIds) wakeMember(core, context, actorId, { channelId, messageId, body });
    return { messageId, requestId: null };
  });
  // A replay has added nothing to the channel, so listeners aren't told again.
  if (!sent.replayed) core.channels.changed({ channelId });
  return sent;
}

/**
 * Does its checks before its first insert, so a refused reply or mention throws while nothing of
 * the message has been written.
 */
function storeGroupMessage(core: CollaborationCore, context: ActorContext, message: ChannelSend): string {
  const { channelId, body, replyTo, wakeIds, mentions } = message;
  core.channels.assertWritable(context, channelId);
  // An unknown message yields undefined, which differs from the channel id too, so a missing
  // target and one in another channel are refused alike.
  if (replyTo !== null && core.channels.storedMessage(replyTo)?.channel_id !== channelId) {
    throw plainError("channel_denied");
  }
  const admitted = admitChannelMentions(core.channels, channelId, body, mentions ?? []);
  const mentionedBots = admitted.filter((mention) => mention.actorKind === "session").map(({ actorId }) => actorId);
  // Once a mention list is submitted, the woken actors must be among its admitted mentions of kind
  // "session". Waking one bot with an empty list therefore fails, while waking it with no list
  // passes this line.
  if (mentions && !wakeIds.every((id) => mentionedBots.includes(id))) throw plainError("invalid_channel_mentions");
  const messageId = insertGroupMessage(core, context, channelId, body, replyTo);
  persistChannelMentions(core.database, messageId, admitted);
  return messageId;
}

/** Sends a file. A picture without a caption becomes an image of a group, which its readers see at once. */
export function sendAttachment(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  key: unknown,
  attachment: unknown,
  caption?: unknown,
): ChannelMessageView {
  if (!validChannelAttachment(attachment)) throw plainError("invalid_input");
  const { name, type, bytes } = attachment;
  const peerId = core.channels.directPeer(context, channelId);
  core.channels.assertWritable(context, channelId);
  // An empty caption counts as none, so it doesn't keep a picture from taking the image path.
  const description = caption === undefined || caption === "" ? null : text(caption, MAX_CAPTION);
  // `sendChannel` stores the picture and announces the change itself, hence the early return.
  if (peerId === null && description === null && channelImageType(bytes) === type) {
    return sendChannel(core, context, channelId, key, "", undefined, undefined, { type, bytes });
  }

  // A channel with an active source takes a file if the extension answers exactly `true`; any
  // other answer refuses it. Images returned above don't come this far.
  const mirror = activeSource(core.database, channelId);
  if (mirror && callExtensionHook("channelFiles", mirror.source) !== true)
    throw plainError("channel_files_unavailable");
  const declaresPicture = type === "image/png" || type === "image/jpeg";
  if (declaresPicture && channelImageType(bytes.subarray(0, SIGNATURE_BYTES)) !== type)
    throw plainError("invalid_input");
  // Without a caption the name stands in as text: "plan.txt" becomes "[Attachment: plan.txt]".
  const body = description ?? `[Attachment: ${name}]`;
  const sent =
    peerId === null
      ? sendFileToGroup(core, context, channelId, key, body, attachment)
      : sendToPeer(core, context, peerId, key, { body, replyTo: null, wakeIds: [] }, attachment);
  if (!sent.replayed) core.channels.changed({ channelId });
  return messageView(core, context, sent);
}

/** A file larger than an image may be is told by its signature all the same. */
const SIGNATURE_BYTES = 16;

function sendFileToGroup(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  key: unknown,
  body: string,
  file: ChannelAttachment,
): SendResult {
  // The leading "attachment" keeps this payload apart from the "channel" one, and the digest keeps
  // two files of the same name apart, so neither passes for a repeat of the other.
  const payload = ["attachment", channelId, body, file.name, file.type, sha256Hex(file.bytes)];
  return dedupe(core, context, key, payload, () => {
    core.channels.assertWritable(context, channelId);
    const messageId = insertGroupMessage(core, context, channelId, body, null);
    storeFile(core.database, messageId, file);
    enqueueChannelDelivery(core.database, core.service, context, channelId, messageId, body);
    return { messageId, requestId: null };
  });
}

/** What the caller sent into a channel under a key, or null. */
export function channelDelivery(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  key: unknown,
): ChannelMessageView | null {
  core.channels.assertReadable(context, channelId);
  // Keys belong to the actor and not to a channel, so the message found may lie elsewhere. A key
  // first used in channel A gives null when asked about in channel B, by the comparison below.
  const messageId = sendOf(core, context.actorId, text(key, 128))?.messageId;
  const stored = messageId && core.channels.storedMessage(messageId);
  return stored && stored.channel_id === channelId ? core.channels.message(context, stored) : null;
}

/**
 * Addresses the message to the channel itself, as both place and target, and stores the author's
 * display name along with it.
 */
function insertGroupMessage(
  core: CollaborationCore,
  context: ActorContext,
  channelId: string,
  content: string,
  replyTo: string | null,
): string {
  return insertActorMessage(core.database, {
    channelId,
    authorId: context.actorId,
    targetId: channelId,
    targetKind: "channel",
    content,
    replyTo,
    createdAt: core.now(),
    authorDisplayName: core.actors.get(context.actorId)?.displayName,
  });
}

/**
 * Reads the row back from storage, so a replay shows the message stored the first time. The
 * assertions rest on the send having stored one; a result with a null `messageId` must not be
 * passed in.
 */
function messageView(core: CollaborationCore, context: ActorContext, sent: SendResult): ChannelMessageView {
  return core.channels.message(context, core.channels.storedMessage(sent.messageId!)!);
}
