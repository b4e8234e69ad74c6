/*
 * Lets a calling assistant page through its exchange with its owner, fetch pieces of the files
 * sent to it and answer. Each function first checks the shape of its parameters and then goes
 * through `callingBot`, which refuses any caller whose credential isn't the current one. The
 * owner's id comes from the row found there and not from the request, so a caller can't pick
 * another partner.
 */
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { type FilePiece, filePiece } from "../channels/channel-files.ts";
import { invalidInput, parameters } from "../ledger/fields.ts";
import type { SendResult } from "../ledger/sends.ts";
import type { AssistantCore } from "./assistant-core.ts";
import { bounded, fail } from "./assistant-input.ts";
import type { OwnMessage } from "./assistant-records.ts";
import { callingBot } from "./bot-authority.ts";

// An assistant on the line with its owner

const PAGE_SIZE = 50;

/** What the two wrote to each other after a sequence number, oldest first. */
export function ownMessages(core: AssistantCore, context: ActorContext, params: unknown): OwnMessage[] {
  const { after } = parameters(params, ["after"]);
  const { ownerId, actorId } = callingBot(core, context);
  // Checked after `callingBot`, so a caller that isn't an assistant in service is denied whatever
  // it sent.
  if (!isWholeNumber(after)) invalidInput();
  const messages = core.service.messages(context, ownerId, after, PAGE_SIZE);
  const messageIds = messages.map(({ id }) => id);
  const crewMessages = core.service.crewOwnedMessages(actorId, messageIds);
  // The ids travel as one JSON array that `json_each` unfolds, so a page of any size needs a
  // single parameter and an empty one finds no rows. Only the length of the bytes is selected, not
  // the content.
  const files = new Map(
    core
      .sql<{ id: string; name: string; type: string; size: number }>(`
        SELECT message_id AS id, name, mime AS type, length(bytes) AS size FROM actor_channel_attachments
        WHERE message_id IN (SELECT value FROM json_each(?))`)
      .all(JSON.stringify(messageIds))
      .map(({ id, ...file }) => [id, file]),
  );
  return messages.map((message) => ({
    ...message,
    crewWork: crewMessages.has(message.id),
    attachment: files.get(message.id) ?? null,
  }));
}

/** A piece of a file that the owner sent to the assistant directly. */
export function attachment(core: AssistantCore, context: ActorContext, params: unknown): FilePiece | null {
  const input = parameters(params, ["messageId", "offset"]);
  const { ownerId, actorId } = callingBot(core, context);
  const messageId = bounded(input.messageId);
  // All three conditions count: a message that the assistant wrote, or that someone else sent,
  // finds no row.
  const ownersMessage = core
    .sql<{ id: string }>("SELECT id FROM actor_messages WHERE id = ? AND author_id = ? AND target_id = ?")
    .get(messageId, ownerId, actorId);
  // Refuses an invalid offset first, whatever the message.
  const piece = filePiece(core.database, ownersMessage?.id ?? null, input.offset ?? 0);
  return ownersMessage ? piece : fail();
}

/**
 * The caller's `id` becomes the idempotency key, so a retry has to carry the same one.
 */
export function reply(core: AssistantCore, context: ActorContext, params: unknown): SendResult {
  const { id, text } = parameters(params, ["id", "text"]);
  const { ownerId } = callingBot(core, context);
  return core.service.send(context, { targetActorId: ownerId, content: text, idempotencyKey: id });
}
