// Reads of a server with 500,000 messages, held against raw SQL that does the same work on the same rows.
import { encodeBase64 } from "@quillmoor/encoding/digests";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { fillChannel } from "../testing/many-messages.ts";
import { TestChannels } from "../testing/test-channels.ts";

/**
 * Ten channels of this size make up the 500,000 messages: the direct one, the shared group and
 * eight groups of Ben's.
 */
const CHANNEL_SIZE = 50_000;
/**
 * So many of the newest direct messages get a request, which puts one on each message of the
 * direct page measured below.
 */
const REQUESTS = 20_000;

const world = new TestChannels();
const { channels, database } = world;
const [ada, ben] = [world.human("Ada"), world.human("Ben")];
const direct = world.direct(ada, ben);
const group = world.group(ada, ben);
fillChannel(world, ada, direct, CHANNEL_SIZE);
fillChannel(world, ada, group, CHANNEL_SIZE);
// These add 400,000 rows to the tables but lie outside the two channels that rawScan looks
// through.
for (let count = 0; count < 8; count += 1) fillChannel(world, ben, world.group(ben), CHANNEL_SIZE);
// Must follow the filling, since it builds the requests from messages already stored.
linkRequests();

await report("a page of 50 messages", () => channels.history(ada, direct), rawPage(direct), 1);
await report("a page of 50 messages in a group", () => channels.history(ada, group), rawPage(group), 1);

/**
 * Later messages go to the group, so this stays the newest sequence of the direct channel.
 */
const last = latestSequence(direct);
const markAll = rawMark(0);
// Both sides are rolled back after each round; otherwise only the first round would find unread
// messages.
await report(
  `marking ${CHANNEL_SIZE} messages read`,
  () => undone(() => channels.markRead(ben, direct, last)),
  () => undone(() => markAll(last)),
  1.5,
);

/**
 * Starts just below the newest sequence, so the raw update covers one message instead of the whole
 * channel.
 */
const markNewest = rawMark(last - 1);
// This mark is not undone and holds for the rounds that follow. Made any earlier, it would leave
// the measurement above almost nothing to mark.
channels.markRead(ben, direct, last - 1);
await report(
  `marking one more read after ${CHANNEL_SIZE}`,
  () => undone(() => channels.markRead(ben, direct, last)),
  () => undone(() => markNewest(last)),
  2.5,
);
// Without a hit the limit of 31 in rawScan never ends the scan early, so it passes over both
// channels in full.
await report("searching all channels without a hit", () => channels.searchAll(ada, "needle"), rawScan("needle"), 2);

const fileMessage = world.say(ada, group, "[Attachment: film]");
storeFile(fileMessage, 20 * 1024 * 1024);
/**
 * Files are stored by message id but downloaded by sequence, so the sequence is what is kept of
 * each note.
 */
const notes = Array.from({ length: 8 }, (_, index) => {
  const messageId = world.say(ada, group, `[Attachment: note ${index}]`);
  storeFile(messageId, 1);
  return world.sequenceOf(messageId);
});
const downloadAll = () => {
  // The last few files are remembered. The notes push the large one out, so that each round reads it anew.
  for (const note of notes) download(note);
  download(world.sequenceOf(fileMessage));
};
await report("downloading a file of 20 MiB", downloadAll, rawFile(fileMessage), 4);

/**
 * This and the helpers below are function declarations, which are hoisted; as constants they could
 * not be called from the code above.
 */
function report(what: string, ours: () => unknown, raw: () => unknown, limit: number): Promise<void> {
  return reportComparedTimes(what, ours, raw, "raw SQL", limit);
}

/**
 * Runs the action in a transaction and throws its changes away, so each round starts from the same
 * read state.
 */
function undone(action: () => void): void {
  database.exec("BEGIN IMMEDIATE");
  action();
  database.exec("ROLLBACK");
}

/**
 * Gives the newest REQUESTS messages of the direct channel one request each, with the author as
 * requester. The id is 'request' followed by the sequence, so message 70 gets 'request70'.
 */
function linkRequests(): void {
  database
    .prepare(`
      INSERT INTO actor_execution_requests (id, requester_id, requester_generation, target_id, target_generation,
        binding_epoch, thread_id, mode, state, created_at, updated_at)
      SELECT 'request' || seq, author_id, 1, target_id, 1, 1, 'thread', 'queue', 'submitted', seq, seq
      FROM actor_messages WHERE channel_id = ? ORDER BY seq DESC LIMIT ?`)
    .run(direct, REQUESTS);
  // Finds the message of each request again through that id, so the requests have to be stored
  // first.
  database.exec(`
    INSERT INTO actor_execution_inputs (request_id, message_id, position)
    SELECT 'request' || seq, message.id, 0
    FROM actor_messages AS message JOIN actor_execution_requests AS request ON request.id = 'request' || seq`);
}

/**
 * Needs a channel with messages: over none, max still gives a row, but with a null sequence.
 */
function latestSequence(channelId: string): number {
  return database
    .prepare<{ seq: number }>("SELECT max(seq) AS seq FROM actor_messages WHERE channel_id = ?")
    .get(channelId)!.seq;
}

/** The rows of a page: the messages, then one query for each table that says something about them. */
function rawPage(channelId: string): () => void {
  // Reads one row more than the 50 of a page.
  const page = database.prepare<{ id: string; reply_to: string | null }>(
    "SELECT * FROM actor_messages WHERE channel_id = ? ORDER BY seq DESC LIMIT 51",
  );
  // Each text stops before its condition, which the map below completes. All are prepared ahead of
  // the returned function, so preparing is not part of the measured time.
  const beside = [
    "SELECT message_id, source, sender_id FROM actor_channel_external_messages WHERE message_id",
    "SELECT message_id, state FROM actor_channel_outbox WHERE message_id",
    "SELECT message_id, name, mime, length(bytes) FROM actor_channel_attachments WHERE message_id",
    "SELECT message_id, state, attribution FROM actor_channel_images WHERE message_id",
    "SELECT message_id, revision FROM actor_channel_changes WHERE message_id",
    "SELECT * FROM actor_channel_mentions WHERE message_id",
    "SELECT * FROM actor_channel_mention_reads WHERE message_id",
    "SELECT * FROM actor_execution_inputs JOIN actor_execution_requests ON id = request_id WHERE message_id",
  ].map((sql) => database.prepare(`${sql} IN (SELECT value FROM json_each(?))`));
  const quotes = database.prepare("SELECT * FROM actor_messages WHERE id IN (SELECT value FROM json_each(?))");
  return () => {
    const rows = page.all(channelId);
    const ids = JSON.stringify(rows.map((row) => row.id));
    for (const statement of beside) statement.all(ids);
    quotes.all(JSON.stringify(rows.flatMap((row) => row.reply_to ?? [])));
  };
}

/**
 * Marks sequences above readBefore up to and including through: with 99 and 100 that is only
 * message 100. The position never moves back, and a delivery that has a read time keeps it.
 */
function rawMark(readBefore: number): (through: number) => void {
  const mark = database.prepare(`
    INSERT INTO actor_channel_reads VALUES (?, ?, 'direct', 0, ?)
    ON CONFLICT DO UPDATE SET read_seq = max(read_seq, excluded.read_seq) WHERE epoch = excluded.epoch`);
  const read = database.prepare(`
    UPDATE actor_deliveries SET state = 'read', read_at = coalesce(read_at, 1) WHERE receiver_id = ?
      AND message_id IN (SELECT id FROM actor_messages WHERE channel_id = ? AND seq > ? AND seq <= ?)`);
  return (through) => {
    mark.run(direct, ben.actorId, through);
    read.run(ben.actorId, direct, readBefore, through);
  };
}

/**
 * Only the content is lowered, so the word must come in lower case.
 */
function rawScan(word: string): () => void {
  const scan = database.prepare(`
    SELECT * FROM actor_messages WHERE channel_id IN (?, ?) AND instr(lower(content), ?) > 0 LIMIT 31`);
  return () => scan.all(direct, group, word);
}

/**
 * zeroblob lets SQLite make the bytes, so a large file need not be built and bound here.
 */
function storeFile(messageId: string, size: number): void {
  database
    .prepare(
      "INSERT INTO actor_channel_attachments (message_id, name, mime, bytes) VALUES (?, 'film', 'a/b', zeroblob(?))",
    )
    .run(messageId, size);
}

function download(sequence: number): void {
  // Has no end condition of its own: it stops at the first chunk whose nextOffset equals the
  // offset asked for.
  for (let offset = 0; ; ) {
    const chunk = channels.attachmentChunk(ada, group, sequence, offset)!;
    if (chunk.nextOffset === offset) break;
    offset = chunk.nextOffset;
  }
}

function rawFile(messageId: string): () => void {
  const read = database.prepare<{ bytes: Uint8Array }>(
    "SELECT bytes FROM actor_channel_attachments WHERE message_id = ?",
  );
  return () => encodeBase64(read.get(messageId)!.bytes);
}
