// A send into a conversation and the start of its turn, each held against the same rows as prepared statements.
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { randomUUID, sha256Hex } from "@quillmoor/encoding/digests";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { inputIdOf } from "../../ledger/input-origins.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";
import { executionStarted } from "./execution-authority.ts";

/**
 * How many actions one timed run holds, on either side.
 */
const TIMES = 100;

/**
 * No test context is at hand to run the clean-ups, so they are gathered here and run after the
 * last report.
 */
const cleanUps: (() => unknown)[] = [];
const fixture = openTwoSides({ after: (cleanUp) => cleanUps.push(cleanUp) });
const { service, database } = fixture;
const core = fixture.openCore();
const ann = fixture.human("Ann");
const reference = fixture.ownThread(ann, "thread");
const target = encodeConversationRef(reference);
// The turns run under the authority of an earlier one.
service.authorizeExecution(ann, "thread", "typed");
service.executionStarted("thread", "typed", "turn");

/**
 * The statements are prepared here once, outside the timed runs. `rawConversationSend` also reads
 * the origin of the input "typed" as it is built, so this has to stay below the authorization of
 * that input.
 */
const [rawSend, rawStart] = [rawConversationSend(), rawTurnStart()];
await reportComparedTimes(`${TIMES} sends into a conversation`, repeat(send), repeat(rawSend), "raw SQL", 1.5);

/**
 * Both sides draw from this one supply, 100 requests a run, so the 6,000 last for 60 runs of the
 * two together. Beyond that `splice` would give an empty list and the loops would measure nothing.
 * A request is taken out as it is used, so none is started twice.
 */
const requests = Array.from({ length: 60 * TIMES }, send);
await reportComparedTimes(
  `${TIMES} turn starts`,
  async () => {
    for (const id of requests.splice(0, TIMES)) executionStarted(core, "thread", inputIdOf(id), randomUUID());
    // The requests are written one after the other, and this comes after them.
    await core.serial(async () => {});
  },
  () => {
    for (const id of requests.splice(0, TIMES)) rawStart(id, randomUUID());
  },
  "two raw transactions each",
  1.5,
);
for (const cleanUp of cleanUps) await cleanUp();

/**
 * A new key each time makes each call a real send; with a fixed key all but the first would be
 * replays.
 */
function send(): string {
  return service.sendConversation(ann, { reference, content: "Go on", idempotencyKey: randomUUID() }).requestId!;
}

function repeat(action: () => unknown): () => void {
  return () => {
    for (let count = 0; count < TIMES; count += 1) action();
  };
}

function rawConversationSend(): () => void {
  const findOwner = database.prepare("SELECT * FROM quillmoor_thread_relations WHERE thread_id = ?");
  const findKey = database.prepare("SELECT * FROM actor_send_keys WHERE actor_id = ? AND idempotency_key = ?");
  const writeMessage = database.prepare(`
    INSERT INTO actor_messages (id, seq, channel_id, author_id, target_id, content, created_at, target_kind, server_id)
    VALUES (?, (SELECT coalesce(max(seq), 0) + 1 FROM actor_messages), ?, ?, ?, 'Go on', ?, 'conversation', ?)`);
  const writeRequest = database.prepare(`
    INSERT INTO actor_execution_requests (id, requester_id, requester_generation, target_id, target_generation,
      binding_epoch, thread_id, mode, state, created_at, updated_at, target_kind, server_id, expires_at)
    VALUES (?, ?, 1, ?, 0, 0, 'thread', 'queue', 'accepted', ?, ?, 'conversation', ?, ?)`);
  const writeInput = database.prepare("INSERT INTO actor_execution_inputs VALUES (?, ?, 0)");
  const writeOrigin = database.prepare("INSERT INTO quillmoor_input_origins VALUES ('thread', ?, ?)");
  const writeAudit = database.prepare("INSERT INTO actor_collaboration_audit VALUES (?, 'send', ?, ?, ?, ?)");
  const writeKey = database.prepare("INSERT INTO actor_send_keys VALUES (?, ?, ?, ?, ?)");
  // Made once and written with each row, so the raw side pays for storing an origin but not for
  // composing it.
  const origin = JSON.stringify(service.inputOrigin("thread", "typed"));

  return () => {
    const [key, messageId, requestId, auditId] = [randomUUID(), randomUUID(), randomUUID(), randomUUID()];
    const now = Date.now();
    // `sendConversation` checks two rights on the conversation, to write and to queue work, so the
    // owner is looked up twice here. Only the number of turns matters, not the names.
    for (const _action of ["message.send", "execution.queue"]) findOwner.get("thread");
    // Takes the write lock at once, so the lookup of the key and the next `seq` can't be overtaken
    // by another writer. In an empty table `coalesce` gives 0 and the first message gets 1.
    database.exec("BEGIN IMMEDIATE");
    findKey.get(ann.actorId, key);
    writeMessage.run(messageId, target, ann.actorId, target, now, reference.serverId);
    writeRequest.run(requestId, ann.actorId, target, now, now, reference.serverId, ann.expiresAt);
    writeInput.run(requestId, messageId);
    writeOrigin.run(inputIdOf(requestId), origin);
    writeAudit.run(auditId, ann.actorId, target, JSON.stringify({ messageId, requestId }), now);
    // The digest only stands for the cost of making one; the random key never meets an earlier
    // row.
    writeKey.run(ann.actorId, key, sha256Hex(target), messageId, requestId);
    database.exec("COMMIT");
  };
}

function rawTurnStart(): (requestId: string, turnId: string) => void {
  const reads = [
    "SELECT * FROM quillmoor_input_origins WHERE thread_id = 'thread' AND input_id = ?",
    "SELECT * FROM conversation_authorities WHERE thread_id = 'thread' AND input_id = ?",
    "SELECT * FROM conversation_turn_authorities WHERE thread_id = 'thread' AND turn_id = ?",
  ].map((sql) => database.prepare(sql));
  const findRequest = database.prepare("SELECT * FROM actor_execution_requests WHERE id = ?");
  const findAuthority = database.prepare("SELECT * FROM quillmoor_thread_authorities WHERE thread_id = 'thread'");
  const bindTurn = database.prepare(`
    INSERT INTO conversation_turn_authorities (thread_id, turn_id, authority_id) VALUES ('thread', ?, ?)`);
  const settle = database.prepare(`
    UPDATE actor_execution_requests SET state = 'injected', turn_id = ?, updated_at = ? WHERE id = ?`);

  // The turn is bound in one transaction and the request settled in a second, which is what the
  // label of the report counts.
  return (requestId, turnId) => {
    findRequest.get(requestId);
    database.exec("BEGIN IMMEDIATE");
    for (const read of reads) read.get(inputIdOf(requestId));
    // The authority is the one the thread got before the timing began; without it the lookup would
    // find no row and this line would throw.
    bindTurn.run(turnId, findAuthority.get()!.authority_id!);
    database.exec("COMMIT");
    database.exec("BEGIN IMMEDIATE");
    settle.run(turnId, Date.now(), requestId);
    database.exec("COMMIT");
  };
}
