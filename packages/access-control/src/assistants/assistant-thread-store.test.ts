/*
 * Tests the thread store against a real test service and database: owners grant an assistant
 * profiles, and the assistant starts threads under them, writes to those threads and follows the
 * delivery. Most steps go through `run`, as the owner or as the provisioned assistant, and
 * allocations are recorded through the store directly. The tests share `openThreads`, which leaves
 * the profile "notes" at revision 1. An assistant must be provisioned before it can act, and again
 * after its epoch has changed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { sha256Hex } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ExecutionBinding } from "../ledger/execution-port.ts";
import type { ConversationDeliveryReceipt, SendResult } from "../ledger/sends.ts";
import { openTestAssistants } from "../testing/test-assistants.ts";
import { AssistantThreadStore } from "./assistant-thread-store.ts";
import type { AssistantThreadAllocation } from "./thread-allocations.ts";
import type { ThreadOperationRow } from "./thread-core.ts";

const denied = { message: "assistant_thread_denied", code: "assistant_thread_denied", status: 403 };
const revoked = { code: "assistant_thread_grant_revoked", status: 403 };

/** Ann's assistant with a profile "notes" over a conversation of hers. */
function openThreads() {
  const assistants = openTestAssistants();
  const { fixture } = assistants;
  const { service, database, host } = fixture;
  const store = new AssistantThreadStore(service, database);
  const ann = fixture.human("Ann");
  const assistant = assistants.run(ann, "claim").assistant!;
  const source = encodeConversationRef(fixture.ownThread(ann, "source"));

  // Gives each command a transaction of its own, as `allocate` does below. The result type is
  // merely asserted, so a test names the shape that it expects.
  const run = <Result = ThreadOperationRow>(context: ActorContext, operation: string, params: object = {}): Result =>
    database.transaction(() => store.command(context, operation, params) as Result);
  // Reads the epoch afresh on each call, so a save still works after the assistant was claimed
  // again. `change` is spread last and can replace any field, the epoch included.
  const save = (expectedRevision: number, change: object = {}) => {
    const { epoch } = assistants.registry.modelAuthority(ann);
    const profile = { id: "notes", expectedRevision, epoch, reference: source, settings: { model: "m" } };
    return run<{ id: string; revision: number; enabled: boolean }>(ann, "profile-save", { ...profile, ...change });
  };
  // What an engine would report about a new thread. The tests vary the operation, the thread and
  // the owner; the rest describes an idle thread with no parent and no turns.
  const allocation = (start: ThreadOperationRow, threadId: string): AssistantThreadAllocation => ({
    id: start.id,
    reference: encodeConversationRef({ serverId: host.serverId, threadId }),
    actor: { actorId: assistant.actorId },
    owner: { actorId: ann.actorId },
    relation: {
      threadId,
      serverId: host.serverId,
      driverKind: "test",
      engineHostGeneration: null,
      nativeSessionId: null,
      forkedFromId: null,
      runtimeStatus: "idle",
      rootTurnId: null,
      turnId: null,
      delegationRevision: 0,
      autoExchangeDepth: 0,
      hasDirectUserInput: false,
      userInputExcerpt: null,
    },
  });
  const allocate = (start: ThreadOperationRow, threadId: string) =>
    database.transaction(() => store.recordAllocation(allocation(start, threadId)));

  // Revision 0 says that there is no profile yet. The save stores revision 1, from which the tests
  // count.
  save(0);
  return { assistants, fixture, store, ann, assistant, source, run, save, allocation, allocate };
}

const start = { key: "start", command: "start", args: { profile: "notes", prompt: "Take notes" } };

test("a profile is saved and revoked on the revision that its owner saw", () => {
  const { assistants, ann, run, save } = openThreads();
  const conflict = { code: "assistant_thread_profile_conflict", status: 409 };
  // The profile now stands at 1, so a second creation with 0 is a conflict.
  assert.throws(() => save(0), conflict);
  // The revision fits here, so it is the epoch alone that gets the save refused.
  assert.throws(() => save(1, { epoch: "older" }), denied);
  assert.throws(() => save(1, { settings: undefined }), { code: "invalid_thread_argument" });
  // One reference can't be read and the other names a foreign server; the owner gets the same
  // answer to both.
  for (const reference of ["nonsense", "quillmoor://conversation/v1/elsewhere/t"]) {
    assert.throws(() => save(1, { reference }), { code: "assistant_thread_source_unavailable", status: 403 });
  }
  const { epoch } = assistants.registry.modelAuthority(ann);
  const revocation = { id: "notes", expectedRevision: 1, epoch };
  // A revocation is a revision too: 1 becomes 2, and the save below must therefore expect 2 and
  // yields an enabled revision 3.
  assert.deepEqual(run(ann, "profile-revoke", revocation), { id: "notes", revision: 2, enabled: false });
  // Saving with revision 0 creates a profile, but revoking an unknown one with 0 is denied.
  assert.throws(() => run(ann, "profile-revoke", { ...revocation, id: "none", expectedRevision: 0 }), denied);
  assert.deepEqual(save(2), { id: "notes", revision: 3, enabled: true });
});

test("every grant ends with its assistant's epoch, until its owner saves it again", () => {
  const { assistants, ann, assistant, source, run, save } = openThreads();
  const first = assistants.provision(ann, assistant);
  const usable = (bot: ActorContext) =>
    run<{ profiles: { id: string; revision: number }[] }>(bot, "profiles").profiles.map(({ id, revision }) => [
      id,
      revision,
    ]);
  assert.deepEqual(usable(first), [["notes", 1]]);
  const operation = run(first, "accept", start);

  // The claim resumes the same assistant, but both steps replace its epoch and clear its
  // credential, which is why it is provisioned a second time.
  assistants.run(ann, "revoke");
  assistants.run(ann, "claim");
  const second = assistants.provision(ann, assistant);
  // The owner still sees the profile, at its old revision 1 but disabled. The assistant's own list
  // below leaves it out.
  assert.deepEqual(run(ann, "human-profiles"), { profiles: [{ id: "notes", revision: 1, source, enabled: false }] });
  assert.deepEqual(usable(second), []);
  assert.throws(() => run(second, "guard", { profile: "notes" }), revoked);
  // The operation was accepted in the earlier epoch, so the same assistant can't read it in the
  // new one.
  assert.throws(() => run(second, "operation", { id: operation.id }), denied);
  // The change of epoch didn't raise the profile's revision, so the owner saves on 1. That binds
  // the grant to the present epoch and makes it usable as revision 2.
  save(1);
  assert.deepEqual(usable(second), [["notes", 2]]);
});

test("a guard answers the owner's authority for exactly the grant that is asked for", () => {
  const { assistants, fixture, ann, assistant, source, run } = openThreads();
  const bot = assistants.provision(ann, assistant);
  const { epoch } = assistants.registry.modelAuthority(ann);
  const guard = fixture.service.assistantThreadGuard(bot, "notes", 1, epoch);
  // The assistant asks, but the context in the answer is the owner's. It lasts 15 seconds on the
  // test's clock.
  assert.deepEqual(
    [guard.context.actorId, guard.profile.source, guard.sourceOwner, guard.expiresAt],
    [ann.actorId, source, ann.actorId, fixture.clock.time + 15_000],
  );
  // The stored revision is 1. A guard for another revision or epoch fails as revoked, although the
  // profile itself is in force.
  assert.throws(() => fixture.service.assistantThreadGuard(bot, "notes", 2), revoked);
  assert.throws(() => fixture.service.assistantThreadGuard(bot, "notes", 1, "older"), revoked);
  // A profile that was never saved has an error of its own, distinct from that of a grant that has
  // ended.
  assert.throws(() => run(bot, "guard", { profile: "other" }), { code: "assistant_thread_profile_required" });

  // Reads the flag anew each time, as it turns once the owner has written to the thread directly.
  const takenOver = () => run<{ takenOver: boolean }>(bot, "guard", { profile: "notes", threadId: "source" }).takenOver;
  assert.equal(takenOver(), false);
  fixture.service.orchestration.directUserInput("source", null);
  assert.equal(takenOver(), true);
});

test("an operation is accepted once per key, and its repeat needs no grant any more", () => {
  const { assistants, ann, assistant, run, save } = openThreads();
  const bot = assistants.provision(ann, assistant);
  const accepted = run(bot, "accept", start);
  // It is stored, and later versions compare theirs with it.
  assert.equal(accepted.fingerprint, sha256Hex('["start",{"profile":"notes","prompt":"Take notes"},null]'));
  // The save makes revision 2 and the revocation expects it, so the grant under which the
  // operation was accepted is gone before the repeat.
  save(1);
  const { epoch } = assistants.registry.modelAuthority(ann);
  run(ann, "profile-revoke", { id: "notes", expectedRevision: 2, epoch });

  // The arguments come in another order than in `start`. The repeat still matches, so the order of
  // the keys must not reach the fingerprint.
  assert.deepEqual(run(bot, "accept", { ...start, args: { prompt: "Take notes", profile: "notes" } }), accepted);
  const reused = { code: "assistant_thread_key_reused", status: 409 };
  // The same key with a `workId` added is another request, and reuse is reported before the
  // missing grant is.
  assert.throws(() => run(bot, "accept", { ...start, workId: "work" }), reused);
  // A new key is a new operation and needs a grant in force, unlike the repeat above.
  assert.throws(() => run(bot, "accept", { ...start, key: "another" }), revoked);
});

test("an allocated thread is its owner's alone, once and for good", () => {
  const { assistants, fixture, store, ann, assistant, run, allocation, allocate } = openThreads();
  const { service, database, host } = fixture;
  const bot = assistants.provision(ann, assistant);
  const accept = (key: string) => run(bot, "accept", { ...start, key });
  const operation = accept("first");
  const allocated = allocate(operation, "made");
  assert.equal(allocated.reference, encodeConversationRef({ serverId: host.serverId, threadId: "made" }));
  // Recording the same thread again gives the same row, so a report can be repeated.
  assert.deepEqual(allocate(operation, "made"), allocated);
  // The thread belongs to Ann although her assistant started it, and it has no parent.
  const { ownerActorId, parentThreadId, visibility } = service.orchestration.relation("made")!;
  assert.deepEqual([ownerActorId, parentThreadId, visibility], [ann.actorId, null, "visible"]);
  // One row after two recordings shows that the repeat added no second access entry.
  const access = database.prepare("SELECT creator_actor_id AS creator, access_mode AS mode FROM thread_access").all();
  assert.deepEqual(
    access.map((row) => ({ ...row })),
    [{ creator: ann.actorId, mode: "private" }],
  );

  // Three existing threads that an allocation must not take over: one of another person, one that
  // has a parent, and one whose access is already recorded as shared.
  const ben = fixture.human("Ben");
  fixture.ownThread(ben, "bens");
  fixture.ownThread(ann, "child", { parentThreadId: "source" });
  database.exec(`INSERT INTO thread_access VALUES ('${host.serverId}', 'open', '${ann.actorId}', 'shared', 1, 0)`);
  // A second operation without a thread is needed, since the first is bound to "made" and would
  // fail for that reason instead.
  const other = accept("second");
  for (const threadId of ["bens", "child", "open"]) {
    assert.throws(() => allocate(other, threadId), { code: "assistant_thread_identity_conflict", status: 409 });
  }
  // The operation keeps the thread it was first given, so a different one is refused with an error
  // of its own.
  assert.throws(() => allocate(operation, "elsewhere"), { code: "assistant_thread_identity_changed", status: 409 });
  assert.throws(() => store.recordAllocation({ ...allocation(other, "new"), owner: ben }), denied);
});

test("an assistant tells something only to threads that it started, under the profile as it then was", () => {
  const { assistants, ann, assistant, run, save, allocate } = openThreads();
  const bot = assistants.provision(ann, assistant);
  const { id } = run(bot, "accept", start);
  // The operation is read back first because the assistant is free to carry on from the stored
  // row, not just from the answer to `accept`.
  const { reference } = allocate(run(bot, "operation", { id }), "made");
  const tell = (key: string) => run(bot, "accept", { key, command: "tell", args: { reference, message: "More" } });
  // The thread is allocated, but its start isn't finished yet, and until then it can't be told
  // anything.
  assert.throws(() => tell("early"), denied);
  const finished = run(bot, "finish", { id, state: "submitted", result: { done: true } });
  assert.deepEqual([finished.state, finished.reference, finished.result], ["submitted", reference, '{"done":true}']);
  // The first outcome stands: a later "rejected" changes nothing and returns the row as submitted.
  assert.deepEqual(run(bot, "finish", { id, state: "rejected", result: null }), finished);

  assert.deepEqual(run(bot, "target", { reference }), finished);
  // The call names no profile. It is taken from the operation that started the thread.
  assert.equal(tell("first").profile_id, "notes");
  // The thread was started under revision 1. Saving makes 2, and although that profile is enabled,
  // a tell under the old grant is refused.
  save(1);
  assert.throws(() => tell("second"), revoked);
  // The start is returned although a tell was accepted after it, so a limit of 1 doesn't mean the
  // latest operation.
  assert.deepEqual(
    run<ThreadOperationRow[]>(bot, "list", { limit: 1 }).map((row) => row.id),
    [id],
  );
  // A limit must be given and be a whole number that isn't negative.
  for (const limit of [-1, 0.5, undefined]) {
    assert.throws(() => run(bot, "list", { limit }), { code: "invalid_thread_argument", status: 400 });
  }
});

test("an assistant sends what was accepted, unchanged, and follows its delivery", () => {
  const { assistants, fixture, ann, assistant, run, allocate } = openThreads();
  const bot = assistants.provision(ann, assistant);
  const { id, epoch } = run(bot, "accept", start);
  const reference = { serverId: fixture.host.serverId, threadId: "made" };
  const accepted = { id, profile: "notes", revision: 1, epoch, reference, content: "Take notes" };
  const send = (change: object = {}) => run<SendResult>(bot, "send", { ...accepted, ...change });
  const changed = { code: "assistant_thread_operation_changed", status: 409 };
  // No thread is recorded for the operation yet, so even the right reference counts as a change.
  assert.throws(() => send(), changed);
  // Asking before anything was sent is not an error but a plain answer that nothing was found.
  assert.deepEqual(run(bot, "delivery", { id }), { found: false });

  allocate(run(bot, "operation", { id }), "made");
  // Each case departs from the accepted operation in one field, so a refusal shows that this very
  // field is compared.
  for (const change of [
    { content: "Take money" },
    { reference: { ...reference, threadId: "source" } },
    { reference: null },
    { profile: "other" },
    { revision: 2 },
    { epoch: "older" },
  ]) {
    assert.throws(() => send(change), changed);
  }
  const sent = send();
  // Sending again returns the first result marked as replayed, with the same request id, so the
  // message isn't queued twice.
  assert.deepEqual(send(), { ...sent, replayed: true });
  const delivery = run<Delivery>(bot, "delivery", { id, native: true });
  assert.deepEqual(
    [delivery.receipt.requestId, delivery.receipt.mode, delivery.nativeBinding.threadId],
    [sent.requestId, "queue", "made"],
  );
});

/**
 * The part of a found delivery that the test reads. It asks with `native: true` to get the binding
 * as well as the receipt.
 */
interface Delivery {
  readonly receipt: ConversationDeliveryReceipt;
  readonly nativeBinding: ExecutionBinding;
}
