// A direct message that asks its receiver to work, held against the same reads and writes as prepared statements.
import { randomUUID, sha256Hex } from "@quillmoor/encoding/digests";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { reportComparedTimes } from "../../testing/compared-times.ts";
import { TestCollaboration } from "../../testing/test-collaboration.ts";

const SENDS = 200;

const cleanUps: (() => void)[] = [];
const server = openTestServerFile({ after: (cleanUp) => cleanUps.push(cleanUp) });
const fixture = new TestCollaboration(server, server.clock);
const { database, service } = fixture;
const ann = fixture.human("Ann");
const helper = await fixture.boundBot("Helper");
fixture.grant(ann, helper.actorId, "message.send", "execution.queue");

const [annId, helperId] = [ann.actorId, helper.actorId];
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
const writeInput = database.prepare("INSERT INTO actor_execution_inputs VALUES (?, ?, 0)");
const writeKey = database.prepare("INSERT INTO actor_send_keys VALUES (?, ?, ?, ?, ?)");

function rawSend(): void {
  const [key, messageId, requestId] = [randomUUID(), randomUUID(), randomUUID()];
  const now = fixture.clock.time;
  for (const action of ["message.send", "execution.queue"]) {
    findActor.get(helperId);
    findGrant.get(annId, helperId, action);
  }
  database.exec("BEGIN IMMEDIATE");
  findKey.get(annId, key);
  writeChannel.run("raw", annId, helperId);
  writeMessage.run(messageId, "raw", annId, helperId, "Please go on", now);
  writeDelivery.run(messageId, helperId, now);
  findBinding.get(helperId);
  findMessage.get(messageId);
  writeRequest.run(requestId, annId, helperId, now, now);
  writeInput.run(requestId, messageId);
  writeKey.run(annId, key, sha256Hex(key), messageId, requestId);
  database.exec("COMMIT");
}

function send(): void {
  const execution = { mode: "queue" };
  service.send(ann, { targetActorId: helperId, content: "Please go on", idempotencyKey: randomUUID(), execution });
}

function times(action: () => void): () => void {
  return () => {
    for (let count = 0; count < SENDS; count += 1) action();
  };
}

reportComparedTimes(`${SENDS} messages that queue a turn`, times(send), times(rawSend), "raw SQL");
await service.close();
for (const cleanUp of cleanUps) cleanUp();
