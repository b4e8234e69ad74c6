import { decodeBase64, encodeBase64 } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/text-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { codeError } from "../collaboration/core/fields.ts";
import type { ChannelCore } from "./channel-core.ts";
import type { AttachmentChunk, ChannelFile, ChannelImage } from "./channel-records.ts";

const CHUNK_BYTES = 65_536;
const KEPT_FOR_MS = 5_000;

export interface FileChunk {
  readonly name: string;
  readonly type: string;
  /** Bytes of the whole file. An offset up to it is valid; what lies beyond is the caller's to refuse. */
  readonly size: number;
  /** Owns its memory, so that it crosses a port without the rest of the file. */
  readonly bytes: Uint8Array;
  readonly nextOffset: number;
}

/** At most 64 KiB of the file that a message carries, or null when it carries none. */
export function fileChunk(db: SqlDatabase, messageId: string, offset: number): FileChunk | null {
  const file = recentFile(db, messageId);
  if (!file) return null;
  const chunk = chunkOf(file, offset);
  return { ...chunk, bytes: chunk.bytes.slice() };
}

/** Attaches a file to a message, in the transaction that stores the message. */
export function storeFile(db: SqlDatabase, messageId: string, { name, type, bytes }: ChannelFile): void {
  preparedOnce(db, "INSERT INTO actor_channel_attachments (message_id, name, mime, bytes) VALUES (?, ?, ?, ?)").run(
    messageId,
    name,
    type,
    bytes,
  );
}

/** The bytes of a text in the one standard form: padded, and without any foreign character. */
export function canonicalBase64(text: unknown, maxLength: number): Uint8Array | null {
  if (typeof text !== "string" || text.length > maxLength) return null;
  const bytes = decodeBase64(text);
  return encodeBase64(bytes) === text ? bytes : null;
}

export function attachmentChunk(
  core: ChannelCore,
  context: ActorContext,
  id: string,
  sequence: unknown,
  offset: unknown,
): AttachmentChunk | null {
  const messageId = readableMessage(core, context, id, sequence);
  if (!isWholeNumber(offset)) throw codeError("invalid_input");
  const file = messageId && (recentFile(core.db, messageId) ?? imageFile(core.db, messageId));
  if (!file) return null;
  const { name, type, size, bytes, nextOffset } = chunkOf(file, offset);
  if (offset > size) throw codeError("invalid_input");
  return { name, type, size, base64: encodeBase64(bytes), nextOffset };
}

export function attachment(
  core: ChannelCore,
  context: ActorContext,
  id: string,
  sequence: unknown,
): ChannelFile | null {
  const messageId = readableMessage(core, context, id, sequence);
  return messageId ? storedFile(core.db, messageId) : null;
}

export function image(core: ChannelCore, context: ActorContext, id: string, sequence: unknown): ChannelImage | null {
  const messageId = readableMessage(core, context, id, sequence);
  return messageId ? readyImage(core.db, messageId) : null;
}

/** The message at a sequence of a channel that the context may read; none is no error. */
function readableMessage(core: ChannelCore, context: ActorContext, id: string, sequence: unknown): string | null {
  core.assertReadable(context, id);
  if (!isWholeNumber(sequence, 1)) throw codeError("invalid_input");
  const message = core
    .sql<{ id: string }>("SELECT id FROM actor_messages WHERE channel_id = ? AND seq = ?")
    .get(id, sequence);
  return message?.id ?? null;
}

let recent: { readonly db: SqlDatabase; readonly messageId: string; readonly file: ChannelFile } | undefined;
const forgetLater = setTimeout(() => {
  recent = undefined;
}, KEPT_FOR_MS).unref();

/**
 * Files are read in chunks, and SQLite loads the whole file for each. Files never change, so the last one is kept for
 * a few seconds.
 */
function recentFile(db: SqlDatabase, messageId: string): ChannelFile | null {
  if (recent?.db !== db || recent.messageId !== messageId) {
    const file = storedFile(db, messageId);
    if (!file) return null;
    recent = { db, messageId, file };
  }
  forgetLater.refresh();
  return recent.file;
}

function imageFile(db: SqlDatabase, messageId: string): ChannelFile | null {
  const picture = readyImage(db, messageId);
  return picture && { name: "image", ...picture };
}

function storedFile(db: SqlDatabase, messageId: string): ChannelFile | null {
  const file = preparedOnce<ChannelFile>(
    db,
    "SELECT name, mime AS type, bytes FROM actor_channel_attachments WHERE message_id = ?",
  ).get(messageId);
  return file ?? null;
}

function readyImage(db: SqlDatabase, messageId: string): ChannelImage | null {
  const picture = preparedOnce<ChannelImage>(
    db,
    "SELECT mime AS type, bytes FROM actor_channel_images WHERE message_id = ? AND state = 'ready'",
  ).get(messageId);
  return picture ?? null;
}

/** Its bytes are a view of the whole file. */
function chunkOf({ name, type, bytes }: ChannelFile, offset: number): FileChunk {
  const chunk = bytes.subarray(offset, offset + CHUNK_BYTES);
  return { name, type, size: bytes.length, bytes: chunk, nextOffset: offset + chunk.length };
}
