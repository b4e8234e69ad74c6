/*
 * Writes direct messages between two actors and asks actors to work on messages. Sends and work
 * requests check the body and the caller's permissions first, then write inside the callback of
 * `dedupe`, so a repeated idempotency key gets the earlier result without a second write.
 * Listeners are told after `dedupe` has returned, and not for a replay. Opening a channel without
 * a message takes no key; there `registerDirect` tells whether anything is new.
 */
import { type ChannelAttachment, validChannelAttachment } from "@quillmoor/appserver-protocol/channel-attachments";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { storeFile } from "../../channels/channel-files.ts";
import type { ChannelSummary } from "../../channels/channel-records.ts";
import type { CrewPass } from "../../crews/crew-records.ts";
import { CollaborationError, fields, MAX_CONTENT, plainError, text } from "../../ledger/fields.ts";
import { actorChannelId, insertActorMessage } from "../../ledger/ledger-writes.ts";
import type { SendResult } from "../../ledger/sends.ts";
import { requireAction } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { createRequest, executionIntent, MAX_INPUTS } from "../core/execution-requests.ts";
import { message } from "../core/request-lookups.ts";
import { dedupe } from "../core/send-keys.ts";

const SEND_FIELDS = ["targetActorId", "content", "replyTo", "idempotencyKey", "execution"];
const REQUEST_FIELDS = ["targetActorId", "messageIds", "execution", "idempotencyKey"];

/** Writes a message to another actor and, with an execution intent, asks the actor to work on it. */
export function send(
  core: CollaborationCore,
  context: ActorContext,
  body: unknown,
  attachment?: ChannelAttachment,
  pass?: CrewPass,
): SendResult {
  const submitted = fields(body, SEND_FIELDS);
  if (attachment !== undefined && !validChannelAttachment(attachment)) throw plainError("invalid_input");
  const targetActorId = text(submitted.targetActorId);
  const content = text(submitted.content, MAX_CONTENT);
  const replyTo = submitted.replyTo === undefined ? null : text(submitted.replyTo);
  // The pass counts for writing the message only. The check of the execution mode below is made
  // without it, so a pass alone does not settle whether the target may be set to work.
  requireAction(core, context, targetActorId, "message.send", pass);
  const intent = submitted.execution === undefined ? null : executionIntent(submitted.execution);
  if (intent) requireAction(core, context, targetActorId, `execution.${intent.mode}`);
  // The id follows from the two actor ids, so the reply can be checked before the channel is
  // registered.
  const channelId = actorChannelId(context.actorId, targetActorId);
  // A lookup that finds nothing gives undefined here, which differs from the channel id as well.
  // An unknown message and one from another conversation therefore get the same 403.
  if (replyTo !== null && message(core, replyTo)?.channel_id !== channelId) {
    throw new CollaborationError(403, "reply_not_visible");
  }

  let opened = false;
  // The payload has five entries, or eight with an attachment: its name, type and digest stand in
  // for the bytes. The intent is part of it, so the same text with and without work gives
  // different payloads.
  const payload = ["message", targetActorId, content, replyTo, intent];
  if (attachment) payload.push(attachment.name, attachment.type, sha256Hex(attachment.bytes));
  const result = dedupe(core, context, submitted.idempotencyKey, payload, () => {
    // The channel is registered before the message is stored, and the message before the steps
    // that need its id.
    opened = core.channels.registerDirect(channelId, context.actorId, targetActorId);
    const messageId = storeDirectMessage(core, context, { channelId, targetActorId, content, replyTo, attachment });
    // A message sent with a pass does not reach the crew's work from here.
    if (!pass) informCrew(core, context, targetActorId, messageId, replyTo);
    const requestId = intent && createRequest(core, context, targetActorId, [messageId], intent);
    return { messageId, requestId };
  });
  // `directory` is true just for the send that opened the channel; later messages in it announce
  // the channel alone.
  if (!result.replayed) core.channels.changed({ channelId, directory: opened });
  return result;
}

/** Asks an actor to work on messages that both sides already know. */
export function request(core: CollaborationCore, context: ActorContext, body: unknown): SendResult {
  const submitted = fields(body, REQUEST_FIELDS);
  const targetActorId = text(submitted.targetActorId);
  const messageIds = inputIds(submitted.messageIds);
  const intent = executionIntent(submitted.execution);
  requireAction(core, context, targetActorId, `execution.${intent.mode}`);
  const inputs = messageIds.map((id) => message(core, id));
  // One message from a group refuses the whole request. An id without a message passes this test
  // and goes on to `createRequest`.
  if (inputs.some((input) => input?.target_kind === "channel")) throw new CollaborationError(403, "input_not_visible");

  const payload = ["execution", targetActorId, messageIds, intent];
  const result = dedupe(core, context, submitted.idempotencyKey, payload, () => {
    return { messageId: null, requestId: createRequest(core, context, targetActorId, messageIds, intent) };
  });
  if (result.replayed) return result;
  const direct = inputs.filter((input) => input?.target_kind === "actor");
  // Each conversation is announced once, however many inputs it holds: two messages of one channel
  // and one of another give two announcements. The filter above lets only found messages through,
  // which is what makes `input!` hold.
  for (const channelId of new Set(direct.map((input) => input!.channel_id))) core.channels.changed({ channelId });
  return result;
}

export function openChannelDirect(
  core: CollaborationCore,
  context: ActorContext,
  targetActorId: unknown,
): ChannelSummary {
  const target = text(targetActorId);
  requireAction(core, context, target, "message.send");
  // Nobody opens a conversation with themselves, and both sides must be admitted actors.
  if (target === context.actorId || !core.admittedActor(context.actorId) || !core.admittedActor(target)) {
    throw plainError("channel_denied");
  }
  const channelId = actorChannelId(context.actorId, target);
  const opened = core.channels.registerDirect(channelId, context.actorId, target);
  // Opening a channel that exists already is no error: nothing is announced, and the summary is
  // returned all the same.
  if (opened) core.channels.changed({ channelId, directory: true });
  return core.channels.get(context, channelId);
}

interface DirectMessage {
  readonly channelId: string;
  readonly targetActorId: string;
  readonly content: string;
  readonly replyTo: string | null;
  readonly attachment: ChannelAttachment | undefined;
}

function storeDirectMessage(core: CollaborationCore, context: ActorContext, direct: DirectMessage): string {
  // Read once, so that the message and its delivery carry the same time.
  const at = core.now();
  const messageId = insertActorMessage(core.database, {
    channelId: direct.channelId,
    authorId: context.actorId,
    targetId: direct.targetActorId,
    targetKind: "actor",
    content: direct.content,
    replyTo: direct.replyTo,
    createdAt: at,
    authorDisplayName: core.actors.get(context.actorId)?.displayName,
  });
  // The file is stored under the message id, so the message has to be inserted first.
  if (direct.attachment) storeFile(core.database, messageId, direct.attachment);
  core
    .sql("INSERT INTO actor_deliveries (message_id, receiver_id, state, received_at) VALUES (?, ?, 'received', ?)")
    .run(messageId, direct.targetActorId, at);
  return messageId;
}

/** A message to a bot of a crew answers what the bot has asked, or opens work for it. */
function informCrew(
  core: CollaborationCore,
  context: ActorContext,
  targetActorId: string,
  messageId: string,
  replyTo: string | null,
): void {
  const work = core.attached.crew?.work;
  // An answer to an open question comes first and ends here. Only a message that answers none
  // opens new work, so one message never does both.
  if (!work || work.answerOpenQuestion(context, targetActorId, messageId, replyTo)) return;
  work.openForDirect(context, targetActorId, messageId);
}

function inputIds(value: unknown): string[] {
  // Accepts 1 to `MAX_INPUTS` ids. Order and duplicates stay as the caller gave them.
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_INPUTS) {
    throw new CollaborationError(400, "invalid_inputs");
  }
  return value.map((id) => text(id));
}
