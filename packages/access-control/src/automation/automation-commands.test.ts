/*
 * Drives the automation and grant commands through a ledger that each test opens for itself. The
 * tests cover who may command, what a repeated key answers, how revisions rise, what a refusal
 * leaves behind and how listings are paged. Where time has to pass, a test moves the fixture's
 * clock itself.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { HOURLY, openTestAutomations, PROMPT, SCRIPT } from "../testing/test-automations.ts";
import type { AutomationPage } from "./automation-pages.ts";

/**
 * Denied is about the caller, unavailable about the automation: someone else's and a deleted one
 * look alike.
 */
const denied = { status: 403, code: "automation_human_authority_required" };
const unavailable = { status: 404, code: "automation_unavailable" };

test("only a person who is signed in commands automations", () => {
  const office = openTestAutomations();
  const { ann, fixture } = office;
  const id = office.automation().id;
  const show = (context: ActorContext) => office.command("show", { id }, undefined, { context });
  assert.equal(show(ann).id, id);
  // The first three contexts each break one condition of requireHuman: a credential, a generation
  // other than the stored one, and an expiry equal to now, which already counts as expired. The
  // last is an actor that isn't human.
  for (const context of [
    { ...ann, credentialId: "credential" },
    { ...ann, generation: ann.generation + 1 },
    { ...ann, expiresAt: fixture.clock.time },
    fixture.bot("Bot"),
  ]) {
    assert.throws(() => show(context), denied);
  }
  // Ben is signed in, so he passes the check for a person and fails on ownership.
  assert.throws(() => show(fixture.human("Ben")), unavailable);
  // The context itself is unchanged. The command is refused because the actor's row is read again
  // each time.
  fixture.actors.setEnabled(ann.actorId, false, "test");
  assert.throws(() => show(ann), denied);
});

test("a grant is given once per key, whatever its snapshot, and keeps its first revocation", () => {
  const office = openTestAutomations();
  const { ann, ledger, fixture } = office;
  const caller = { context: ann };
  const body = office.grantBody();
  const create = (permissionSnapshot: string, change = {}) =>
    ledger.grantCommand(caller, "create", { ...body, ...change, permissionSnapshot }, "key");
  // Nothing has been answered under this key yet, so the replay is null instead of an error.
  assert.equal(ledger.grantReplay(caller, "create", body, "key"), null);
  const grant = create("first");
  // The snapshot isn't part of what is compared, so the second call gets the grant that was stored
  // with "first".
  assert.deepEqual(create("second"), grant);
  assert.deepEqual(ledger.grantReplay(caller, "create", body, "key"), grant);
  const conflict = { status: 409, code: "automation_idempotency_conflict" };
  assert.throws(() => create("first", { projectId: "other" }), conflict);
  // A replay compares the body just as it gets it. With a snapshot in it, the body differs from
  // the request that was stored without one.
  assert.throws(() => ledger.grantReplay(caller, "create", { ...body, permissionSnapshot: "first" }, "key"), conflict);
  // An authority id is enough for the refusal, whether or not such an authority exists.
  assert.throws(() => office.grant(SCRIPT, { context: ann, authorityId: "any" }), denied);

  const revoked = office.revoke(grant.id);
  // With the clock a second further, a second revocation that wrote anything would show a later
  // time.
  fixture.clock.time += 1000;
  assert.deepEqual(office.revoke(grant.id), revoked);
  assert.equal(revoked.revokedAt, fixture.clock.time - 1000);
});

test("an automation may read automations, and neither make nor change any", () => {
  const office = openTestAutomations();
  const { id, grantId } = office.automation();
  const authority = office.ledger.delegation(office.run(office.command("show", { id })).key, "source");
  // The person's own pause stores an answer under "key", which the repeat below then asks for.
  office.command("pause", { id }, "key");
  // A derived authority has to count like the run's own, since runBehind goes back to the root.
  for (const authorityId of [authority.id, office.derive(authority)]) {
    const caller = { context: office.ann, authorityId };
    assert.equal(office.command("show", { id }, undefined, caller).enabled, false);
    const create = () => office.command("create", { grantId, schedule: HOURLY }, undefined, caller);
    assert.throws(create, { status: 403, code: "automation_recursive_creation_denied" });
    // Key and body match the stored answer, yet the refusal comes first, so a run can't even fetch
    // the result.
    const repeat = () => office.command("pause", { id }, "key", caller);
    assert.throws(repeat, { status: 403, code: "automation_recursive_mutation_denied" });
  }
});

test("every change of an automation is one revision, made once per key", () => {
  const office = openTestAutomations();
  const { id } = office.automation();
  const schedule = { kind: "once", at: 5 };
  const updated = office.command("update", { id, revision: 1, schedule }, "key");
  assert.deepEqual([updated.revision, updated.schedule], [2, schedule]);
  // The same fields in another order are the same request. Taken as a new one, it would fail, as
  // the automation is at revision 2 by now.
  assert.deepEqual(office.command("update", { schedule, revision: 1, id }, "key"), updated);
  assert.throws(() => office.command("update", { id, revision: 1, schedule }), {
    code: "automation_revision_conflict",
  });
  // Pausing what is paused is a change too: 2 becomes 3, then 4, and resuming makes it 5.
  office.command("pause", { id });
  const paused = office.command("pause", { id });
  assert.deepEqual([paused.revision, paused.enabled, office.ledger.eligible()], [4, false, []]);
  const resumed = office.command("resume", { id });
  assert.deepEqual([resumed.revision, office.ledger.eligible()], [5, [resumed]]);

  const deleted = office.command("delete", { id }, "end");
  // Only the key makes this work: without it, the deleted automation would be unavailable, as the
  // loop below shows for other commands.
  assert.deepEqual(office.command("delete", { id }, "end"), deleted);
  for (const name of ["show", "runs", "pause", "update"])
    assert.throws(() => office.command(name, { id }), unavailable);
  assert.deepEqual(office.ledger.eligible(), []);
});

test("a command that can't be carried out leaves no trace, its key included", () => {
  const office = openTestAutomations();
  const [script, prompt] = [office.automation(), office.automation(PROMPT)];
  const { id } = script;
  const once = { kind: "once", at: 0 };
  const foreign = office.grant(SCRIPT, { context: office.fixture.human("Ben") }).id;
  const runKey = `${id}:1:now`;
  // Every case uses the same key, and the valid run after the loop uses it again with another
  // body. Had one refusal kept the key, that run would end in a conflict. The run key with 2 in it
  // is refused because the automation is still at revision 1.
  for (const [name, body, code] of [
    ["create", { grantId: "missing", schedule: once }, "automation_grant_unavailable"],
    ["create", { grantId: foreign, schedule: once }, "automation_grant_unavailable"],
    ["create", { grantId: prompt.grantId, schedule: once }, "automation_schedule_target_mismatch"],
    ["update", { id: prompt.id, revision: 1, schedule: once }, "automation_schedule_target_mismatch"],
    ["run", { id, runKey: `${id}:2:now`, occurrenceId: "now" }, "automation_run_key_required"],
    ["pause", { id, revision: 1 }, "unexpected_automation_field"],
    ["start", { id }, "unknown_automation_command"],
    ["start", null, "invalid_automation_object"],
  ] as const) {
    assert.throws(() => office.command(name, body as object, "key"), { code }, name);
  }
  const run = office.command("run", { id, runKey, occurrenceId: "now" }, "key");
  // The automation in the answer equals the one first created, so neither the refusals nor the
  // request for a run changed it.
  assert.deepEqual(run, { automation: script, occurrenceId: "now", runKey });

  office.revoke(script.grantId);
  // Pausing needs no grant that holds, but resuming does.
  office.command("pause", { id });
  assert.throws(() => office.command("resume", { id }), { status: 403, code: "automation_grant_revoked" });
});

test("a listing goes on after its last page for the person who began it", () => {
  const office = openTestAutomations();
  // Prompts this long fill a page by size, so five automations come as two, two and one without
  // any limit given.
  const long = { ...PROMPT, prompt: "x".repeat(10_000) };
  const created = Array.from({ length: 5 }, () => office.automation(long).id).sort();
  const page = (body: object) => office.command<AutomationPage>("list", { projectId: "project", ...body });
  const ids: string[][] = [];
  // Undefined stands for the first page and null for the end. The first request leaves the cursor
  // out, because a null one is refused.
  for (let cursor: string | null | undefined; cursor !== null; ) {
    const { items, nextCursor } = page(cursor === undefined ? {} : { cursor });
    ids.push(items.map((item) => (item as { id: string }).id));
    cursor = nextCursor;
  }
  assert.deepEqual(ids, [created.slice(0, 2), created.slice(2, 4), created.slice(4)]);

  const { nextCursor: cursor, items } = page({ limit: 1 });
  assert.equal(items.length, 1);
  for (const limit of [0, 101, 2.5, "5"]) assert.throws(() => page({ limit }), { code: "invalid_automation_limit" });
  const invalid = { code: "invalid_automation_cursor" };
  // A cursor is good only for the listing it came from: another project, another person or another
  // command makes it invalid.
  for (const other of [{ projectId: "other", cursor }, { cursor: null }, { cursor: "bm9uZQ" }]) {
    assert.throws(() => page(other), invalid);
  }
  const ben = { context: office.fixture.human("Ben") };
  assert.throws(() => office.command("list", { projectId: "project", cursor }, undefined, ben), invalid);
  assert.throws(() => office.command("runs", { id: created[0], cursor }), invalid);
});

test("the runs of one automation are listed, a huge result only by name", () => {
  const office = openTestAutomations();
  const automation = office.automation();
  // This run must stay out of the listing, which is expected to hold just the four below.
  office.run();
  const settled = ["a", "b", "c", "d"].map((occurrenceId) => {
    const { key } = office.run(automation, occurrenceId);
    // The letter takes two bytes in UTF-8, so the second output has 10,500 characters but 21,000
    // bytes.
    const output = "é".repeat(occurrenceId === "b" ? 10_500 : 1);
    return office.ledger.settle(key, "completed", { output });
  });
  const page = (body = {}) => office.command<AutomationPage>("runs", { id: automation.id, ...body });
  const result = { truncated: true, reason: "output_exceeds_page_limit" };
  // Only the result is replaced. The run keeps its place and its other fields, and counts towards
  // the limit of three like the rest.
  const shown = settled.map((run, index) => (index === 1 ? { ...run, result } : run));
  const first = page({ limit: 3 });
  assert.deepEqual(first.items, shown.slice(0, 3));
  assert.deepEqual(page({ cursor: first.nextCursor }), { items: shown.slice(3), nextCursor: null });
});
