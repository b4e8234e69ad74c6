/*
 * Runs two writers against one server database: a worker that creates bots, each write waiting for
 * this thread's approval, and a service on this thread that sends, authorizes, starts and binds.
 * The two loops share the event loop and the `isWorking` flag, and the test passes if no call on
 * either side fails.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import { SERVER_DATABASE } from "@quillmoor/storage-node/server-directory";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import { ActorStore } from "../../identity/actors/actor-store.ts";
import { answerPending, serveCommitFence } from "../../identity/fenced-writes/commit-fence.ts";
import type { IdentityWriteMethods } from "../../identity/fenced-writes/identity-write-owner.ts";
import { inputIdOf } from "../../ledger/input-origins.ts";
import { ScriptedEngineHost } from "../../testing/scripted-engine-host.ts";
import { Collaboration } from "../collaboration.ts";

const ROUNDS = 100;

test("bindings, sends and turns go on while the storage waits for an approval, and none is refused", async (t) => {
  const { service, actors, createBot } = await startServer(t);
  // A day ahead, so Ann's standing can't run out during the rounds.
  const expiresAt = Date.now() + 86_400_000;
  const ann = actors.resolveHuman({ provider: "corp", subject: "ann", displayName: "Ann", expiresAt })!;
  const { id: helper } = actors.createSession("Helper", "test");
  let isWorking = true;
  const administer = async () => {
    // A thread that blocked instead of approving would let the write run into its time-out.
    while (isWorking) await createBot();
  };
  const work = async () => {
    // Every round has a thread and an idempotency key of its own, so no send is taken for a repeat
    // of an earlier one.
    for (let round = 0; round < ROUNDS; round += 1) {
      const threadId = `thread-${round}`;
      const reference = { serverId: "server-1", threadId };
      const body = { reference, content: "Go on", idempotencyKey: threadId };
      const inputId = inputIdOf(service.sendConversation(ann, body).requestId!);
      service.authorizeExecution(ann, threadId, inputId);
      service.executionStarted(threadId, inputId, "turn");
      // Each bind passes the epoch that the rounds before have reached: 0 in the first and 99 in
      // the last, which leaves 100.
      await service.bind(helper, threadId, round, () => {});
      // Gives the event loop a turn, in which the worker's replies arrive and `administer` can
      // begin its next write.
      await nextTurn();
    }
    // Ends the other loop, which would otherwise keep `Promise.all` from settling.
    isWorking = false;
  };
  await Promise.all([administer(), work()]);
  assert.equal(service.binding(helper)?.epoch, ROUNDS);
});

/** The service beside the engine host, while a worker owns the database and writes what this thread approves. */
async function startServer(context: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-beside-"));
  // Shared memory is not copied when it is passed to a worker, so both threads see the same fence.
  const identityFence = new SharedArrayBuffer(16);
  const { owner } = await WorkerOwner.open<IdentityWriteMethods>(
    new URL("../../identity/fenced-writes/identity-write-owner.fixture.ts", import.meta.url),
    { name: "Server owner", workerData: { directory, data: { identityFence } } },
  );
  const approve = () => true;
  // The connection gets its own way to answer a waiting approval, beside the serving that starts
  // on the next line.
  const network = attachServerDatabase(join(directory, SERVER_DATABASE), () => answerPending(identityFence, approve));
  const stopServing = serveCommitFence(identityFence, approve);
  const actors = new ActorStore(network);
  const service = new Collaboration(network, actors, new ScriptedEngineHost());
  // The order matters: the fence is served until the owner has closed, so that a last write can
  // still be approved, and the directory goes only after both sides have let go of the database.
  context.after(async () => {
    await service.close();
    await owner.close();
    stopServing();
    network.close();
    rmSync(directory, { recursive: true });
  });
  return { service, actors, createBot: () => owner.call.createSession(1, "Bot", "test") };
}
