/*
 * Drives the delivery pass by pass against a test engine host and checks the state and reason in
 * which each request ends. `openDelivery` sets up a person who may put a bot to work; a test then
 * asks, pumps and reads the outcome. Hooks set with `host.during` run in the middle of a host
 * call, which is how rights end, connections break or the service closes at an exact moment, while
 * `report` changes what the host says of an input it has taken. Hooks for the same member are used
 * up one call at a time, in the order they were set.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { ExecutionReceipt } from "../../ledger/execution-port.ts";
import { updateExecutionRequest } from "../../ledger/execution-state.ts";
import { type InputOrigin, inputIdOf } from "../../ledger/input-origins.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";

const REFUSED = Object.assign(new Error("refused"), { code: -32600 });

test("an input is handed over once its transfer is on record, and followed into its turn", async (t) => {
  const { service, host, ask, outcome, report, called } = await openDelivery(t);
  const id = ask("Hello");
  // Looked at from inside the host's call: the transfer must already be stored by then, or a crash
  // at this point would leave a row that looks as if it had never been offered.
  host.during("add", () => assert.deepEqual(outcome(id), ["transferring", null]));
  await service.pump();
  assert.deepEqual(outcome(id), ["queued", null]);
  assert.match(host.inputs.get(id)!.text, /^\[External message .*\]\nHello$/);
  report(id, { state: "delivered", targetTurnId: "turn-1" });
  await service.pump();
  assert.deepEqual(outcome(id), ["injected", null]);
  await service.pump();
  // The host is asked for a receipt before the first `add`, in case it already has the input. The
  // third pass adds no call, because an injected request is settled.
  assert.deepEqual(called(), ["receipt", "add", "receipt"]);
});

for (const [what, receipt, expected] of [
  ["delivered it into a turn", { state: "delivered", targetTurnId: "turn-1" }, ["injected", null]],
  ["delivered it somewhere", { state: "delivered", targetTurnId: "unknown" }, ["submitted", null]],
  ["works on it", { state: "dispatching" }, ["unknown", "engine_outcome_unknown"]],
  ["discarded it", { state: "discarded" }, ["rejected", "queue_discarded"]],
  ["speaks of another input", { id: "queue-9", state: "delivered" }, ["unknown", "receipt_identity_mismatch"]],
  ["forgot it", null, ["unknown", "handoff_unconfirmed"]],
] as const) {
  test(`a queued request is followed when the engine host ${what}`, async (t) => {
    const { service, ask, outcome, report, called } = await openDelivery(t);
    const id = ask("Hello");
    await service.pump();
    report(id, receipt);
    await service.pump();
    assert.deepEqual(outcome(id), expected);
    // One more pass shows that no answer leads to a second `add`, not even that of a host which no
    // longer knows the input: it may have been run already.
    await service.pump();
    assert.equal(called().filter((member) => member === "add").length, 1);
  });
}

test("what changes while the engine host looks for a receipt still stops the hand-over", async (t) => {
  const { service, host, ask, outcome, revoke, database, called } = await openDelivery(t);
  const [forbidden, cancelled] = [ask("One"), ask("Two")];
  // The first hook meets the lookup for "One", the second the lookup for "Two". The permission is
  // gone for both by then, but a request that was cancelled meanwhile stays cancelled and isn't
  // overwritten with a rejection.
  host.during("receipt", () => revoke());
  host.during("receipt", () => {
    const change = { id: cancelled, state: "cancelled", reason: null, queueId: null, turnId: null, now: 1 } as const;
    updateExecutionRequest(database, change);
  });
  await service.pump();
  assert.deepEqual(outcome(forbidden), ["rejected", "authorization_or_binding_changed"]);
  assert.deepEqual(outcome(cancelled), ["cancelled", null]);
  assert.deepEqual(called(), ["receipt", "receipt"]);
});

test("a right that ends during the hand-over is noticed by the engine host", async (t) => {
  const { service, host, ask, outcome, revoke } = await openDelivery(t);
  const id = ask("Hello");
  host.during("add", () => revoke());
  await service.pump();
  // The host took nothing, so the request goes back to `accepted`. The next pass is the one that
  // finds the right missing and rejects it.
  assert.deepEqual(outcome(id), ["accepted", null]);
  await service.pump();
  assert.deepEqual(outcome(id), ["rejected", "authorization_or_binding_changed"]);
  assert.equal(host.inputs.size, 0);
});

test("a queued input that lost its permission is withdrawn, unless the engine was faster", async (t) => {
  const { service, host, ask, outcome, report, revoke } = await openDelivery(t);
  const [idle, claimed] = [ask("One"), ask("Two")];
  await service.pump();
  revoke();
  // This empty hook uses up the first withdrawal, so that the next one meets the second request.
  host.during("cancel", () => {});
  // The engine claims the input just as it is being withdrawn. It may still run, so the request
  // ends as `unknown` and not as rejected.
  host.during("cancel", () => report(claimed, { state: "dispatching" }));
  await service.pump();
  assert.deepEqual(outcome(idle), ["rejected", "authorization_or_binding_changed"]);
  assert.deepEqual(outcome(claimed), ["unknown", "authorization_changed_after_claim"]);
});

test("a request goes on waiting when only this service fails", async (t) => {
  const { service, storage, actors, ask, outcome, called, logged } = await openDelivery(t);
  const id = ask("Hello");
  // Permissions that can't be read are no refusal: rejecting here would lose the request for good
  // over a passing fault.
  t.mock.method(actors, "canAdmitted").mock.mockImplementationOnce(() => {
    throw new Error("Permission projection is unavailable");
  });
  await service.pump();
  assert.deepEqual(outcome(id), ["accepted", null]);
  // The transfer can't be put on record, so the input must not be offered. Both passes therefore
  // end after the receipt lookup, and only the failed permission check is logged.
  t.mock.method(storage, "updateExecution").mock.mockImplementationOnce(() => {
    return Promise.reject(new Error("Orchestration storage queue is full"));
  });
  await service.pump();
  assert.deepEqual(outcome(id), ["accepted", null]);
  assert.deepEqual(called(), ["receipt", "receipt"]);
  assert.deepEqual(logged(), ["authorization"]);
  await service.pump();
  assert.deepEqual(outcome(id), ["queued", null]);
});

test("a request goes on waiting when its permissions can't be read during the hand-over", async (t) => {
  const { service, host, actors, ask, outcome } = await openDelivery(t);
  const id = ask("Hello");
  // Set from inside the hand-over, so that the pass's own check has already succeeded and the
  // failing one is the check made while the host takes the input.
  host.during("add", () => {
    t.mock.method(actors, "canAdmitted").mock.mockImplementationOnce(() => {
      throw new Error("Permission projection is unavailable");
    });
  });
  await service.pump();
  assert.deepEqual(outcome(id), ["accepted", null]);
  await service.pump();
  assert.deepEqual(outcome(id), ["queued", null]);
});

test("an input that the engine host didn't take is offered again, though the storage could not note it", async (t) => {
  const { service, host, storage, ask, outcome } = await openDelivery(t);
  const id = ask("Hello");
  // Null says that the host didn't take the input. The storage is made to fail only here, after
  // the transfer was stored, so it is the step back to `accepted` that gets lost.
  host.add = async () => {
    t.mock.method(storage, "updateExecution").mock.mockImplementationOnce(() => {
      return Promise.reject(new Error("Orchestration storage queue is full"));
    });
    return null;
  };
  await service.pump();
  // The row alone now looks like a hand-over of unknown outcome, which would never be repeated. It
  // is offered again because the service remembers that the host didn't take it.
  assert.deepEqual(outcome(id), ["transferring", null]);
  // Removes the override from the instance, which brings the host's own `add` back.
  Reflect.deleteProperty(host, "add");
  await service.pump();
  assert.deepEqual(outcome(id), ["queued", null]);
});

test("an input that may have been handed over never is again", async (t) => {
  const { service, host, storage, ask, outcome, called } = await openDelivery(t);
  const [failed, crashed] = [ask("One"), ask("Two")];
  // Leaves the row as a crash in mid-transfer would: stored as `transferring`, with nothing in
  // memory to say that the host refused it.
  await storage.updateExecution({
    id: crashed,
    state: "transferring",
    reason: null,
    queueId: null,
    turnId: null,
    now: 1,
  });
  // A broken connection doesn't tell whether the input arrived, so the request becomes `unknown`
  // and isn't offered a second time.
  host.during("add", () => {
    throw new Error("connection lost");
  });
  await service.pump();
  assert.deepEqual(outcome(failed), ["unknown", "engine_outcome_unknown"]);
  assert.deepEqual(outcome(crashed), ["unknown", "handoff_unconfirmed"]);
  await service.pump();
  assert.equal(called().filter((member) => member === "add").length, 1);
});

test("a request is steered into its turn in the pass that queues it", async (t) => {
  const { service, host, ask, outcome } = await openDelivery(t);
  const id = ask("Hello", { mode: "steer", expectedTurnId: "turn-1" });
  await service.pump();
  // One pass is enough for both steps: the input is queued first and then steered into the
  // expected turn, which the last call carries as its fourth argument.
  assert.deepEqual(outcome(id), ["injected", null]);
  assert.equal(host.calls.at(-1)!.args[3], "turn-1");
});

for (const [what, receipt, expected] of [
  ["still holds the input", { state: "queued" }, ["rejected", "execution_rejected"]],
  ["delivered it", { state: "delivered", targetTurnId: "turn-1" }, ["injected", "engine_outcome_unknown"]],
  ["works on it", { state: "dispatching" }, ["unknown", "engine_outcome_unknown"]],
  ["knows nothing of it", null, ["unknown", "engine_outcome_unknown"]],
] as const) {
  test(`a refused steering is settled by what the engine host says: it ${what}`, async (t) => {
    const { service, host, ask, outcome, report } = await openDelivery(t);
    const id = ask("Hello", { mode: "steer", expectedTurnId: "turn-1" });
    host.during("steer", () => {
      // The receipt changes before the refusal is thrown, so the lookup that follows the refusal
      // already sees it.
      report(id, receipt);
      throw REFUSED;
    });
    await service.pump();
    assert.deepEqual(outcome(id), expected);
  });
}

test("an input that was delivered without a turn is no longer asked about once its receipt is lost", async (t) => {
  const { service, clock, ask, outcome, report, called } = await openDelivery(t);
  const id = ask("Hello");
  await service.pump();
  report(id, { state: "delivered" });
  await service.pump();
  report(id, null);
  // A lost receipt is given 300,000 ms to turn up again: one millisecond short of that the request
  // is still open, and at the full time it gets its reason.
  clock.time += 299_999;
  await service.pump();
  assert.deepEqual(outcome(id), ["submitted", null]);
  clock.time += 1;
  await service.pump();
  assert.deepEqual(outcome(id), ["submitted", "submitted_receipt_missing"]);
  const calls = called().length;
  // With that reason the request is no longer among the open ones, so this pass makes no call to
  // the host.
  await service.pump();
  assert.equal(called().length, calls);
});

test("a host that refuses its receipts is left alone for a while, and people are told", async (t) => {
  const { service, host, clock, ann, ask, outcome, called, logged } = await openDelivery(t);
  const id = ask("Hello");
  // The pause grows with each refusal. The pass one millisecond before its end must not call the
  // host, so six passes make only three calls, each meeting one refusal.
  for (const wait of [30_000, 60_000, 300_000]) {
    host.during("receipt", () => {
      throw Object.assign(new Error("no"), { status: 403 });
    });
    await service.pump();
    clock.time += wait - 1;
    await service.pump();
    clock.time += 1;
  }
  assert.equal(called().length, 3);
  assert.equal(service.getRequest(ann, id).reconciliation.state, "recovery_required");
  // The third refusal in a row also logs `recovery_required`. This is a notice and no end: the
  // request stays `accepted`, and the next answer from the host sets it back to `ready`.
  assert.deepEqual(logged(), ["receipt", "receipt", "receipt", "recovery_required"]);
  assert.deepEqual(outcome(id), ["accepted", null]);
  await service.pump();
  assert.deepEqual(outcome(id), ["queued", null]);
  assert.equal(service.getRequest(ann, id).reconciliation.state, "ready");
});

for (const [moment, closeAt] of [
  ["the engine host looks for a receipt", "receipt"],
  ["the transfer is put on record", "updateExecution"],
  ["the engine host has not taken the input yet", "add"],
  ["an assistant's authority is looked up", "refreshInput"],
] as const) {
  test(`a request waits for the next start when the service closes while ${moment}`, async (t) => {
    const { service, host, storage, database, ask, called } = await openDelivery(t);
    const id = ask("Hello");
    let closing: Promise<void> | undefined;
    const close = () => {
      // Closes once, however often the hook runs. The promise is kept and awaited after the pass,
      // not inside the pass that the hook interrupts.
      closing ??= service.close();
    };
    if (closeAt === "updateExecution") {
      const { updateExecution } = storage;
      t.mock.method(storage, "updateExecution").mock.mockImplementationOnce((change) => {
        // The service closes first and the transfer is stored all the same, so the pass has to put
        // the row back to `accepted` before it ends.
        close();
        return updateExecution.call(storage, change);
      });
    } else if (closeAt === "refreshInput") {
      // The request needs an assistant as its origin, or the authority would not be looked up and
      // nothing would close the service.
      writeAsAssistant(service, id);
      service.attachAssistantThreads(assistantThreads(close));
    } else {
      host.during(closeAt, close);
    }
    await service.pump();
    await closing;
    const row = database.prepare("SELECT state, reason FROM actor_execution_requests WHERE id = ?").get(id);
    assert.deepEqual({ ...row }, { state: "accepted", reason: null });
    assert.equal(host.inputs.size, 0);
    // Only in the `add` case had the host been called when the service closed, and even there it
    // kept no input.
    assert.equal(called().includes("add"), closeAt === "add");
  });
}

test("a request of an assistant waits while its authority can't be judged", async (t) => {
  const { service, ask, outcome, logged } = await openDelivery(t);
  const id = ask("Hello");
  writeAsAssistant(service, id);
  const detach = service.attachAssistantThreads(
    assistantThreads(() => {
      // This code means "not now", so the request waits without a rejection and without a line in
      // the log.
      throw Object.assign(new Error("later"), { code: "assistant_authority_unavailable" });
    }),
  );
  await service.pump();
  assert.deepEqual([outcome(id), logged()], [["accepted", null], []]);
  detach();
  service.attachAssistantThreads(assistantThreads(() => {}));
  await service.pump();
  assert.deepEqual(outcome(id), ["queued", null]);
});

test("open requests take turns, 32 in a pass", async (t) => {
  const { service, ask, host } = await openDelivery(t);
  const ids = Array.from({ length: 40 }, (_, index) => ask(`Request ${index}`));
  const lookedAt = async (paced: boolean) => {
    host.calls.length = 0;
    await service.pump(paced);
    return host.calls.filter(({ member }) => member === "receipt").map(({ args }) => ids.indexOf(args[1] as string));
  };
  const range = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index);
  assert.deepEqual(await lookedAt(true), range(0, 32));
  // The first pass ended at 31, so this one takes the 8 that are left and then 24 from the start,
  // 32 in all.
  assert.deepEqual(await lookedAt(false), [...range(32, 40), ...range(0, 24)]);
  // The clock stands still, so nothing is due and the host isn't asked. The pass still uses up 32
  // turns, from 24 to 39 and from 0 to 15, which is why the next one begins at 16.
  assert.deepEqual(await lookedAt(true), []);
  assert.deepEqual(await lookedAt(false), [...range(16, 40), ...range(0, 8)]);
});

test("a pass is full, also when some of its requests would have been let in ahead of their turn", async (t) => {
  const { service, database, host, ask } = await openDelivery(t);
  const stuck = ask("Stuck");
  const addStuck = database.prepare(`
    INSERT INTO actor_execution_requests (id, requester_id, requester_generation, target_id, target_generation,
      binding_epoch, thread_id, mode, state, created_at, updated_at)
    SELECT ?, requester_id, 1, target_id, 1, 1, thread_id, mode, 'unknown', created_at, updated_at
    FROM actor_execution_requests WHERE id = '${stuck}'`);
  for (let index = 0; index < 40; index += 1) {
    // "New" becomes the 27th of 42 rows and so is in the first 32 anyway. Counted a second time as
    // a request let in early, it would leave the pass one short.
    if (index === 25) ask("New");
    addStuck.run(`stuck-${index}`);
  }
  await service.pump(true);
  assert.equal(host.calls.filter(({ member }) => member === "receipt").length, 32);
});

test("thousands of requests that got stuck don't keep a new one waiting", async (t) => {
  const { service, database, clock, ask, outcome } = await openDelivery(t);
  const stuck = ask("Stuck");
  database.exec(`
    WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000)
    INSERT INTO actor_execution_requests (id, requester_id, requester_generation, target_id, target_generation,
      binding_epoch, thread_id, mode, state, created_at, updated_at)
    SELECT 'stuck-' || i, requester_id, 1, target_id, 1, 1, thread_id, mode, 'unknown', created_at, updated_at
    FROM n, actor_execution_requests WHERE id = '${stuck}'`);
  // At 32 a pass, going round 2,000 stuck requests takes more than 60 passes, yet each new one has
  // to be queued by the very next.
  for (let pass = 0; pass < 5; pass += 1) {
    const id = ask(`New ${pass}`);
    // After 500 ms, the shortest wait, stuck requests seen in the last pass are due again and
    // compete with the new one.
    clock.time += 500;
    await service.pump(true);
    assert.deepEqual(outcome(id), ["queued", null]);
  }
});

test("nor do thousands whose engine host is away", async (t) => {
  const { service, host, clock, ask, outcome } = await openDelivery(t);
  for (let count = 0; count < 100; count += 1) {
    ask(`Waiting ${count}`);
    host.during("receipt", () => {
      throw Object.assign(new Error("away"), { status: 403 });
    });
  }
  // Five passes have room for 160 requests, enough for each of the 100 to meet its refusal, so
  // that no hook is left over for the new one.
  for (let pass = 0; pass < 5; pass += 1) await service.pump(true);
  const id = ask("New");
  clock.time += 500;
  await service.pump(true);
  assert.deepEqual(outcome(id), ["queued", null]);
});

test("the timer starts a pass every half second, and every caller shares the one that runs", async (t) => {
  const { service, host, ask, outcome } = await openDelivery(t);
  // Only the interval is faked, and before `start` creates it; promises go on settling by
  // themselves.
  t.mock.timers.enable({ apis: ["setInterval"] });
  service.start();
  service.start();
  const id = ask("Hello");
  const taken = Promise.withResolvers<void>();
  host.during("add", taken.resolve);
  t.mock.timers.tick(500);
  // The pass is now inside the host's call and so still running: both kinds of caller must get its
  // very promise and not start another.
  await taken.promise;
  assert.equal(service.pump(), service.pump(true));
  await service.pump();
  assert.deepEqual(outcome(id), ["queued", null]);
});

/** A server on which Ann may set the bot Helper to work. */
async function openDelivery(t: TestContext) {
  const sides = openTwoSides(t);
  const { service, host } = sides;
  const ann = sides.human("Ann");
  const helper = await sides.boundBot("Helper");
  sides.grant(ann, helper.actorId, "message.send", "execution.queue", "execution.steer");
  // Setting up the bot may already have called the host; `called` is to show only what the
  // delivery does.
  host.calls.length = 0;
  const warn = t.mock.method(console, "warn", () => {});
  return {
    ...sides,
    service,
    host,
    storage: sides.storage,
    ann,
    ask(content: string, execution: object = { mode: "queue" }): string {
      // The text doubles as the idempotency key, so requests within a test need different texts to
      // count as separate ones.
      const body = { targetActorId: helper.actorId, content, idempotencyKey: content, execution };
      return service.send(ann, body).requestId!;
    },
    outcome(id: string): [state: string, reason: string | null] {
      const { state, reason } = service.getRequest(ann, id);
      return [state, reason];
    },
    /** Lets the engine host say something else of an input; null makes it forget the input. */
    report(id: string, receipt: Partial<ExecutionReceipt> | null): void {
      const input = host.inputs.get(id)!;
      // Lays the change over the host's present receipt, so a test names only what differs. The
      // host must have taken the input before.
      if (receipt) host.inputs.set(id, { ...input, receipt: { ...input.receipt, ...receipt } });
      else host.inputs.delete(id);
    },
    // Takes back only the right to queue; the one to send messages stays.
    revoke: () => sides.revoke(ann, helper.actorId, "execution.queue"),
    called: () => host.calls.map((call) => call.member),
    /** The phases of the failures in the log. */
    logged: () => warn.mock.calls.map(({ arguments: [line] }) => JSON.parse(line.slice(line.indexOf("{"))).phase),
  };
}

function writeAsAssistant(service: Awaited<ReturnType<typeof openDelivery>>["service"], id: string): void {
  const origin = { kind: "user", assistantGrant: {} } as InputOrigin;
  service.recordInputOrigin("thread-of-Helper", inputIdOf(id), origin);
}

function assistantThreads(refreshInput: () => void) {
  // Only `refreshInput` differs between tests; `allowsInput` agrees to everything, so that a
  // request isn't held up by anything else.
  return { refreshInput, allowsInput: () => true, invalidate: () => {}, command: () => null };
}
