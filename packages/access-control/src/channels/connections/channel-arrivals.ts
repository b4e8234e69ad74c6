import { sha256Hex } from "@quillmoor/encoding/digests";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { codedError, plainError } from "../../ledger/fields.ts";
import { insertActorMessage } from "../../ledger/ledger-writes.ts";
import { callExtensionHook } from "../communication-extension.ts";
import { externalAuthorId } from "../message-views.ts";
import { type ConnectionCommand, type SourceRow, validText } from "./connection-command.ts";

const MAX_NAME = 256;
const MAX_TEXT = 16_384;

/** One outside message as its connection offers it. What else it holds is the extension's. */
export interface ChannelArrival {
  readonly source: string;
  /** The message's id in the outside service. */
  readonly id: string;
  readonly author: string;
  /** Known by the author's name alone when absent. */
  readonly sender?: { readonly id: string; readonly displayName: string };
  readonly at: number;
  readonly text: string;
  /** The outside id of an image, under which the connection fetches it later. */
  readonly mediaId?: string;
  /** Tells the image from others where its id changes. */
  readonly mediaIdentity?: string;
}

/** Stores an outside message in the group that its source mirrors: once, however often it is offered. */
export function ingest(command: ConnectionCommand): { messageId: string } {
  const source = command.currentSource();
  const offered = arrivalFrom(command, source);
  const { id, sender, at, mediaId } = offered;
  validText(sender.displayName, MAX_NAME);
  assertContent(offered, source);
  // SQLite would store half a surrogate pair as another character, and the stored text has to match the fingerprint.
  const arrival = { ...offered, text: offered.text.toWellFormed() };

  const earlier = storedArrival(command, source.source, id);
  const fingerprint = fingerprintOf(arrival, sender.id);
  if (earlier) return { messageId: sameArrival(earlier, fingerprint).messageId };

  const authorId = externalAuthorId(source.source, sender.id);
  const messageId = insertActorMessage(command.database, {
    channelId: source.channel_id,
    authorId,
    targetId: source.channel_id,
    targetKind: "channel",
    content: arrival.text,
    createdAt: at,
    authorDisplayName: sender.displayName,
  });
  command
    .sql(`
      INSERT INTO actor_channel_external_messages (message_id, source, external_id, sender_id, fingerprint)
      VALUES (?, ?, ?, ?, ?)`)
    .run(messageId, source.source, id, authorId, fingerprint);
  if (mediaId !== undefined) {
    command
      .sql("INSERT INTO actor_channel_images (message_id, source, media_id, state) VALUES (?, ?, ?, 'pending')")
      .run(messageId, source.source, mediaId);
  }
  callExtensionHook("arrival", command.service, command.database, arrival, source, messageId);
  command.note(source.channel_id);
  return { messageId };
}

/** The message that an arrival became, if it was ingested before. Its text may differ: the stored one counts. */
export function received(command: ConnectionCommand): { messageId: string; text: string } | null {
  const source = ownedSource(command);
  if (!command.service.channels.isActive(source.channel_id)) throw plainError("invalid_input");
  const arrival = arrivalFrom(command, source);
  const earlier = storedArrival(command, source.source, arrival.id);
  if (!earlier) return null;
  const { messageId, text } = earlier;
  sameArrival(earlier, fingerprintOf({ ...arrival, text }, arrival.sender.id));
  return { messageId, text };
}

/** Messages that came through the source, by a part of their text. */
export function externalHistory(command: ConnectionCommand): ExternalMessage[] {
  const { source } = ownedSource(command);
  const { after, query } = command.params;
  if (!isWholeNumber(after)) throw plainError("invalid_input");
  return command
    .sql<ExternalMessage>(`
      SELECT outside.external_id AS externalId, message.id AS messageId, message.content, message.seq
      FROM actor_channel_external_messages AS outside JOIN actor_messages AS message ON message.id = outside.message_id
      WHERE outside.source = ? AND message.seq > ? AND instr(message.content, ?) > 0
      ORDER BY message.seq LIMIT 32`)
    .all(source, after, validText(query, MAX_NAME));
}

interface ExternalMessage {
  readonly externalId: string;
  readonly messageId: string;
  readonly content: string;
  readonly seq: number;
}

interface StoredArrival {
  readonly messageId: string;
  readonly text: string;
  readonly fingerprint: string;
}

type OfferedArrival = ChannelArrival & Required<Pick<ChannelArrival, "sender">>;

/** For reads, which ask for no run of the connection. */
function ownedSource(command: ConnectionCommand): SourceRow {
  const source = command.source(validText(command.params.source));
  if (source?.active !== 1 || source.connection_id !== command.connectionId) throw plainError("invalid_input");
  return source;
}

/** Checks what every command needs of an arrival; its text and images are left to `assertContent`. */
function arrivalFrom({ params }: ConnectionCommand, { source }: SourceRow): OfferedArrival {
  const arrival: ChannelArrival = Object(params.arrival);
  if (arrival.source !== source || !isWholeNumber(arrival.at)) throw plainError("invalid_input");
  validText(arrival.id, MAX_NAME);
  const author = validText(arrival.author, MAX_NAME);
  const sender = arrival.sender ?? { id: author, displayName: author };
  validText(sender.id);
  return { ...arrival, sender };
}

function assertContent({ text, mediaId, mediaIdentity }: ChannelArrival, { images }: SourceRow): void {
  if (mediaId === undefined) {
    validText(text, MAX_TEXT);
    if (mediaIdentity !== undefined) throw plainError("invalid_input");
    return;
  }
  validText(mediaId);
  if (images !== 1) throw plainError("channel_images_unavailable");
  if (!isText(text, { max: MAX_TEXT, empty: true })) throw plainError("invalid_input");
  if (mediaIdentity !== undefined) validText(mediaIdentity);
}

function storedArrival(command: ConnectionCommand, source: string, externalId: string): StoredArrival | undefined {
  return command
    .sql<StoredArrival>(`
      SELECT message.id AS messageId, message.content AS text, outside.fingerprint
      FROM actor_channel_external_messages AS outside JOIN actor_messages AS message ON message.id = outside.message_id
      WHERE outside.source = ? AND outside.external_id = ?`)
    .get(source, externalId);
}

function fingerprintOf(arrival: ChannelArrival, senderId: string): string {
  const { text, at, mediaId, mediaIdentity } = arrival;
  const extra = callExtensionHook("fingerprint", arrival) ?? [];
  return sha256Hex(JSON.stringify([senderId, text, at, mediaIdentity ?? mediaId ?? null, ...extra]));
}

/** One id stands for one message: other content under it is refused. */
function sameArrival(earlier: StoredArrival, fingerprint: string): StoredArrival {
  if (earlier.fingerprint !== fingerprint) throw codedError("idempotency_conflict");
  return earlier;
}
