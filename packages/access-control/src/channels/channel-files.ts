import { CHANNEL_ATTACHMENT_LIMIT } from "@quillmoor/appserver-protocol/channel-attachments";
import { decodeBase64, encodeBase64 } from "@quillmoor/encoding/digests";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { invalidInput, plainError } from "../ledger/fields.ts";
import type { ChannelCore } from "./channel-core.ts";
import type { AttachmentChunk, ChannelFile, ChannelImage } from "./channel-records.ts";

/** The longest text that goes with a file. */
export const MAX_CAPTION = 4096;

const CHUNK_BYTES = 65_536;
const KEPT_FOR_MS = 5_000;
const KEPT_FILES = 8;
const KEPT_BYTES = 64 * 1024 * 1024;

/** A chunk as bots get it, who read files outside channels. */
export interface FilePiece {
  readonly name: string;
  readonly type: string;
  /** Bytes of the whole file. */
  readonly size: number;
  /** The offset of the following piece; null after the last one. */
  readonly next: number | null;
  readonly base64: string;
}

/** Checks the offset as its client sent it. Without a message there is no file. */
export function filePiece(database: SqlDatabase, messageId: string | null, offset: unknown = 0): FilePiece | null {
  if (!isWholeNumber(offset, 0, CHANNEL_ATTACHMENT_LIMIT)) invalidInput();
  const file = messageId === null ? null : recentFile(database, messageId);
  if (!file) return null;
  const { nextOffset, ...piece } = chunkOf(file, offset);
  if (offset > piece.size) invalidInput();
  return { ...piece, next: nextOffset < piece.size ? nextOffset : null };
}

/** A chunk for an outside connection. */
export interface FileBytes extends Omit<AttachmentChunk, "base64"> {
  /** With a buffer of their own: a view would take the whole file along to another thread. */
  readonly bytes: Uint8Array;
}

/** Null without a file, and past its end. */
export function fileBytes(database: SqlDatabase, messageId: string, offset: number): FileBytes | null {
  const file = recentFile(database, messageId);
  if (!file || offset > file.bytes.length) return null;
  const bytes = file.bytes.slice(offset, offset + CHUNK_BYTES);
  return { name: file.name, type: file.type, size: file.bytes.length, bytes, nextOffset: offset + bytes.length };
}

/** Attaches a file to a message, in the transaction that stores the message. */
export function storeFile(database: SqlDatabase, messageId: string, { name, type, bytes }: ChannelFile): void {
  preparedOnce(
    database,
    "INSERT INTO actor_channel_attachments (message_id, name, mime, bytes) VALUES (?, ?, ?, ?)",
  ).run(messageId, name, type, bytes);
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
  if (!isWholeNumber(offset)) throw plainError("invalid_input");
  const file = messageId && (recentFile(core.database, messageId) ?? recentFile(core.database, messageId, imageFile));
  if (!file) return null;
  const chunk = chunkOf(file, offset);
  if (offset > chunk.size) throw plainError("invalid_input");
  return chunk;
}

export function attachment(
  core: ChannelCore,
  context: ActorContext,
  id: string,
  sequence: unknown,
): ChannelFile | null {
  const messageId = readableMessage(core, context, id, sequence);
  return messageId ? storedFile(core.database, messageId) : null;
}

export function image(core: ChannelCore, context: ActorContext, id: string, sequence: unknown): ChannelImage | null {
  const messageId = readableMessage(core, context, id, sequence);
  return messageId ? readyImage(core.database, messageId) : null;
}

/** The message at a sequence of a channel that the context may read; none is no error. */
function readableMessage(core: ChannelCore, context: ActorContext, id: string, sequence: unknown): string | null {
  core.assertReadable(context, id);
  if (!isWholeNumber(sequence, 1)) throw plainError("invalid_input");
  const message = core
    .sql<{ id: string }>("SELECT id FROM actor_messages WHERE channel_id = ? AND seq = ?")
    .get(id, sequence);
  return message?.id ?? null;
}

type ReadFile = (database: SqlDatabase, messageId: string) => ChannelFile | null;

interface RecentFile {
  readonly database: SqlDatabase;
  readonly messageId: string;
  readonly read: ReadFile;
  readonly file: ChannelFile;
}

/** The last one read comes first. */
let recent: readonly RecentFile[] = [];
const forgetLater = setTimeout(() => {
  recent = [];
}, KEPT_FOR_MS).unref();

/**
 * Files are read in chunks, and SQLite loads the whole file for each. Files never change, so the last few are kept for
 * a few seconds.
 */
function recentFile(database: SqlDatabase, messageId: string, read: ReadFile = storedFile): ChannelFile | null {
  const isWanted = (kept: RecentFile) =>
    kept.database === database && kept.messageId === messageId && kept.read === read;
  const file = recent.find(isWanted)?.file ?? read(database, messageId);
  if (!file) return null;
  const others = recent.filter((kept) => !isWanted(kept)).slice(0, KEPT_FILES - 1);
  let bytes = file.bytes.length;
  const fitting = others.filter((kept) => {
    bytes += kept.file.bytes.length;
    return bytes <= KEPT_BYTES;
  });
  recent = [{ database, messageId, read, file }, ...fitting];
  forgetLater.refresh();
  return file;
}

function imageFile(database: SqlDatabase, messageId: string): ChannelFile | null {
  const picture = readyImage(database, messageId);
  return picture && { name: "image", ...picture };
}

function storedFile(database: SqlDatabase, messageId: string): ChannelFile | null {
  const file = preparedOnce<ChannelFile>(
    database,
    "SELECT name, mime AS type, bytes FROM actor_channel_attachments WHERE message_id = ?",
  ).get(messageId);
  return file ?? null;
}

function readyImage(database: SqlDatabase, messageId: string): ChannelImage | null {
  const picture = preparedOnce<ChannelImage>(
    database,
    "SELECT mime AS type, bytes FROM actor_channel_images WHERE message_id = ? AND state = 'ready'",
  ).get(messageId);
  return picture ?? null;
}

/** An offset up to the size is valid; what lies beyond is the caller's to refuse. */
function chunkOf({ name, type, bytes }: ChannelFile, offset: number): AttachmentChunk {
  const chunk = bytes.subarray(offset, offset + CHUNK_BYTES);
  return { name, type, size: bytes.length, base64: encodeBase64(chunk), nextOffset: offset + chunk.length };
}
