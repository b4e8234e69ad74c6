import type { ActorContext } from "@quillmoor/identity-core/types";
import { fields, invalidInput, text } from "../../ledger/fields.ts";
import type { CollaborationCore } from "../core/core.ts";
import { sendOf } from "../core/send-keys.ts";
import { sendChannel } from "./channel-sends.ts";
import { send } from "./direct-messages.ts";

/** Hands work to a bot with a message. If the work is refused, the command fails and the message goes with it. */
export function crewDispatch(
  core: CollaborationCore,
  context: ActorContext,
  body: unknown,
): { messageId: string; workId: string; work: unknown } {
  const submitted = fields(body, ["targetActorId", "content", "idempotencyKey", "parentWorkId"]);
  const { content, idempotencyKey, parentWorkId } = submitted;
  const targetActorId = text(submitted.targetActorId);
  const { messageId, replayed } = send(core, context, { targetActorId, content, idempotencyKey });
  // A member's message has opened its work on arrival. Under other work only a bot can open some, which is checked.
  const isOpened = replayed || parentWorkId === undefined;
  const { crewWork } = core;
  const workId =
    (isOpened ? crewWork.forMessage(messageId!) : null) ??
    crewWork.open(context, targetActorId, messageId!, parentWorkId);
  return { messageId: messageId!, workId, work: crewWork.view(context, workId) };
}

/** Says something under open work, where it began if both sides are still there. It opens none and spends no budget. */
export function crewMessage(core: CollaborationCore, context: ActorContext, body: unknown): { messageId: string } {
  const submitted = fields(body, ["workId", "targetActorId", "content", "idempotencyKey", "asks"]);
  const { workId, content, idempotencyKey, asks = false } = submitted;
  if (typeof asks !== "boolean" || typeof workId !== "string") invalidInput();
  const targetActorId = text(submitted.targetActorId);
  const { pass, recipientWorkId } = core.crewWork.route(context, workId, targetActorId);
  const origin = core.crewWork.originChannelMessage(workId);
  const isSharedOrigin =
    origin !== null &&
    core.channels.isMember(origin.channelId, context.actorId) &&
    core.channels.isMember(origin.channelId, targetActorId);
  // A repeat brings back a message that has its place in the filing order, or that was never meant for one.
  const isRepeat = sendOf(core, context.actorId, text(idempotencyKey, 128)) !== null;
  const messageId = isSharedOrigin
    ? sendChannel(core, context, origin.channelId, idempotencyKey, content, origin.messageId).messageId
    : send(core, context, { targetActorId, content, idempotencyKey }, undefined, pass).messageId!;
  if (recipientWorkId !== null && !isRepeat)
    core.crewWork.file(messageId, targetActorId, recipientWorkId, workId, asks);
  return { messageId };
}
