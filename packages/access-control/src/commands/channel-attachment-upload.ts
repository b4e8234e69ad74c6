import { CHANNEL_ATTACHMENT_LIMIT, validChannelAttachment } from "@quillmoor/appserver-protocol/channel-attachments";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { canSend } from "../channels/channel-directory.ts";
import { canonicalBase64, MAX_CAPTION } from "../channels/channel-files.ts";
import type { ChannelMessageView } from "../channels/channel-records.ts";
import type { Collaboration } from "../collaboration/collaboration.ts";
import { codedError } from "../ledger/fields.ts";

const PIECE_BYTES = 65_536;
const PIECE_BASE64 = 87_384;
/** What all uploads together may take up, by the sizes that they declare. */
const HELD_BYTES = 64 * 1024 * 1024;
const HELD_UPLOADS = 64;
const HELD_PER_ACTOR = 4;
const IDLE_MS = 15 * 60_000;

type PieceField = "channelId" | "clientMessageId" | "name" | "type" | "text" | "total" | "offset" | "base64";

/** One piece of a file, as a client sends it. */
export type SubmittedPiece = { readonly [Field in PieceField]?: unknown };

interface UploadProgress {
  readonly nextOffset: number;
  /** The message that carries the file, once the last piece has come. */
  readonly receipt?: ChannelMessageView;
}

/**
 * Takes one piece of a file and, with the last one, sends the file as a channel message. Pieces stay in memory, whatever
 * becomes of the command that brought them, so a piece may come again: it must be the same.
 */
export function receiveChannelAttachment(
  service: Collaboration,
  context: ActorContext,
  submitted: SubmittedPiece,
): UploadProgress {
  const piece = uploadPiece(submitted);
  const { channelId, clientMessageId, name, type, caption, total, offset } = piece;
  requireSendable(service, context, channelId);
  const uploads = uploadsOf(service);
  const now = service.now();
  dropIdle(uploads, now);
  uploads.keep();

  const key = JSON.stringify([context.actorId, context.generation, channelId, clientMessageId]);
  const upload = uploads.get(key) ?? startUpload(uploads, key, context.actorId, piece);
  if (upload.fingerprint !== fingerprintOf(piece)) throw refusal("idempotency_conflict");
  takePiece(upload, piece);
  upload.touched = now;
  const nextOffset = offset + piece.bytes.length;
  if (nextOffset !== total) return { nextOffset };

  const file = { name, type, bytes: upload.bytes };
  return { nextOffset, receipt: service.sendAttachment(context, channelId, clientMessageId, file, caption) };
}

interface Piece {
  readonly channelId: string;
  readonly clientMessageId: string;
  readonly name: string;
  readonly type: string;
  readonly caption: string | undefined;
  /** Bytes of the whole file. */
  readonly total: number;
  readonly offset: number;
  readonly bytes: Uint8Array;
}

interface ChannelUpload {
  readonly actorId: string;
  readonly fingerprint: string;
  readonly bytes: Uint8Array;
  /** Bytes received so far, without a gap. */
  offset: number;
  touched: number;
}

/** The uploads of one service. Without a timer, the last files would stay in memory until somebody sends another one. */
class Uploads extends Map<string, ChannelUpload> {
  readonly #forgetLater = setTimeout(() => this.clear(), IDLE_MS).unref();

  keep(): void {
    this.#forgetLater.refresh();
  }
}

const held = new WeakMap<Collaboration, Uploads>();

function uploadsOf(service: Collaboration): Uploads {
  const uploads = held.get(service) ?? new Uploads();
  held.set(service, uploads);
  return uploads;
}

function uploadPiece(submitted: SubmittedPiece): Piece {
  const { channelId, clientMessageId, name, type, text, total, offset, base64 } = submitted;
  const file = { name, type, bytes: new Uint8Array() };
  const bytes = canonicalBase64(base64, PIECE_BASE64);
  const valid =
    typeof channelId === "string" &&
    isText(clientMessageId, { max: 256 }) &&
    validChannelAttachment(file) &&
    (text === undefined || isText(text, { max: MAX_CAPTION, empty: true })) &&
    isWholeNumber(total, 0, CHANNEL_ATTACHMENT_LIMIT) &&
    isWholeNumber(offset) &&
    bytes !== null &&
    bytes.length <= PIECE_BYTES &&
    offset + bytes.length <= total &&
    (bytes.length > 0 || total === 0);
  if (!valid) throw refusal("invalid_input");
  return { channelId, clientMessageId, name: file.name, type: file.type, caption: text, total, offset, bytes };
}

function fingerprintOf({ channelId, clientMessageId, name, type, caption, total }: Piece): string {
  return JSON.stringify([channelId, clientMessageId, name, type, caption ?? null, total]);
}

function requireSendable({ channels }: Collaboration, context: ActorContext, channelId: string): void {
  channels.assertReadable(context, channelId);
  if (!canSend(channels, context, channels.channel(channelId)!)) throw refusal("channel_denied");
}

function dropIdle(uploads: Uploads, now: number): void {
  for (const [key, { touched }] of uploads) {
    if (now - touched > IDLE_MS) uploads.delete(key);
  }
}

function startUpload(uploads: Uploads, key: string, actorId: string, piece: Piece): ChannelUpload {
  if (piece.offset !== 0) throw refusal("channel_upload_expired");
  while (!hasRoom(uploads, actorId, piece.total)) dropOldestComplete(uploads);
  const upload: ChannelUpload = {
    actorId,
    fingerprint: fingerprintOf(piece),
    bytes: new Uint8Array(piece.total),
    offset: 0,
    touched: 0,
  };
  uploads.set(key, upload);
  return upload;
}

function hasRoom(uploads: Uploads, actorId: string, total: number): boolean {
  let [own, bytes] = [0, total];
  for (const upload of uploads.values()) {
    if (upload.actorId === actorId) own += 1;
    bytes += upload.bytes.length;
  }
  return uploads.size < HELD_UPLOADS && own < HELD_PER_ACTOR && bytes <= HELD_BYTES;
}

/** Uploads that are still receiving are never given up for others. A refused file goes like one that was sent. */
function dropOldestComplete(uploads: Uploads): void {
  let oldest: [string, ChannelUpload] | undefined;
  for (const entry of uploads) {
    const [, { offset, bytes, touched }] = entry;
    if (offset === bytes.length && (!oldest || touched < oldest[1].touched)) oldest = entry;
  }
  if (!oldest) throw refusal("channel_upload_capacity");
  uploads.delete(oldest[0]);
}

function takePiece(upload: ChannelUpload, { offset, bytes }: Piece): void {
  if (offset > upload.offset) throw refusal("channel_upload_offset");
  if (offset === upload.offset) {
    upload.bytes.set(bytes, offset);
    upload.offset += bytes.length;
    return;
  }
  const end = offset + bytes.length;
  const isRepeat = end <= upload.offset && Buffer.compare(upload.bytes.subarray(offset, end), bytes) === 0;
  if (!isRepeat) throw refusal("idempotency_conflict");
}

function refusal(code: string): Error {
  return codedError(code);
}
