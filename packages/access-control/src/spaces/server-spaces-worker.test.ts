/*
 * Starts the spaces worker in real threads and checks what comes back over its port. A helper
 * waits for the worker's first message, the ready news, and hands back a function that posts one
 * request and takes the next message as its reply, so requests must be awaited one at a time. The
 * cases cover a worker that owns a directory, one that joins a file held open by the test,
 * messages that are no requests, and starts that fail.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { dirname } from "node:path";
import { type TestContext, test } from "node:test";
import { Worker } from "node:worker_threads";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { openServerDatabase } from "@quillmoor/storage-node/server-database";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "../identity/actors/actor-store.ts";
import { MembershipStore } from "../identity/permissions/membership-store.ts";
import { signInHuman } from "../testing/test-actors.ts";
import type {
  ServerSpacesProjection,
  ServerSpacesReady,
  ServerSpacesWorkerData,
  SpaceDirectory,
  SpaceMemberView,
} from "./server-spaces-contract.ts";

const LIST = { method: "command", command: { action: "list" } };

/** What the requests of these tests are answered. */
interface Answer {
  /**
   * Echoed as it was sent, so it can be a number, a string or undefined.
   */
  readonly id: unknown;
  readonly result: SpaceDirectory & { readonly members: readonly SpaceMemberView[] };
  readonly projection: ServerSpacesProjection;
}

/** Starts the worker and waits for its news; a start that fails rejects with the thread's error. */
async function startWorker(t: TestContext, workerData: ServerSpacesWorkerData) {
  const worker = new Worker(new URL("./server-spaces.worker.ts", import.meta.url), { workerData });
  // Registered before the wait below, so a thread whose start fails is cleaned up too.
  t.after(() => worker.terminate());
  // `once` rejects if the worker emits "error" while it waits, which is how a throw during the
  // worker's start reaches a test.
  const [ready] = (await once(worker, "message")) as [ServerSpacesReady];
  const ask = async (message: unknown) => {
    worker.postMessage(message);
    // The reply is matched by arrival and not by id. The listener is added in the same turn as the
    // post, so the reply can't come before it.
    const [reply] = (await once(worker, "message")) as [Answer];
    return reply;
  };
  return { worker, ready, ask };
}

test("a worker that owns a directory serves one local human, until it closes", async (t) => {
  const directory = temporaryDirectory(t);
  const { worker, ready, ask } = await startWorker(t, { directory, ownerActorId: "somebody else" });
  const local = ready.localContext!;
  assert.deepEqual([ready.type, ready.outcome?.status, local.expiresAt], ["ready", "fresh", Number.MAX_SAFE_INTEGER]);
  assert.equal(ready.projection.spaces[0]?.ownerActorId, local.actorId);
  // The first worker still holds the directory.
  await assert.rejects(startWorker(t, { directory }), { code: "ELOCKED" });

  // The context sent here names somebody else, yet the answer is for the local human. That `rest`
  // holds nothing but the id shows that a read carries no projection.
  const { result, ...rest } = await ask({ id: 7, context: { actorId: "somebody else" }, ...LIST });
  assert.deepEqual([rest, result.actorId], [{ id: 7 }, local.actorId]);
  const members = await ask({ id: 8, method: "command", command: { action: "members", spaceId: "myself" } });
  assert.equal(members.result.members[0]?.displayName, "Local user");

  // Listened for before the close is asked, because the thread may end soon after its reply and a
  // later listener would miss it.
  const ended = once(worker, "exit");
  assert.deepEqual(await ask({ id: 9, method: "close" }), { id: 9, result: null });
  await ended;
  const again = await startWorker(t, { directory });
  assert.deepEqual([again.ready.outcome?.status, again.ready.localContext], ["up-to-date", local]);
});

test("a worker that joins an owner's file writes beside it, for the callers that its requests name", async (t) => {
  const server = openTestServerFile(t);
  const actors = new ActorStore(server, server.clock.now);
  const [ada, ben] = ["ada", "ben"].map((name) => signInHuman(actors, server.clock, name));
  new MembershipStore(server).setActor(ada!.actorId, "admin", true, "test");
  // No owner is named here; the first space goes to Ada, the one human made admin above.
  const { ready, ask } = await startWorker(t, { path: server.location, bootstrapInstance: true });
  assert.deepEqual([ready.outcome, "localContext" in ready], [null, false]);
  assert.equal(ready.projection.spaces[0]?.ownerActorId, ada!.actorId);
  assert.equal((await ask({ id: "a", context: ben, ...LIST })).result.actorId, ben!.actorId);

  // Holds the write lock for about 100 ms while the worker wants to write. The create below
  // succeeds because the worker's connection waits for the lock instead of failing at once.
  server.database.exec("BEGIN IMMEDIATE");
  setTimeout(() => server.database.exec("COMMIT"), 100);
  const create = { id: "b", method: "command", context: ben, command: { action: "create", name: "team" } };
  assert.equal((await ask(create)).projection.spaces.length, 2);
});

test("a message that is no request is answered, and the next one served", async (t) => {
  const { ask } = await startWorker(t, { directory: temporaryDirectory(t) });
  const error = { rpcCode: -32602, reason: "invalid", message: "Server action unavailable" };
  // The id key is there with the value undefined, which the strict comparison tells apart from a
  // missing key.
  assert.deepEqual(await ask(null), { id: undefined, error });
  assert.deepEqual(await ask({ id: 1, method: "list" }), { id: 1, error });
  assert.equal((await ask({ id: 2, ...LIST })).result.spaces.length, 1);
});

test("a worker without its local human doesn't start, and leaves the directory free", async (t) => {
  const directory = temporaryDirectory(t);
  const { ready, ask } = await startWorker(t, { directory });
  // Frees the directory, so that the test can open the database itself and disable the human.
  await ask({ method: "close" });
  const owner = await openServerDatabase(directory);
  new ActorStore(owner).setEnabled(ready.localContext!.actorId, false, "test");
  await owner.close();
  // The second attempt shows that the first one closed what it had opened; otherwise it would fail
  // with a lock error instead of this message.
  for (let attempt = 0; attempt < 2; attempt += 1) {
    await assert.rejects(startWorker(t, { directory }), { message: "Local human could not be established" });
  }
});

test("a worker says why it can't start", async (t) => {
  const server = openTestServerFile(t);
  server.database.exec("PRAGMA journal_mode=DELETE");
  // In turn: a file in another journal mode, a path that is a directory, a path with nothing
  // there, and neither a path nor a directory to start from.
  for (const [workerData, failure] of [
    [{ path: server.location }, { message: "Server storage requires managed WAL" }],
    [{ path: dirname(server.location) }, { message: "Managed Server database unavailable" }],
    [{ path: `${server.location}.missing` }, { code: "ENOENT" }],
    [{}, { code: "ERR_INVALID_ARG_TYPE" }],
  ] as const) {
    await assert.rejects(startWorker(t, workerData), failure);
  }
  // Imported on the test's own thread, the module finds no parent port and throws before it opens
  // anything.
  await assert.rejects(import("./server-spaces.worker.ts"), { message: "Server space storage needs a Worker" });
});
