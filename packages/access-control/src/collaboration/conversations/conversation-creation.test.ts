/*
 * Runs the creation path against a real test database and a scripted engine host, and checks what
 * a repeated operation key answers after success, refusal, interruption or storage failure.
 * openServer keeps the database, the receipts and the host together, while each start() builds a
 * new service on top of them, so whatever a second service knows comes from stored receipts. Tests
 * bend the shared host or the shared receipts object before calling create, and several then
 * compare the number of host calls to show that a repeat did not reach the host. The last test
 * covers input, rights and server capabilities, which are checked before the host is called.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { conversationCreationMethods } from "@quillmoor/storage-node/storage-methods/conversation-creations";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import type { TrustedSubmission } from "../../ledger/execution-port.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import { ScriptedEngineHost } from "../../testing/scripted-engine-host.ts";
import { openTestCollaboration, TestCollaboration } from "../../testing/test-collaboration.ts";
import type { CreationReceipts } from "../core/attached-parts.ts";

const BODY = { serverId: "server-1", cwd: "/srv", content: "Hello", operationKey: "key" };
const DENIED = { status: 403, code: "conversation_action_denied" };
const REF = { serverId: "server-1", threadId: "created-1" };
const UNKNOWN = { operationKey: "key", ref: null, creationState: "unknown", firstMessageState: "unknown" };
const CREATED = { operationKey: "key", ref: REF, creationState: "created", firstMessageState: "submitted" };

/** A server whose service can be started again over the same database, beside the same engine host. */
function openServer() {
  const server = openTestServerDatabase();
  const host = new ScriptedEngineHost();
  // The storage's own methods, called without a worker between.
  const receipts = conversationCreationMethods(server.database) as unknown as CreationReceipts;
  // May be called more than once. Each call makes its own service, while receipts and the host's
  // call log carry over from the previous one.
  const start = () => {
    const fixture = new TestCollaboration(server, server.clock, { creationReceipts: receipts }, host);
    const ann = fixture.human("Ann");
    const { service } = fixture;
    // A change overrides members of BODY, and a member set to undefined there removes its default,
    // as the target tests do with cwd.
    const create = (change: object = {}) => service.createConversation(ann, { ...BODY, ...change });
    const lookUp = () => service.lookupCreation(ann, { serverId: "server-1", operationKey: "key" });
    return { fixture, ann, create, lookUp };
  };
  return { host, receipts, database: server.database, start };
}

test("a conversation is created once per key, and the key stands for one request", async () => {
  const { host, database, start } = openServer();
  const { create, lookUp } = start();
  assert.deepEqual(await lookUp(), { found: false, serverId: "server-1", operationKey: "key" });
  assert.deepEqual(await create(), CREATED);
  // Naming "read-only" gives the same fingerprint as leaving the mode out, so this is a repeat and
  // not a conflict.
  assert.deepEqual(await create({ initialPermissionMode: "read-only" }), CREATED);
  assert.deepEqual(await lookUp(), { found: true, receipt: CREATED });
  // The same key with other content has another digest, so it is refused instead of being answered
  // with the first conversation.
  await assert.rejects(create({ content: "Other" }), { status: 409, code: "idempotency_key_reused" });
  assert.equal(host.calls.length, 1);
  // Digests are compared for as long as their receipts are kept, which is for ever.
  const stored = database.prepare("SELECT fingerprint FROM conversation_creation_receipts").get();
  // This literal pins the digest of BODY. Reordering the hashed members or changing a default
  // would alter it, and requests repeated after an upgrade would then conflict with their own
  // stored receipts.
  assert.equal(stored?.fingerprint, "0d22ae7bdf6d19be7ed45812ae7a8356bf7f730d4199e552ac4bfb661cb296b7");
});

type Server = ReturnType<typeof openServer>;
/** Goes as far as the creation got. */
type Death = () => Promise<never>;

// Each row stops the creation one step later and names the outcome that a later service can read
// from the receipt: claimed gives no ref, while both later stops give the ref with an unknown
// first message.
for (const [when, kill, known] of [
  ["before the host allocated a thread", ({ host }: Server, die: Death) => host.during("create", die), UNKNOWN],
  [
    "before the host took the first message",
    ({ host }: Server, die: Death) => {
      host.create = async (_target, _message, _key, _submission, allocated) => {
        await allocated?.(REF);
        return die();
      };
    },
    { ...CREATED, firstMessageState: "unknown" },
  ],
  [
    "before the first message was recorded",
    ({ receipts }: Server, die: Death) => {
      // The receipts object is shared by both services, so this stays replaced after the restart.
      // The repeat is answered from the claim and does not get as far as this method.
      Object.assign(receipts, { recordConversationFirstInput: die });
    },
    { ...CREATED, firstMessageState: "unknown" },
  ],
] as const) {
  test(`a creation that ended ${when} is not done again, and its key tells how far it got`, async () => {
    const server = openServer();
    const death = Promise.withResolvers<void>();
    kill(server, () => {
      death.resolve();
      // A promise that never settles leaves the first creation hanging for good, with none of its
      // later steps or error handling run, much like a process that stopped there.
      return new Promise(() => {});
    });
    // Not awaited, because this creation never finishes. The death promise tells when it has
    // reached the chosen point.
    void server.start().create();
    await death.promise;

    const restarted = server.start();
    const calls = server.host.calls.length;
    assert.deepEqual(await restarted.create(), known);
    assert.deepEqual(await restarted.lookUp(), { found: true, receipt: known });
    assert.equal(server.host.calls.length, calls);
  });
}

test("a host's final refusal is the answer to every repeat, and any other failure leaves the outcome open", async () => {
  const { host, receipts, start } = openServer();
  const { create, lookUp } = start();
  // Scripts the host's create to throw this status and code, replacing the failure set before.
  const fail = (status: number, code: string) =>
    host.during("create", () => {
      throw new CollaborationError(status, code);
    });
  const forbidden = { status: 403, code: "creation_forbidden" };
  fail(403, "creation_forbidden");
  await assert.rejects(create(), forbidden);
  // The second refusal comes from the stored receipt with the same status and code. The count of
  // three host calls at the end leaves no room for another call here.
  await assert.rejects(create(), forbidden);
  const receipt = { ...UNKNOWN, creationState: "rejected", rejectionCode: "creation_forbidden" };
  assert.deepEqual(await lookUp(), { found: true, receipt });

  // Finality hangs on status and code together: "403 creation_forbidden" is recorded, but 503 with
  // the same code is not. The receipt stays claimed, so the repeat answers "unknown" without
  // asking the host.
  fail(503, "creation_forbidden");
  await assert.rejects(create({ operationKey: "busy" }), { status: 503 });
  assert.deepEqual(await create({ operationKey: "busy" }), { ...UNKNOWN, operationKey: "busy" });

  // Even when storing the refusal fails, the caller has to get the host's own error and not the
  // storage's.
  const rejectConversationAllocation = () => Promise.reject(new Error("The storage is gone"));
  Object.assign(receipts, { rejectConversationAllocation });
  fail(400, "invalid_cwd");
  await assert.rejects(create({ operationKey: "unrecorded" }), { status: 400, code: "invalid_cwd" });
  assert.equal(host.calls.length, 3);
});

test("a host that allocates on another server, or nothing at all, has created nothing", async () => {
  const { host, start } = openServer();
  const { create } = start();
  host.create = async (_target, _message, _key, _submission, allocated) => {
    // The allocation callback throws on the foreign server id before anything is recorded, so the
    // line after it is not reached.
    await allocated?.({ ...REF, serverId: "server-2" });
    return CREATED as never;
  };
  await assert.rejects(create(), { message: "Creation returned a different Server" });
  host.create = async () => CREATED as never;
  // Here the host claims success without ever calling the allocation callback. A new key is
  // needed, since the first one is already claimed.
  await assert.rejects(create({ operationKey: "other" }), { message: "Creation result has no committed allocation" });
});

test("with or without receipts, a creation is checked again after the host's answer, and closing waits for it", async () => {
  // The first fixture keeps receipts and the second is opened without them, so both creation paths
  // go through the same checks.
  for (const fixture of [openServer().start().fixture, openTestCollaboration()]) {
    const { service, host } = fixture;
    const ann = fixture.human("Ann");
    host.during("create", async () => {
      const { resourceOwner, validUntil } = host.calls[0]!.args[3] as TrustedSubmission;
      // The submission's limit of 7 is earlier than the expiry of Ann's context, and the earlier
      // of the two is what reaches the host.
      assert.deepEqual([resourceOwner.id, validUntil], [`conversation-create:${ann.actorId}`, 7]);
      resourceOwner.assertCurrent();
      // Without receipts the host can be called before createConversation has added the attempt to
      // the set that closing waits for. Yielding a turn lets that happen first.
      await setImmediate();
      const closing = service.close();
      assert.throws(resourceOwner.assertCurrent, DENIED);
      // Closing must not be awaited here: it waits for the creation, which waits for this
      // callback. The race shows that it is still pending after another turn.
      assert.equal(await Promise.race([closing, setImmediate("waiting")]), "waiting");
    });
    await assert.rejects(service.createConversation(ann, BODY, { validUntil: 7 }), DENIED);
  }
});

test("a conversation is created by those who may, where the server offers it", async () => {
  const fixture = openTestCollaboration();
  const { service, host } = fixture;
  const ann = fixture.human("Ann");
  // Server-2 offers creation but no choice of permission mode, and server-3 offers neither.
  host.servers.push(
    { serverId: "server-2", capabilities: { create: true } },
    { serverId: "server-3", capabilities: {} },
  );
  // A target needs a project or a directory, and a directory has to be valid even beside a
  // project, as the "/srv\n/etc" row shows.
  for (const [code, change] of [
    ["invalid_creation_target", { cwd: undefined }],
    ["invalid_creation_target", { cwd: "srv" }],
    ["invalid_creation_target", { cwd: "/srv\n/etc", projectId: "project" }],
    ["invalid_permission_mode", { initialPermissionMode: "all" }],
    ["invalid_operation_key", { operationKey: "a\tb" }],
    ["conversation_unavailable", { serverId: "elsewhere" }],
    ["unsupported_capability", { serverId: "server-2", initialPermissionMode: "full" }],
    ["unsupported_capability", { serverId: "server-3" }],
  ] as const) {
    await assert.rejects(service.createConversation(ann, { ...BODY, ...change }), { code });
  }
  await assert.rejects(service.createConversation(fixture.bot("Helper"), BODY), DENIED);
  assert.equal(host.calls.length, 0);
  // A project alone is enough. The target then holds no cwd member at all, which the strict
  // comparison below would notice.
  assert.deepEqual(
    await service.createConversation(ann, { ...BODY, serverId: "server-2", cwd: undefined, projectId: "p" }),
    {
      ...CREATED,
      ref: { ...REF, serverId: "server-2" },
    },
  );
  assert.deepEqual(host.calls.at(-1)?.args[0], { serverId: "server-2", projectId: "p" });
});
