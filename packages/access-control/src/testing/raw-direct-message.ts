/*
 * Prepares its statements once and returns a function that runs them as one direct message with
 * its execution request, so repeated calls pay for execution alone. A call opens a transaction,
 * does the lookups, and writes rows that are linked by ids made at its start. What the lookups
 * find is dropped: they add their cost, but decide nothing.
 */
import { randomUUID, sha256Hex } from "@quillmoor/encoding/digests";
import type { SqlDatabase } from "@quillmoor/sql/contract";

/**
 * For benchmarks: writes a message that asks its receiver to work, with the plainest statements that read and write the
 * same rows as a send does.
 */
export function rawDirectMessage(database: SqlDatabase, authorId: string, receiverId: string): () => void {
  const findActor = database.prepare("SELECT enabled FROM actors WHERE id = ?");
  const findGrant = database.prepare(
    "SELECT 1 FROM actor_grants WHERE actor_id = ? AND resource = ? AND action = ? AND enabled = 1",
  );
  const findKey = database.prepare("SELECT * FROM actor_send_keys WHERE actor_id = ? AND idempotency_key = ?");
  const findBinding = database.prepare("SELECT * FROM actor_run_bindings WHERE actor_id = ?");
  const findMessage = database.prepare("SELECT * FROM actor_messages WHERE id = ?");
  const writeChannel = database.prepare(
    "INSERT INTO actor_channels (id, owner_id, peer_id) VALUES (?, ?, ?) ON CONFLICT (id) DO NOTHING",
  );
  const writeMessage = database.prepare(`
    INSERT INTO actor_messages (id, seq, channel_id, author_id, target_id, content, created_at, author_display_name)
    VALUES (?, (SELECT coalesce(max(seq), 0) + 1 FROM actor_messages), ?, ?, ?, ?, ?, 'Ann')`);
  const writeDelivery = database.prepare(
    "INSERT INTO actor_deliveries (message_id, receiver_id, state, received_at) VALUES (?, ?, 'received', ?)",
  );
  const writeRequest = database.prepare(`
    INSERT INTO actor_execution_requests (id, requester_id, requester_generation, target_id, target_generation,
      binding_epoch, thread_id, mode, state, created_at, updated_at)
    VALUES (?, ?, 1, ?, 1, 1, 'thread', 'queue', 'accepted', ?, ?)`);
  // There is no column list, so the values follow the table's own column order and have to change
  // with it.
  const writeInput = database.prepare("INSERT INTO actor_execution_inputs VALUES (?, ?, 0)");
  const writeKey = database.prepare("INSERT INTO actor_send_keys VALUES (?, ?, ?, ?, ?)");

  return () => {
    // New ids on each call let the function run many times without reusing a message id, a request
    // id or a send key.
    const [key, messageId, requestId] = [randomUUID(), randomUUID(), randomUUID()];
    const now = Date.now();
    // IMMEDIATE takes SQLite's write lock before the first read, so no other writer can get in
    // between the lookups and the inserts.
    database.exec("BEGIN IMMEDIATE");
    for (const action of ["message.send", "execution.queue"]) {
      findActor.get(receiverId);
      findGrant.get(authorId, receiverId, action);
    }
    findKey.get(authorId, key);
    // The id is fixed, so once the row exists further calls leave it alone, and it keeps its first
    // pair of actors even if another pair is used later.
    writeChannel.run("raw", authorId, receiverId);
    writeMessage.run(messageId, "raw", authorId, receiverId, "Please go on", now);
    writeDelivery.run(messageId, receiverId, now);
    findBinding.get(receiverId);
    findMessage.get(messageId);
    writeRequest.run(requestId, authorId, receiverId, now, now);
    writeInput.run(requestId, messageId);
    writeKey.run(authorId, key, sha256Hex(key), messageId, requestId);
    database.exec("COMMIT");
  };
}
