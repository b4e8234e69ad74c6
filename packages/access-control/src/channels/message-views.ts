/*
 * Turns stored message rows into the views that one actor is shown. The ids of a page are written
 * once as a JSON list, from which details and requests are fetched for all rows together, while
 * quotes and mentions are gathered from the rows themselves. Each result is a map by message id,
 * and messageView joins its entries to one row, so the views keep the order of the rows. Names of
 * authors and of quoted authors both go through nameOf, which may put a linked human's name in
 * place of a stored one.
 */
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ChannelCore } from "./channel-core.ts";
import { avatar } from "./channel-directory.ts";
import { viewerMentions } from "./channel-mentions.ts";
import type {
  ChannelMention,
  ChannelMessageView,
  DeliveryState,
  OutsideSender,
  PresentationScope,
  StoredMessage,
} from "./channel-records.ts";
import { messageRequests } from "./message-requests.ts";

/**
 * Counted in UTF-16 units, as slice does. A quoted text of 300 units is cut to its first 240 with
 * no sign of the cut; a shorter one stays whole.
 */
const QUOTE_LENGTH = 240;

/**
 * Runs a page of one row, so a single message cannot come out differently from the same message in
 * a page. One row gives exactly one view, which is why the result is taken with `!`.
 */
export function message(
  core: ChannelCore,
  context: ActorContext,
  row: StoredMessage,
  scope?: PresentationScope,
): ChannelMessageView {
  return messageViews(core, context, [row], scope)[0]!;
}

/** Messages as one viewer sees them. A whole page costs one look at each table that says something about them. */
export function messageViews(
  core: ChannelCore,
  context: ActorContext,
  rows: readonly StoredMessage[],
  scope: PresentationScope = new Map(),
): ChannelMessageView[] {
  // Spares an empty page all the queries below.
  if (rows.length === 0) return [];
  const viewerId = context.actorId;
  // One bound text holds any number of ids; the queries unfold it with json_each, so their SQL
  // does not change with the size of the page.
  const messageIds = JSON.stringify(rows.map((row) => row.id));
  const details = messageDetails(core, messageIds);
  // Keyed by the id of the quoted message, unlike the other maps, which go by the ids on the page.
  // It is therefore read with reply_to.
  const quotes = quotedMessages(core, rows);
  const mentions = viewerMentions(core, rows, viewerId);
  const requests = messageRequests(core, messageIds, viewerId);
  // Details exist for each id because the page is the left side of all joins there. The other maps
  // may lack an entry, and the view then leaves that part out.
  return rows.map((row) =>
    messageView(core, viewerId, scope, row, {
      ...details.get(row.id)!,
      quote: quotes.get(row.reply_to ?? ""),
      mentions: mentions.get(row.id),
      requests: requests.get(row.id),
    }),
  );
}

/** The human who is known to be this outside sender. The link shows who is meant and grants nothing. */
export function linkedHuman(core: ChannelCore, sender: OutsideSender, scope: PresentationScope): string | null {
  // The host need not supply this lookup; without it no sender is linked.
  if (!core.humanForExternalSender) return null;
  try {
    const actorId = core.humanForExternalSender(sender, scope);
    // The answer is checked at run time as well as by type. An id counts only if isAvailable
    // accepts it and its record is of kind human.
    if (typeof actorId !== "string" || !core.isAvailable(actorId)) return null;
    return core.actors.get(actorId)?.kind === "human" ? actorId : null;
  } catch {
    // Without the link the sender is shown as a stranger: no view fails over it.
    return null;
  }
}

/** Under which id someone outside writes. The connection's own id for the sender stays with it. */
export function externalAuthorId(source: string, senderId: string): string {
  // Hashing the pair as JSON keeps the border between its parts: ["a","bc"] and ["ab","c"] give
  // different ids, though both would join to "abc".
  return `external:${sha256Hex(JSON.stringify([source, senderId]))}`;
}

/**
 * For a caller that has one message and no page details: it looks up the outside sender itself and
 * resolves any link with an empty scope.
 */
export function authorName(
  core: ChannelCore,
  messageId: string,
  row: Pick<StoredMessage, "author_id" | "author_display_name">,
): string {
  const sender = core
    .sql<OutsideSender>(
      "SELECT source, sender_id AS senderId FROM actor_channel_external_messages WHERE message_id = ?",
    )
    .get(messageId);
  return nameOf(core, row, sender ?? null, new Map());
}

interface MessageDetails {
  readonly sender: OutsideSender | null;
  /**
   * Null when the message has no outbox row, which ownStatus reads as delivered.
   */
  readonly outboxState: "queued" | DeliveryState | null;
  readonly attachment: ChannelMessageView["attachment"] | null;
  readonly image: ChannelMessageView["image"] | null;
  /**
   * Null when no change is recorded; the view then has no revision key.
   */
  readonly revision: number | null;
}

interface Quote {
  /**
   * Kept so that messageView can compare it with the channel of the reply.
   */
  readonly channelId: string;
  readonly author: Pick<StoredMessage, "author_id" | "author_display_name">;
  readonly sender: OutsideSender | null;
  readonly content: string;
}

interface MessageSurroundings extends MessageDetails {
  readonly quote: Quote | undefined;
  readonly mentions: readonly ChannelMention[] | undefined;
  readonly requests: ChannelMessageView["executionRequests"];
}

/**
 * Optional facts are spread in only when known, so a missing one leaves no key at all instead of a
 * key that holds undefined.
 */
function messageView(
  core: ChannelCore,
  viewerId: string,
  scope: PresentationScope,
  row: StoredMessage,
  known: MessageSurroundings,
): ChannelMessageView {
  const author = nameOf(core, row, known.sender, scope);
  // A quote from another channel is dropped, so its author and text do not show here. The reply
  // still names the quoted id in replyToMessageId.
  const quote = known.quote?.channelId === row.channel_id ? known.quote : undefined;
  return {
    ...(known.mentions && { mentions: known.mentions }),
    sequence: row.seq,
    messageId: row.id,
    ...(known.revision !== null && { revision: known.revision }),
    author,
    text: row.content,
    at: row.created_at,
    status: row.author_id === viewerId ? ownStatus(known.outboxState) : "received",
    ...(known.attachment && { attachment: known.attachment }),
    ...(known.image && { image: known.image }),
    sender: senderView(core, viewerId, scope, row, author, known.sender),
    ...(row.reply_to !== null && { replyToMessageId: row.reply_to }),
    ...(quote && {
      replyTo: { author: nameOf(core, quote.author, quote.sender, scope), text: quote.content.slice(0, QUOTE_LENGTH) },
    }),
    ...(known.requests && { executionRequests: known.requests }),
  };
}

/**
 * Used for the viewer's own messages alone; those of others read "received". No outbox row gives
 * "delivered", "queued" becomes "sending", and any other state passes through unchanged.
 */
function ownStatus(outboxState: MessageDetails["outboxState"]): DeliveryState {
  if (outboxState === null) return "delivered";
  return outboxState === "queued" ? "sending" : outboxState;
}

function senderView(
  core: ChannelCore,
  viewerId: string,
  scope: PresentationScope,
  row: StoredMessage,
  displayName: string,
  outside: OutsideSender | null,
): ChannelMessageView["sender"] {
  const id = row.author_id;
  // An outside sender is looked up by source and sender id, an actor by the author id.
  const picture = avatar(core, outside ?? { actorId: id }, scope);
  const actorKind = outside ? undefined : core.actors.get(id)?.kind;
  // The id stays the author's even when an outside sender is linked to a human. The link only
  // decides isSelf, so a viewer linked to that sender sees the message as their own.
  return {
    id,
    displayName,
    kind: outside ? "external" : "quillmoor",
    ...(picture && { avatar: picture }),
    ...(actorKind && { actorKind }),
    isSelf: outside ? linkedHuman(core, outside, scope) === viewerId : id === viewerId,
  };
}

function nameOf(
  core: ChannelCore,
  row: Pick<StoredMessage, "author_id" | "author_display_name">,
  outside: OutsideSender | null,
  scope: PresentationScope,
): string {
  const name = row.author_display_name;
  // Without a stored name the actor's present name is shown, and the bare id if there is no such
  // actor.
  if (name === null) return core.actors.get(row.author_id)?.displayName ?? row.author_id;
  if (!outside) return name;
  // An outside connection that knows a sender by name alone derives the id from it; only then may a link rename it.
  const knownByName = outside.senderId === externalAuthorId(outside.source, name);
  // With the stored name "Ann", the lookup runs only if the sender id equals
  // externalAuthorId(source, "Ann"). Any other sender id keeps "Ann".
  const human = knownByName ? linkedHuman(core, outside, scope) : null;
  // linkedHuman returns an id only after finding its record, hence the `!`.
  return human === null ? name : core.actors.get(human)!.displayName;
}

// What the tables beside the messages say about a page of them

function messageDetails(core: ChannelCore, messageIds: string): Map<string, MessageDetails> {
  // State and attribution stand behind the image's bytes, and SQLite would read all of those on its way. It knows how
  // long a text is without that, and the length tells the usual words.
  const rows = core
    .sql<DetailsRow>(`
      SELECT page.value AS id, outside.source, outside.sender_id AS senderId, outbox.state AS outboxState,
        file.name AS fileName, file.mime AS fileType, length(file.bytes) AS fileSize,
        iif(octet_length(image.state) = 5, 'ready', image.state) AS imageState,
        CASE octet_length(image.attribution) WHEN 9 THEN 'delivered' WHEN 8 THEN 'rejected'
          ELSE image.attribution END AS attribution,
        change.revision
      FROM json_each(?) AS page
      LEFT JOIN actor_channel_external_messages AS outside ON outside.message_id = page.value
      LEFT JOIN actor_channel_outbox AS outbox ON outbox.message_id = page.value
      LEFT JOIN actor_channel_attachments AS file ON file.message_id = page.value
      LEFT JOIN actor_channel_images AS image ON image.message_id = page.value
      LEFT JOIN actor_channel_changes AS change ON change.message_id = page.value`)
    .all(messageIds);
  return new Map(rows.map((row) => [row.id, detailsOf(row)]));
}

/**
 * One row of the joined query. Except for id, a column is null when its table has no row for the
 * message.
 */
interface DetailsRow {
  readonly id: string;
  readonly source: string | null;
  readonly senderId: string | null;
  readonly outboxState: MessageDetails["outboxState"];
  readonly fileName: string | null;
  readonly fileType: string | null;
  readonly fileSize: number | null;
  /**
   * The query tells "ready" by its 5 bytes, against 7 for "pending" and 11 for "unavailable". A
   * further state of 5 bytes would be read as ready.
   */
  readonly imageState: "pending" | "ready" | "unavailable" | null;
  readonly attribution: DeliveryState | null;
  readonly revision: number | null;
}

/**
 * The source, file name and image state each decide whether their whole group exists, so the other
 * columns of a group are read only once that one is set.
 */
function detailsOf(row: DetailsRow): MessageDetails {
  const { source, fileName, imageState, attribution } = row;
  return {
    sender: source === null ? null : { source, senderId: row.senderId! },
    outboxState: row.outboxState,
    attachment: fileName === null ? null : { name: fileName, type: row.fileType!, size: row.fileSize! },
    image: imageState && { state: imageState, ...(attribution && { attribution }) },
    revision: row.revision,
  };
}

function quotedMessages(core: ChannelCore, rows: readonly StoredMessage[]): Map<string, Quote> {
  // A row that replies to nothing adds no element, since flatMap flattens the empty list away.
  const quotedIds = rows.flatMap((row) => row.reply_to ?? []);
  if (quotedIds.length === 0) return new Map();
  const quoted = core
    .sql<StoredMessage & Partial<OutsideSender>>(`
      SELECT id, channel_id, author_id, author_display_name, content, source, sender_id AS senderId
      FROM actor_messages LEFT JOIN actor_channel_external_messages ON message_id = id
      WHERE id IN (SELECT value FROM json_each(?))`)
    .all(JSON.stringify(quotedIds));
  // Two replies to one message share its entry. A quoted message that is not found has none, and
  // its reply is shown without a quote.
  return new Map(
    quoted.map(({ id, channel_id, content, source, senderId, ...author }) => [
      id,
      { channelId: channel_id, author, sender: source && senderId ? { source, senderId } : null, content },
    ]),
  );
}
