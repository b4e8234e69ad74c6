/*
 * Checks the owner against real worker threads, steering their order with held promises and a
 * shared gate instead of timers. A helper opens the fixture worker, collects what onFailure
 * reports and closes the owner after the test, ignoring a rejection there because the test may
 * have broken the owner on purpose. One test talks to a raw worker instead, and one runs a whole
 * program in a child process to see whether it ends.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { Worker } from "node:worker_threads";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { FixtureMethods, StartData } from "./client.fixture.ts";
import { ownerEntry, WorkerOwner, type WorkerOwnerOptions, WorkerOwnerUnavailable } from "./client.ts";
import { serializeError } from "./protocol.ts";

const entry = new URL("./client.fixture.ts", import.meta.url);

async function openOwner(t: TestContext, startData: StartData = {}, options: Partial<WorkerOwnerOptions> = {}) {
  const failures: WorkerOwnerUnavailable[] = [];
  const { owner, ready } = await WorkerOwner.open<FixtureMethods>(entry, {
    name: "Ledger",
    workerData: startData,
    onFailure: (error) => failures.push(error),
    ...options,
  });
  t.after(() => owner.close().catch(() => {}));
  return { owner, ready, failures };
}

test("calls run one at a time in order, and a concurrent read overtakes them", async (t) => {
  const { owner, ready } = await openOwner(t);
  assert.deepEqual(ready, { opened: true });
  const settled: string[] = [];
  const note = (value: unknown) => settled.push(String(value));
  // echo waits in the worker behind the held call, while letGo is a concurrent read and runs at
  // once; it answers first and so frees the other two.
  await Promise.all([owner.call.hold().then(note), owner.call.echo("after").then(note), owner.call.letGo().then(note)]);
  assert.deepEqual(settled, ["done", "let go", "after"]);
});

test("calls that arrive while the owner opens wait for it, concurrent reads too", async (t) => {
  const gate = new Int32Array(new SharedArrayBuffer(4));
  // A raw worker, since WorkerOwner.open hands out the owner only after it has opened and no call
  // could be made before.
  const worker = new Worker(entry, { workerData: { gate } satisfies StartData });
  t.after(() => worker.terminate());
  const answers: unknown[] = [];
  worker.on("message", (message) => answers.push(message.ready ?? message.value ?? message.error?.message));
  worker.postMessage({ id: 1, method: "echo", args: ["first"] });
  worker.postMessage({ id: 2, method: "letGo", args: [] });
  worker.postMessage({ id: 3, method: "__close__", args: [] });
  worker.postMessage({ id: 4, method: "echo", args: ["late"] });
  // The first message is the refusal of the late call, sent while the gate is shut. That call was
  // posted last, so all four requests have arrived by now.
  await once(worker, "message");
  Atomics.store(gate, 0, 1);
  Atomics.notify(gate, 0);
  await once(worker, "exit");
  // The reply to the close request has no value, hence the undefined at the end.
  assert.deepEqual(answers, ["Worker owner is closed", true, "first", "done", undefined]);
});

test("an error keeps its name, message and fields, and its class when the caller knows it", async (t) => {
  // Its constructor sets another message and code than the worker sends, so the assertions fail
  // unless those of the worker win.
  class Refusal extends Error {
    readonly code: string = "none";
    constructor() {
      super("A message of this side");
    }
  }
  const { owner } = await openOwner(t, {}, { errors: [Refusal] });
  const refusal = await owner.call.refuse("E1").catch((error) => error);
  assert.ok(refusal instanceof Refusal);
  assert.equal(refusal.stack, "Refusal: Refused with E1");
  assert.deepEqual({ ...refusal }, { name: "Refusal", code: "E1" });
  await assert.rejects(owner.call.fail("TypeError"), { name: "TypeError", message: "Wrong type" });
  await assert.rejects(owner.call.fail("a text"), { name: "Error", message: "a text" });
  assert.equal(await owner.call.echo("still there"), "still there");
});

test("an error can be sent whatever its thrower made of it", () => {
  const odd = Object.assign(new Error("Odd"), { name: () => "a function", code: "E1", retry: () => {} });
  assert.deepEqual(structuredClone(serializeError(odd)).fields, { code: "E1" });
  // Such an object has no toString, so simply turning it into text would throw.
  assert.deepEqual(serializeError(Object.create(null)).fields, {});
});

// constructor is a name that plain objects inherit, so a lookup in the worker that isn't limited
// to own methods would find a function for it.
for (const [why, call, message] of [
  ["has no such method", "constructor", "Unknown owner method constructor"],
  ["can't send the result", "answerFunction", /could not be cloned/],
] as const) {
  test(`a call fails alone when the owner ${why}`, async (t) => {
    const { owner, failures } = await openOwner(t);
    const calls = owner.call as unknown as Record<string, () => Promise<unknown>>;
    await assert.rejects(calls[call]!(), { message });
    assert.equal(await owner.call.echo(1), 1);
    assert.deepEqual(failures, []);
  });
}

test("a call fails alone when its argument can't be sent or too many wait", async (t) => {
  const { owner } = await openOwner(t, {}, { maxPending: 2 });
  await assert.rejects(
    owner.call.echo(() => {}),
    { message: "Ledger could not receive the call" },
  );
  // The failed echo no longer counts, so these two fill the limit of 2. The held call can't be
  // freed, because letGo needs a place as well.
  const held = [owner.call.hold(), owner.call.echo(2)];
  await assert.rejects(owner.call.letGo(), { message: "Ledger is busy" });
  // The worker was never asked to close, so its end is all that the held calls can hear of.
  await assert.rejects(owner.close(), { message: "Ledger is busy" });
  for (const call of held) await assert.rejects(call, { message: "Ledger stopped" });
});

for (const [why, method, message, cause] of [
  ["loses its state", "loseState", "Ledger failed", "Rollback failed"],
  ["reads concurrently but late", "readLater", "Ledger failed", "Concurrent owner reads must be synchronous"],
  ["crashes", "crash", "Ledger failed", "Crashed"],
  ["exits", "exit", "Ledger stopped", undefined],
] as const) {
  test(`an owner that ${why} is given up for good`, async (t) => {
    const { owner, failures } = await openOwner(t);
    const failed = assert.rejects(owner.call[method]());
    // Waits for an answer that can't come, and so shows that giving up the owner reaches calls
    // other than the one that caused it.
    const waiting = owner.call.hold().catch((error) => error);
    await failed;
    const unavailable = await waiting;
    assert.ok(unavailable instanceof WorkerOwnerUnavailable);
    assert.equal(unavailable.message, message);
    assert.equal((unavailable.cause as Error | undefined)?.message, cause);
    assert.equal(owner.unavailable, unavailable);
    await assert.rejects(owner.call.echo(1), (error) => error === unavailable);
    // Must not reject: the owner is already given up, so this sends no close request and only
    // makes sure that the worker has stopped.
    await owner.close();
    assert.deepEqual(failures, [unavailable]);
  });
}

test("closing lets every earlier call finish and refuses later ones", async (t) => {
  const { owner, failures } = await openOwner(t);
  const earlier = Promise.all([owner.call.log("one"), owner.call.log("two"), owner.call.finished()]);
  const closing = owner.close();
  assert.equal(owner.close(), closing);
  // close marks the owner closed before it returns, so this call is refused on this side and never
  // reaches the worker.
  await assert.rejects(owner.call.echo(1), { message: "Ledger is closed" });
  await closing;
  // log answers with the new length of its list, hence 1 and 2.
  assert.deepEqual(await earlier, [1, 2, ["one", "two"]]);
  assert.deepEqual(failures, []);
});

test("a resource that fails to close fails the close", async (t) => {
  const { owner, failures } = await openOwner(t, { failsToClose: true });
  await assert.rejects(owner.close(), { message: "Can't close" });
  assert.equal(failures.length, 1);
});

test("an owner that can't open says why", async (t) => {
  // The failure to open marks the owner closed, so the worker's exit isn't taken for a second
  // failure and onFailure stays silent.
  await assert.rejects(openOwner(t, { failsToOpen: true }, { onFailure: assert.fail }), {
    name: "Refusal",
    code: "corrupt",
  });
  await assert.rejects(openOwner(t, { exitsOnOpening: true }), { message: "Ledger stopped" });
});

test("an idle owner lets the process end, a pending call holds it", (t) => {
  const directory = temporaryDirectory(t);
  const program = join(directory, "program.ts");
  writeFileSync(
    program,
    `import { WorkerOwner } from "${new URL("./client.ts", import.meta.url)}";
    const { owner } = await WorkerOwner.open(new URL("${entry}"), { name: "Ledger", workerData: {} });
    owner.call.echo("answered").then(console.log);`,
  );
  // A worker that held the process would run into the timeout, and the status would then be null
  // instead of 0.
  const { stdout, status } = spawnSync(process.execPath, [program], { encoding: "utf8", timeout: 20_000 });
  assert.deepEqual({ stdout, status }, { stdout: "answered\n", status: 0 });
});

test("a worker program is found beside its caller", () => {
  for (const [caller, found] of [
    ["file:///app/src/locks.ts", "file:///app/src/lock.worker.ts"],
    ["file:///app/dist/main.mjs", "file:///app/dist/lock-worker.mjs"],
  ] as const) {
    assert.equal(ownerEntry(caller, "lock").href, found);
  }
});
