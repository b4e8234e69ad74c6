/*
 * Checks how runs are claimed, settled and recovered, with the results read back from a test
 * database. The first test races several schedulers over one database; the others drive a single
 * ledger through a test office, whose commands pause, resume, update or delete the automation
 * between claims. A run that isn't over blocks the next one, so the order of claims and
 * settlements decides what comes out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { openOrchestrationRuntimeCompanion } from "../orchestration/client/orchestration-runtime-companion.ts";
import { openTestAutomations, SCRIPT, TestAutomations } from "../testing/test-automations.ts";
import { TestCollaboration } from "../testing/test-collaboration.ts";
import type { ClaimedRun } from "./automation-runs.ts";

const revisionConflict = { status: 409, code: "automation_revision_conflict" };

test("a run is claimed once, however many schedulers race for it", async (t) => {
  const server = openTestServerFile(t);
  const office = new TestAutomations(new TestCollaboration(server, server.clock));
  const { id, revision } = office.automation();
  const schedulers = Array.from({ length: 4 }, () => openOrchestrationRuntimeCompanion(server.location));
  t.after(() => Promise.all(schedulers.map((scheduler) => scheduler.close())));
  await Promise.all(schedulers.map((scheduler) => scheduler.start()));

  const request = async (operation: string, input: object, scheduler = schedulers[0]!) =>
    scheduler.automation(operation, input, server.clock.time);
  // All four schedulers name the same key. The first transaction stores the run; the others find
  // it there and answer with fresh set to false.
  const race = async (occurrenceId: string) => {
    const claims = schedulers.map((each) => request("claim", { id, revision, occurrenceId }, each));
    return (await Promise.all(claims)) as ClaimedRun[];
  };
  for (let occurrence = 0; occurrence < 25; occurrence += 1) {
    const claims = await race(`occurrence-${occurrence}`);
    assert.equal(claims.filter(({ fresh }) => fresh).length, 1);
    for (const { run } of claims) assert.deepEqual(run, claims[0]!.run);
    // Without this the run would stay admitted, and the next occurrence would be skipped as an
    // overlap, with no fresh claim.
    await request("settle", { key: claims[0]!.run.key, state: "completed" });
  }

  // Nobody settles this run, so recover turns it from admitted to unknown. The second race finds
  // it under the same key, and no scheduler carries it out again.
  await race("in flight");
  await request("recover", {});
  for (const { run, fresh } of await race("in flight")) assert.deepEqual([run.state, fresh], ["unknown", false]);
});

test("a run whose outcome got lost holds up its automation until somebody has proof", () => {
  const office = openTestAutomations();
  const automation = office.automation();
  const lost = office.run(automation, "lost");
  assert.deepEqual(office.run(automation, "1").result, { reason: "overlap" });
  office.ledger.recover();
  assert.deepEqual(office.ledger.unknownRuns(), [{ ...lost, state: "unknown" }]);
  assert.deepEqual(office.run(automation, "2").result, { reason: "reconciliation_required" });
  const settle = (proof?: unknown) => office.ledger.settle(lost.key, "completed", undefined, proof);
  assert.throws(() => settle(), { status: 409, code: "automation_reconciliation_required" });
  // Any truthy proof will do, as settle doesn't look into it. The run is then over, which lets
  // occurrence "3" in.
  assert.equal(settle("seen").state, "completed");
  assert.equal(office.run(automation, "3").state, "admitted");
});

test("a stored run answers its key for good; new ones need the present revision, switched on", () => {
  const office = openTestAutomations();
  const automation = office.automation();
  const run = office.run(automation, "first");
  office.command("pause", { id: automation.id });
  // The first run is still admitted, yet this is no overlap: claim compares revision and switch
  // before it looks for an active run.
  assert.throws(() => office.run(automation, "second"), revisionConflict);
  assert.throws(() => office.run({ ...automation, revision: 2 }, "second"), revisionConflict);
  office.command("delete", { id: automation.id });
  assert.throws(() => office.run(automation, "second"), { status: 404, code: "automation_unavailable" });
  // The key is looked up before the automation, so not even a deletion takes this answer away.
  assert.deepEqual(office.ledger.claim(automation.id, 1, "first"), { run, fresh: false });
});

for (const [why, end] of [
  ["is revoked", (office, grantId) => office.revoke(grantId)],
  [
    "belongs to a person who is no longer let in",
    ({ fixture, ann }) => fixture.actors.setEnabled(ann.actorId, false, "test"),
  ],
] as readonly [string, (office: TestAutomations, grantId: string) => void][]) {
  test(`an automation is switched off by its next occurrence when its grant ${why}`, () => {
    const office = openTestAutomations();
    const automation = office.automation();
    const { key } = office.run(automation, "before");
    assert.equal(office.ledger.checkRunGrant(key), true);
    end(office, automation.grantId);
    const revoked = { status: 403, code: "automation_grant_revoked" };
    assert.throws(() => office.ledger.checkRunGrant(key), revoked);
    assert.throws(() => office.ledger.delegation(key, "source"), revoked);
    // The run from before is still admitted, but claim checks the grant first, so the reason is
    // not an overlap.
    const run = office.run(automation, "after");
    assert.deepEqual([run.state, run.result], ["skipped", { reason: "grant_revoked" }]);
    assert.deepEqual(office.ledger.eligible(), []);
    // With the automation off, the check returns false before it gets to the grant; above, it
    // still threw.
    assert.equal(office.ledger.checkRunGrant(key), false);
    assert.equal(office.ledger.runGrant(key).id, automation.grantId);
  });
}

test("a claim that the database can't answer switches nothing off", () => {
  const office = openTestAutomations();
  const automation = office.automation();
  // Only a grant found not to stand may switch an automation off; a failed query has to come
  // through as an error.
  office.fixture.database.exec("ALTER TABLE automation_grants RENAME TO away");
  assert.throws(() => office.run(automation), /no such table/);
  assert.equal(office.ledger.eligible().length, 1);
});

test("three failures in a row switch an automation off, and one success makes them forgotten", () => {
  const office = openTestAutomations();
  const automation = office.automation();
  const settle = (state: "completed" | "failed") => {
    const { key } = office.run(automation);
    office.ledger.settle(key, state);
    // Settled runs take no other outcome, and are not counted again.
    assert.equal(office.ledger.settle(key, state === "failed" ? "completed" : "failed").state, state);
    return office.ledger.eligible().length;
  };
  // The count of failures goes 1, 2, 0, 1, 2 and stays below three.
  assert.deepEqual((["failed", "failed", "completed", "failed", "failed"] as const).map(settle), [1, 1, 1, 1, 1]);
  assert.equal(settle("failed"), 0);
  const { revision } = office.command("resume", { id: automation.id });
  assert.equal(revision, 2);
  // The count began anew with the resumption: had it stood at three, this failure would have
  // switched the automation off again.
  office.ledger.settle(office.run({ ...automation, revision }).key, "failed");
  assert.equal(office.ledger.eligible().length, 1);
});

test("what was to happen once is over with a run of its present revision", () => {
  const office = openTestAutomations();
  const once = { kind: "once", at: 5 };
  const automation = office.automation(SCRIPT, once);
  const old = office.run(automation);
  const updated = office.command("update", { id: automation.id, revision: 1, schedule: { ...once, at: 6 } });
  // The run is of revision 1 and the automation has moved on, so this doesn't end it. Left
  // unsettled, the run would make the next claim an overlap.
  office.ledger.settle(old.key, "completed");
  assert.deepEqual(office.ledger.eligible(), [updated]);
  const { key } = office.run(updated);
  assert.equal(office.ledger.settle(key, "running").state, "running");
  assert.equal(office.ledger.eligible().length, 1);
  assert.throws(() => office.ledger.settle(key, "skipped"), { code: "invalid_automation_settlement" });
  // Null is stored as a result, whereas undefined would keep an earlier one. One failure ends a
  // "once" schedule, whatever the failure policy allows.
  assert.deepEqual(office.ledger.settle(key, "failed", null).result, null);
  assert.deepEqual(office.ledger.eligible(), []);
});
