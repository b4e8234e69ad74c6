/*
 * Follows a scheduled prompt from its run into a conversation: an admitted run gets an authority
 * for a thread, the prompt is sent under it, and the authority is extended or lapses while the run
 * goes on. The first test goes through the storage operations to a host that starts the turn; the
 * others call the ledger directly on a run from openRun. Time is the fixture's clock, which the
 * tests move by hand, so expiries are compared to the millisecond.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestAutomations, PROMPT, TestAutomations } from "../testing/test-automations.ts";
import { openTwoSides } from "../testing/test-collaboration.ts";

/**
 * Equals the lifetime that delegation gives an authority. The expiries below are exact sums with
 * it, so the two must change together.
 */
const HOUR = 3_600_000;
const MINUTE = 60_000;

/**
 * The authority for the prompt's own thread is made here already, so a test can send at once, but
 * can't ask for the same thread again.
 */
function openRun() {
  const office = openTestAutomations();
  const automation = office.automation(PROMPT);
  const { key } = office.run(automation);
  const authority = office.ledger.delegation(key, PROMPT.threadId);
  const { database } = office.fixture;
  const count = (table: string) =>
    database.prepare<{ count: number }>(`SELECT count(*) AS count FROM ${table}`).get()!.count;
  const enqueue = (id = authority.id, threadId: string = PROMPT.threadId) => office.ledger.enqueue(key, id, threadId);
  // Adds to office itself instead of copying it, so that revoke, derive and the rest stay callable
  // on the result.
  return Object.assign(office, { automation, key, authority, count, enqueue });
}

test("a prompt is sent once in its person's name, and its turn runs under the run's authority", async (t) => {
  const sides = openTwoSides(t);
  const office = new TestAutomations(sides);
  const { storage, clock, service, host } = sides;
  const { key } = office.run(office.automation(PROMPT));
  const { threadId } = PROMPT;
  const ask = (operation: string, input: object) => storage.automation(operation, input, clock.time);
  const { id } = (await ask("delegation", { key, sourceThreadId: threadId })) as { id: string };
  const sent = (await ask("enqueue", { key, id, threadId })) as { requestId: string; inputId: string };
  // The run's key serves as the idempotency key, so the repeat gets the ids of the first send, and
  // the budget below still counts one.
  assert.deepEqual(await ask("enqueue", { key, id, threadId }), sent);

  service.automationAuthorityAllowed = (delegationId) => delegationId === id;
  await service.pump();
  assert.deepEqual([...host.inputs.keys()], [sent.requestId]);
  assert.ok(host.inputs.get(sent.requestId)!.text.includes(PROMPT.prompt));
  assert.ok(host.startTurn(service, sent.requestId, "turn"));
  const { context } = service.delegation(threadId, "turn");
  assert.deepEqual([context.actorId, context.expiresAt], [office.ann.actorId, clock.time + HOUR]);
  const budget = sides.database.prepare("SELECT * FROM conversation_tool_budget").all();
  assert.deepEqual(
    budget.map((row) => ({ ...row })),
    [{ authority_id: id, sent: 1 }],
  );
});

// Each case spoils a run that already has its authority. The revoked grant is caught by enqueue's
// own check; the other three get past that and are refused further on, hence the different code.
for (const [why, code, prepare] of [
  ["its grant was revoked", "automation_grant_revoked", (run) => run.revoke(run.automation.grantId)],
  [
    "its person was disabled as a member",
    "conversation_action_denied",
    ({ fixture, ann }) =>
      fixture.database.prepare("INSERT INTO actor_members VALUES (?, 'member', 0)").run(ann.actorId),
  ],
  [
    "somebody else made the conversation private",
    "conversation_action_denied",
    ({ fixture }) =>
      fixture.database
        .prepare("INSERT INTO thread_access VALUES (?, ?, ?, 'private', 1, 0)")
        .run(fixture.host.serverId, PROMPT.threadId, fixture.human("Ben").actorId),
  ],
  [
    "its authority has run out",
    "conversation_action_denied",
    ({ fixture }) => {
      // Lands exactly on the expiry: made at T, the authority ends at T + 3,600,000, which the
      // clock now shows. That moment itself is already too late.
      fixture.clock.time += HOUR;
    },
  ],
] as readonly [string, string, (run: ReturnType<typeof openRun>) => unknown][]) {
  test(`nothing of a prompt is stored when ${why}`, async () => {
    const run = openRun();
    prepare(run);
    await assert.rejects(run.enqueue(), { status: 403, code });
    for (const table of ["actor_messages", "actor_execution_requests", "quillmoor_input_authorities"]) {
      assert.equal(run.count(table), 0, table);
    }
  });
}

test("a prompt that is sent again covers nothing that its run has brought", async () => {
  const run = openRun();
  const sent = await run.enqueue();
  const settled = run.ledger.settle(run.key, "completed", { pages: 2 });
  assert.deepEqual(await run.enqueue(), sent);
  // Settled without a result this time, so equality shows that the stored one still holds the 2
  // pages and not the input reference that a first send writes.
  assert.deepEqual(run.ledger.settle(run.key, "completed"), settled);
});

// The refusals follow the order of enqueue's checks: the authority, then the thread, then the run.
// So the unknown key needs a valid authority and the right thread to get as far as its 404.
test("a prompt goes to the conversation of its grant, under an authority of a run", async () => {
  const run = openRun();
  await assert.rejects(run.enqueue(undefined, "other"), { status: 403, code: "automation_target_changed" });
  run.fixture.service.authorizeExecution(run.ann, "thread", "typed");
  const typed = run.fixture.database
    .prepare<{ id: string }>("SELECT id FROM conversation_authorities WHERE input_id = 'typed'")
    .get()!;
  await assert.rejects(run.enqueue(typed.id), { status: 403, code: "automation_grant_revoked" });
  const missing = run.ledger.enqueue("missing", run.authority.id, PROMPT.threadId);
  await assert.rejects(missing, { status: 404, code: "automation_run_unavailable" });
  assert.equal(run.count("actor_execution_requests"), 0);
});

test("an authority is extended with all that hangs on it, while an input waits", async () => {
  const run = openRun();
  const { fixture, authority } = run;
  const { clock, database } = fixture;
  const child = run.derive(authority);
  const started = clock.time;
  const expiries = () =>
    [
      ...database
        .prepare("SELECT expires_at AS at FROM conversation_authorities WHERE id IN (?, ?)")
        .all(authority.id, child),
      ...database.prepare("SELECT expires_at AS at FROM actor_execution_requests").all(),
    ].map(({ at }) => Number(at) - started);
  const project = (minutes: number) => {
    clock.time = started + minutes * MINUTE;
    return run.ledger.projection();
  };
  const standing = [{ authorityId: authority.id, grantId: run.automation.grantId, valid: true }];
  // 10 minutes are left, fewer than the 15 that call for an extension, but no input waits yet, so
  // nothing moves.
  assert.deepEqual(project(50), standing);
  assert.deepEqual(expiries(), [HOUR, HOUR]);

  await run.enqueue();
  // The clock goes back to leave exactly 15 minutes: 60 < 45 + 15 is false, so even with a waiting
  // input it is too early.
  assert.deepEqual(project(45), standing);
  assert.deepEqual(expiries(), [HOUR, HOUR, HOUR]);
  // Even when it has run out already.
  project(61);
  // The new expiry counts from now, not from the old one: 61 + 60 = 121 minutes, for the
  // authority, its child and the request alike.
  assert.deepEqual(expiries(), Array(3).fill(HOUR + 61 * MINUTE));

  run.revoke(run.automation.grantId);
  // 1 of the 121 minutes is left and the input still waits, but without a standing grant nothing
  // is extended. The authority stays listed while its run is active.
  assert.deepEqual(project(120), [{ ...standing[0], valid: false }]);
  assert.deepEqual(expiries(), Array(3).fill(HOUR + 61 * MINUTE));
  run.ledger.settle(run.key, "completed");
  assert.deepEqual(run.ledger.projection(), []);
});

test("only an admitted run gets an authority, one for each thread", () => {
  const run = openRun();
  assert.equal(run.authority.expiresAtMs, run.fixture.clock.time + HOUR);
  // The database stops this one, not a check in delegation, hence a message pattern instead of a
  // status and code.
  assert.throws(() => run.ledger.delegation(run.key, PROMPT.threadId), /UNIQUE/);
  const { id } = run.ledger.delegation(run.key, "other");
  const grant = run.ledger.runGrant(run.key);
  assert.deepEqual(run.ledger.checkDelegation(id), { derived: true, valid: true, grant, runKey: run.key });
  // An id with no run behind it passes as valid here; enqueue refuses it because it isn't derived.
  assert.deepEqual(run.ledger.checkDelegation("another kind"), { derived: false, valid: true });
  run.ledger.settle(run.key, "running");
  assert.throws(() => run.ledger.delegation(run.key, "third"), { status: 409, code: "automation_run_not_admitted" });
});
