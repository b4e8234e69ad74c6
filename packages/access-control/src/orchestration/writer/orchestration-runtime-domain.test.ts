/*
 * Tests the storage operations of the orchestration runtime through its client, with a fresh
 * database for each test. Most tests call the owner methods directly and write rows straight into
 * the tables, which puts them in a given state without the calls that would lead there. Expected
 * lists are often compared in order, so the order of rows and calls matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import type { CommunicationPacket } from "../../commands/communication-packet.ts";
import { ActorStore } from "../../identity/actors/actor-store.ts";
import { AutomationError } from "../../ledger/automation-error.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";
import { isOrchestrationRuntimeService } from "../client/orchestration-runtime-client.ts";
import { orchestrationRuntimeFailure } from "../client/orchestration-runtime-contract.ts";
import { OrchestrationRuntimeWorker } from "../client/orchestration-transports.ts";
import { orchestrationRuntimeDomain } from "./orchestration-runtime-domain.ts";
import { orchestrationRuntimeOwnerMethods } from "./orchestration-runtime-owner-methods.ts";

/** A client over the method of the server-core worker, without the worker around it. */
function openStorage() {
  const { database, clock, outcome } = openTestServerDatabase();
  const { methods } = orchestrationRuntimeOwnerMethods({ database, outcome });
  const storage = new OrchestrationRuntimeWorker({ call: methods });
  return { storage, database, clock };
}

/**
 * One id serves as operation id and as tool call key. The second row is needed because lookups by
 * tool call go through that table. The ids are put into the SQL as they are, so they must not
 * contain quotes.
 */
function addOperation(database: ReturnType<typeof openStorage>["database"], id: string, target = "child"): void {
  database.exec(`
    INSERT INTO quillmoor_orchestration_operations (operation_id, tool_call_key, fingerprint, arguments_json,
      delegation_id, issuer_actor_id, kind, sender_thread_id, target_thread_id, mode, state, created_at_ms, updated_at_ms)
    VALUES ('${id}', '${id}', '', '{}', 'authority', 'owner', 'spawn', 'parent', '${target}', '', 'accepted', 0, 0);
    INSERT INTO quillmoor_orchestration_tool_calls VALUES ('${id}', '${id}')`);
}

/**
 * Given columns replace the defaults. Names and values come from the same object and so agree in
 * order; inside the template the arrays become lists with commas, such as "actor_id,generation"
 * and "?,?".
 */
function addAuthority(database: ReturnType<typeof openStorage>["database"], columns: Record<string, string | number>) {
  const row = { actor_id: "owner", generation: 1, expires_at: 0, created_at: 0, ...columns };
  const names = Object.keys(row);
  database
    .prepare(`INSERT INTO conversation_authorities (${names}) VALUES (${names.map(() => "?")})`)
    .run(...Object.values(row));
}

test("a title write is claimed once and finished with one result", async () => {
  const { storage, database } = openStorage();
  addOperation(database, "title");
  assert.equal(await storage.claimTitleWrite("title"), true);
  assert.equal(await storage.claimTitleWrite("title"), false);
  assert.equal(await storage.finishTitleWrite("title", { ok: true }), undefined);
  // The same result may be reported twice; the next line shows that a different one may not.
  await storage.finishTitleWrite("title", { ok: true });
  await assert.rejects(storage.finishTitleWrite("title", {}), { message: "Orchestration receipt already finalized" });
  // Finishing doesn't free the claim, so the title can't be written a second time.
  assert.equal(await storage.claimTitleWrite("title"), false);
});

test("a child takes its parent's creator and keeps access that it already has", async () => {
  const { storage, database } = openStorage();
  database.exec(`
    INSERT INTO thread_access VALUES ('s', 'parent', 'owner', 'private', 3, 0);
    INSERT INTO thread_access VALUES ('s', 'private', 'other', 'private', 2, 0)`);
  const inherit = async (parent: string, child: string) => {
    const ref = (threadId: string) => ({ serverId: "s", threadId });
    const access = await storage.inheritChildCreator(ref(parent), ref(child));
    return [access.threadId, access.creatorActorId, access.accessMode, access.revision];
  };
  // Only the creator is passed on. The child starts as shared with revision 1, though its parent
  // is private with revision 3.
  assert.deepEqual(await inherit("parent", "child"), ["child", "owner", "shared", 1]);
  // This child has a row already, and its creator, mode and revision all stay.
  assert.deepEqual(await inherit("parent", "private"), ["private", "other", "private", 2]);
  // With no parent row the child still gets access, but without a creator.
  assert.deepEqual(await inherit("unknown", "orphan"), ["orphan", null, "shared", 1]);
});

test("an execution has the authority of its input, as long as that one runs its turn", async () => {
  const { storage, database } = openStorage();
  addAuthority(database, { id: "own", thread_id: "T", turn_id: "1", input_id: "input" });
  addAuthority(database, { id: "elsewhere", thread_id: "other", turn_id: "9" });
  // "input" is linked to the other authority as well, so the first check below shows that an
  // authority's own input_id goes before a link.
  database.exec(`
    INSERT INTO quillmoor_input_authorities VALUES ('T', 'input', 'elsewhere'), ('T', 'linked', 'elsewhere');
    INSERT INTO conversation_turn_authorities VALUES ('T', '2', 'elsewhere')`);
  assert.equal((await storage.admission("T", "input"))?.id, "own");
  assert.equal((await storage.admission("T", "linked"))?.id, "elsewhere");
  // Each row has the execution, then the authority and turn expected. "elsewhere" has turn 9 in
  // its own thread but is tied to turn 2 of T, so in T it answers for turn 2, reported as its
  // turn_id, and not for turn 9. "own" runs turn 1, so asking for its input with turn 2 finds
  // nothing.
  for (const [execution, id, turn] of [
    [{ inputId: "input" }, "own", "1"],
    [{ inputId: "input", turnId: "1" }, "own", "1"],
    [{ inputId: "input", turnId: "2" }, undefined, undefined],
    [{ inputId: "linked", turnId: "2" }, "elsewhere", "2"],
    [{ inputId: "linked", turnId: "9" }, undefined, undefined],
    [{ turnId: "2" }, "elsewhere", "2"],
    [{}, undefined, undefined],
  ] as const) {
    const authority = await storage.executionAuthority("T", execution);
    assert.deepEqual([authority?.id, authority?.turn_id], [id, turn], JSON.stringify(execution));
  }
});

test("a due notice is retired with its authority, unless a live automation run holds the root", async () => {
  const { storage, database, clock } = openStorage();
  const now = clock.time;
  // Both authorities end at this very moment, so only the automation run can still keep the notice
  // alive.
  addAuthority(database, { id: "root", thread_id: "T", expires_at: now });
  addAuthority(database, { id: "authority", thread_id: "parent", expires_at: now });
  // This operation ties the thread "child" to "authority". The thread "unspawned" has no such
  // operation, and so no authority that could end.
  addOperation(database, "spawn");
  const queue = (child: string) =>
    database.exec(`
      INSERT INTO quillmoor_parent_notification_batches (batch_id, parent_thread_id, child_thread_id,
        child_root_turn_id, outcome_kind, summary_json, first_queued_at_ms, deliver_after_ms, max_deadline_ms)
      VALUES ('${child}', 'parent', '${child}', 'R', 'completed', '{}', 0, ${now}, ${now})`);
  const due = async () => (await storage.work(now)).notifications.map(({ batchId }) => batchId);
  queue("child");
  queue("unspawned");
  // The chain goes from "authority" to its root, from there to the run, and the run is still
  // running.
  database.exec(`
    INSERT INTO quillmoor_delegation_roots VALUES ('authority', 'root');
    INSERT INTO automation_delegations VALUES ('root', 'run', 'grant');
    INSERT INTO automation_runs VALUES ('run', 'automation', 1, 'occurrence', 'running', 0, '{}')`);
  assert.deepEqual(await due(), ["child", "unspawned"]);
  database.exec("UPDATE automation_runs SET state = 'completed'");
  // With the run over, the notice for "child" goes. The other one was not retired by the first
  // call either and is still handed out.
  assert.deepEqual(await due(), ["unspawned"]);
  // As they are after the clock was put back.
  database.exec(`
    UPDATE quillmoor_parent_notification_batches
    SET state = 'pending', deliver_after_ms = deliver_after_ms + 3600000, max_deadline_ms = max_deadline_ms + 3600000`);
  // Both times now lie 3,600,000 ms, an hour, ahead of now. The notice still comes out, and the
  // one for "child" doesn't return although its state was set to pending.
  assert.deepEqual(await due(), ["unspawned"]);
});

test("the targets are what runs, what should run and what is waited for", async () => {
  const { storage, database, clock } = openStorage();
  await storage.observe({ threadId: "done", rootTurnId: "R", turnId: "R", state: "completed" }, clock.time);
  await storage.observe({ threadId: "running", rootTurnId: "R", turnId: "R", state: "active" }, clock.time);
  const relate = (id: string, status: string) =>
    database.exec(`
      INSERT INTO quillmoor_thread_relations (thread_id, server_id, driver_kind, owner_actor_id, visibility,
        runtime_status, updated_at_ms) VALUES ('${id}', 's', 'engine', 'owner', 'visible', '${status}', 0)`);
  relate("z", "starting");
  // This thread is also observed as active, yet it must be listed once.
  relate("running", "active");
  relate("a", "starting");
  relate("idle", "idle");
  // The ticket waits for "idle", which nothing else makes a target, and for "a", which is starting
  // anyway. It expires one millisecond after the clock's time.
  database.exec(`
    INSERT INTO quillmoor_wait_tickets VALUES
      ('w', 'T', 'turn', '["idle","a"]', 'all_settled', 'active', 0, ${clock.time + 1})`);
  // Running threads come first, then starting ones by id, although "z" was added before "a", and
  // last those that are only waited for.
  assert.deepEqual(await storage.targets(false, clock.time), ["running", "a", "z", "idle"]);
  // At its expiry time the ticket no longer counts, so "idle" drops out, while "a" stays because
  // it is starting.
  assert.deepEqual(await storage.targets(false, clock.time + 1), ["running", "a", "z"]);
  // With true the finished thread is listed too. Sorted here, as the order is not what this line
  // checks.
  assert.deepEqual((await storage.targets(true, clock.time)).toSorted(), ["a", "done", "idle", "running", "z"]);
});

test("acknowledgements are handed out 16 at a time until they are taken", async () => {
  const { storage, database } = openStorage();
  for (let index = 0; index < 20; index += 1) {
    addOperation(database, `o${index}`);
    database.exec(`INSERT INTO quillmoor_orchestration_acks VALUES ('o${index}')`);
  }
  const first = await storage.pendingAcks();
  assert.equal(first.length, 16);
  // Each id is acknowledged twice, and the second time must change nothing: of 20 entries 16 are
  // taken and 4 remain.
  for (const id of [...first, ...first]) await storage.acknowledge(id);
  assert.equal((await storage.pendingAcks()).length, 4);
});

test("only operations of the contract are run, and their refusals keep code and status", async () => {
  const { storage } = openStorage();
  assert.ok(isOrchestrationRuntimeService(storage));
  // The spread copies the object's own fields but not its prototype, and such a copy must not pass
  // for a service.
  assert.ok(!isOrchestrationRuntimeService({ ...storage }));
  // Names like "constructor" exist on ordinary objects, so finding a member of that name must not
  // be enough to run it.
  for (const method of ["close", "constructor"]) {
    await assert.rejects(storage.request(method as "work", { now: 0 }), {
      message: "Unsupported orchestration storage operation",
    });
  }
  const refusal = orchestrationRuntimeFailure(new CollaborationError(403, "actor_action_denied"));
  assert.ok(refusal instanceof AutomationError);
  assert.deepEqual([refusal.message, refusal.status], ["actor_action_denied", 403]);
  const hidden = orchestrationRuntimeFailure({ message: "Conversation not found or unavailable", code: -32004 });
  // The message of an Error is not enumerable, so the spread leaves it out and it is added by
  // hand.
  assert.deepEqual(
    { ...hidden, message: hidden.message },
    { message: "Conversation not found or unavailable", code: -32004 },
  );
});

test("a message sent through the storage is there for its receiver, and one service serves all commands", async (t) => {
  const sides = openTwoSides(t);
  // The storage reads the wall clock.
  sides.clock.time = Date.now();
  const [ann, ben] = [sides.human("Ann"), sides.human("Ben")];
  // Ann needs a grant on Ben before she may send to him.
  sides.grant(ann, ben.actorId, "message.send");
  const { storage } = sides;
  const message = { targetActorId: ben.actorId, content: "Hello", idempotencyKey: "1" };
  const sent = await storage.communicate({ context: ann, method: "send", params: message });
  assert.equal(sent.changes.length, 1);
  const read = { context: ben, method: "inbox", params: { after: 0, limit: 10 } };
  const { result } = await storage.communicate(read);
  assert.deepEqual(
    (result as { content: string }[]).map(({ content }) => content),
    ["Hello"],
  );
  const executionScope = { serverId: "server-1", hostId: "engine-host" };
  // Naming an execution scope must not change what the same read returns. The blank host id below
  // is refused as if it were missing.
  assert.deepEqual((await storage.communicate({ ...read, executionScope })).result, result);
  await assert.rejects(storage.communicate({ ...read, executionScope: { serverId: "server-1", hostId: " " } }), {
    message: "execution_host_required",
  });
});

test("a service that could not be built whole is built anew by the next command", async () => {
  const { database, outcome } = openTestServerDatabase();
  const busy = Object.assign(new Error("database is locked"), { errcode: 5 });
  let isBusy = true;
  // Passes everything on to the test database, except that prepare fails on one table while isBusy
  // is set.
  const source: SqlDatabase = {
    exec: (sql) => database.exec(sql),
    transaction: (action) => database.transaction(action),
    // A getter, so that the state is read at each use and not copied once when the object is made.
    get inTransaction() {
      return database.inTransaction;
    },
    prepare: (sql) => {
      // The first thing that crew rules ask.
      if (isBusy && sql.includes("collaboration_spaces")) throw busy;
      return database.prepare(sql);
    },
  };
  const domain = orchestrationRuntimeDomain({ database: source, outcome });
  // Uses the database directly, so Ann can be created while the wrapper still fails.
  const actors = new ActorStore({ database, outcome });
  const context = actors.resolveHuman({
    provider: "directory",
    subject: "ann",
    displayName: "Ann",
    expiresAt: Date.now() + 60_000,
  })!;
  const teams = { method: "communication", payload: { context, method: "quillmoor/crew/teams", params: {} } } as const;
  // This failure strikes while the service is being built. Were the half-built service kept, the
  // same command could not succeed below.
  await assert.rejects(domain.execute(teams), busy);
  isBusy = false;
  assert.deepEqual(((await domain.execute(teams)) as CommunicationPacket).result, { teams: [] });
  await domain.close();
});

test("the commands of outside connections are passed on", async () => {
  const { storage } = openStorage();
  // No rows are prepared for this command; its answer shows that it reached its handler and
  // changed nothing.
  const version = await storage.synchronizeChannels({ method: "connectionCapabilities", params: {} });
  assert.deepEqual(version, { result: { version: 1 }, changes: [] });
});
