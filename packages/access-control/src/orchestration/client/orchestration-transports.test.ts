/*
 * Exercises the storage client against real worker threads and database files: queueing, closing,
 * lock waits, failed starts and a worker that dies. Locks are taken through the test's own
 * connection to the same file. The mocked console.error counts how often a storage is reported as
 * lost, which a deliberate close must not cause.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, type TestContext, test } from "node:test";
import { pathToFileURL } from "node:url";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { installCommunicationExtension } from "../../channels/communication-extension.ts";
import { openOrchestrationRuntimeCompanion } from "./orchestration-runtime-companion.ts";

// Every worker loads the extension of the thread that starts it. This one fails oddly, and ends its worker at a word.
const directory = mkdtempSync(join(tmpdir(), "quillmoor-extension-"));
const extension = join(directory, "extension.mjs");
// The code property is a function, which structured cloning refuses, so the worker can't post this
// error as it stands. The channel is unreferenced so that it doesn't keep the worker alive by
// itself.
writeFileSync(
  extension,
  `export const communicationExtension = {
     synchronize() {
       throw Object.assign(new Error("odd"), { code: () => "no port takes a function" });
     },
   };
   const word = new BroadcastChannel("end of the worker");
   word.onmessage = () => process.exit(0);
   word.unref();`,
);
// This must come before a storage is opened, because the transport reads the module's address when
// it creates its worker.
installCommunicationExtension({}, pathToFileURL(extension).href);
after(() => rmSync(directory, { recursive: true }));

function openStorage(t: TestContext) {
  const { database, location } = openTestServerFile(t);
  const storage = openOrchestrationRuntimeCompanion(location);
  // Some tests close the storage themselves or lose its worker, so a failure of this second close
  // is ignored.
  t.after(() => storage.close().catch(() => {}));
  return { storage, database, location };
}

test("requests made before the start are served in order, as many as fit, and a close lets them finish", async (t) => {
  const lost = t.mock.method(console, "error", () => {});
  const { storage } = openStorage(t);
  // 128 is the capacity of the worker transport, so these calls fill it and the next request is
  // refused at once.
  const observed = Array.from({ length: 128 }, (_, index) =>
    storage.observe({ threadId: "thread", rootTurnId: null, turnId: null, state: `state ${index}` }, index),
  );
  await assert.rejects(storage.pendingAcks(), { message: "Orchestration storage queue is full" });
  // One settled request frees one place, which targets then takes.
  await observed[0];
  const threads = storage.targets(true, 0);
  const closing = storage.close();
  await assert.rejects(storage.pendingAcks(), { message: "Orchestration storage is closing" });
  assert.equal(storage.close(), closing);
  await closing;
  // The 128 observations name the same thread, so one id comes back. The request was made before
  // the close and is still answered.
  assert.deepEqual(await threads, ["thread"]);
  assert.equal(lost.mock.callCount(), 0);
});

// Blocking this thread for 200 ms lets the reply to the close and the exit pile up. The exit is
// then handled before close has resumed, which is why the transport puts off its report by a
// microtask.
test("a storage that was closed isn't reported as lost, even when its end is noticed late", async (t) => {
  const lost = t.mock.method(console, "error", () => {});
  const { storage } = openStorage(t);
  await storage.start();
  const closing = storage.close();
  // The worker ends meanwhile, so that its last reply and its exit arrive together.
  setImmediate(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200));
  await closing;
  assert.equal(lost.mock.callCount(), 0);
});

test("an operation waits for a lock of 100 ms, and gives up on one that lasts", async (t) => {
  const { storage, database } = openStorage(t);
  await storage.start();
  // BEGIN IMMEDIATE takes the write lock at once, so the worker's update finds the file busy until
  // the COMMIT.
  database.exec("BEGIN IMMEDIATE");
  const claim = storage.claimTitleWrite("operation");
  setTimeout(() => database.exec("COMMIT"), 100);
  // No operation of this id was stored, so the claim changes no row; false shows that the
  // statement did run once the lock was gone.
  assert.equal(await claim, false);

  database.exec("BEGIN IMMEDIATE");
  const started = performance.now();
  await assert.rejects(storage.claimTitleWrite("operation"), { message: "database is locked" });
  assert.ok(performance.now() - started >= 5000);
  database.exec("COMMIT");
  assert.equal(await storage.claimTitleWrite("operation"), false);
});

for (const [why, prepare, message] of [
  ["the file is missing", () => "/nowhere/server.sqlite", "Managed Server database is unavailable"],
  ["the path is relative", () => "server.sqlite", "Managed Server database is unavailable"],
  [
    "the file isn't managed",
    (t: TestContext) => {
      const { database, location } = openTestServerFile(t);
      // Leaving WAL mode makes the file one that the worker refuses to attach.
      database.exec("PRAGMA journal_mode=DELETE");
      return location;
    },
    "Orchestration worker requires managed WAL storage",
  ],
] as const) {
  test(`the process survives a start that nobody awaits when ${why}`, async (t) => {
    const logged = Promise.withResolvers<void>();
    // The report doubles as the signal that the start has failed, so the test can wait for it
    // without touching the storage.
    const lost = t.mock.method(console, "error", () => logged.resolve());
    const storage = openOrchestrationRuntimeCompanion(prepare(t));
    await logged.promise;
    await assert.rejects(storage.pendingAcks(), { message });
    await assert.rejects(storage.close(), { message });
    assert.equal(lost.mock.callCount(), 1);
  });
}

test("a failure that can't be copied ends its request and no other", async (t) => {
  const { storage } = openStorage(t);
  const odd = storage.synchronizeChannels({ method: "connectionCapabilities", params: {} });
  // Sent before the odd request settles, this one waits behind it in the worker and shows that the
  // chain goes on.
  const next = storage.pendingAcks();
  await assert.rejects(odd, { message: /could not be cloned/ });
  assert.deepEqual(await next, []);
});

test("a worker that dies fails what is pending and all that comes after", async (t) => {
  const lost = t.mock.method(console, "error", () => {});
  const { storage, database } = openStorage(t);
  await storage.start();
  // The lock keeps both claims unsettled: the first is being retried and the second waits for its
  // turn when the worker ends.
  database.exec("BEGIN IMMEDIATE");
  const pending = [storage.claimTitleWrite("a"), storage.claimTitleWrite("b")];
  const word = new BroadcastChannel("end of the worker");
  word.postMessage("end");
  word.close();
  for (const request of pending) await assert.rejects(request, { message: "Orchestration storage worker exited" });
  await assert.rejects(storage.pendingAcks(), { message: "Orchestration storage worker exited" });
  assert.equal(lost.mock.callCount(), 1);
  database.exec("COMMIT");
});
