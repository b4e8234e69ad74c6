/*
 * Tests the login admission store, first in memory and then through its worker on a real file. The
 * tests in memory each open a new store, so no rows pass between them; they cover revisions,
 * failed writes, history limits, identities and imports. The last one opens the same file twice,
 * to show that the rows outlast a worker and that a conflict keeps its class on the way to the
 * client.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import type { ManagedDatabaseOutcome } from "@quillmoor/sqlite-node/open";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import { type LoginAdmissionMethods, LoginAdmissionStore } from "./login-admission-store.ts";
import { LoginAdmissionConflict } from "./sql-login-admission-store.ts";

/**
 * Each call opens a separate database in memory, so the policy "staff" starts empty in each test.
 */
const openStore = () => new LoginAdmissionStore(":memory:");

/** Rows come without a prototype; strict comparison wants plain objects. */
const plain = <Value>(value: Value): Value => structuredClone(value);

test("each publication makes the next revision, and one that read an older revision changes nothing", () => {
  const store = openStore();
  // The second argument is the revision that the publisher has read, with 0 for a policy that has
  // none yet.
  assert.equal(store.publish("staff", 0, "first", "ann", 10, ""), 1);
  // The policy is at revision 1 by now, so a publisher that read 0 is refused. The next one gets
  // 2, not 3: the refused attempt uses up no number.
  assert.throws(() => store.publish("staff", 0, "lost", "bob", 20, ""), LoginAdmissionConflict);
  assert.equal(store.publish("staff", 1, "second", "bob", 30, ""), 2);
  assert.deepEqual(store.load("staff"), { revision: 2, rules: "second", updatedAt: 30, identities: [] });
  assert.deepEqual(plain(store.history("staff", 50)), {
    versions: [
      { revision: 2, rules: "second", at: 30 },
      { revision: 1, rules: "first", at: 10 },
    ],
    audit: [
      { revision: 2, action: "publish", at: 30, operator: "bob" },
      { revision: 1, action: "publish", at: 10, operator: "ann" },
    ],
  });
});

test("a publication that cannot be stored whole leaves no trace", () => {
  const store = openStore();
  // The null takes the place of the audit detail, a column that allows none. The cast is there
  // only to get it past the type check.
  assert.throws(() => store.publish("staff", 0, "rules", "ann", 10, null as unknown as string), /NOT NULL/);
  // Neither the policy nor a version may remain from the failed call, so the revision is back at
  // 0.
  assert.deepEqual(store.load("staff"), { revision: 0, rules: null, updatedAt: null, identities: [] });
  assert.deepEqual(store.history("staff", 1), { versions: [], audit: [] });
});

test("a history has between 1 and 200 entries of each kind", () => {
  const store = openStore();
  // Makes 201 revisions, one more than the upper limit, so that 200 entries for a limit of 1000
  // prove the cut and not a lack of rows.
  for (let revision = 0; revision < 201; revision += 1) store.publish("staff", revision, "rules", "ann", revision, "");
  for (const [limit, length] of [
    [-3, 1],
    [0, 1],
    [2.9, 2],
    [1000, 200],
  ] as const) {
    const { versions, audit } = store.history("staff", limit);
    assert.deepEqual([versions.length, audit.length], [length, length]);
  }
  // NaN is not brought into the range as the other odd limits are: the call fails with a database
  // error.
  assert.throws(() => store.history("staff", Number.NaN), /datatype mismatch/);
});

test("an identity is as old as its attributes", () => {
  const store = openStore();
  store.recordIdentity("staff", "zoe", "a", 1);
  store.recordIdentity("staff", "Zed", "a", 1);
  // Replaces the attributes of zoe and adds no second entry, so two identities remain after three
  // calls.
  store.recordIdentity("staff", "zoe", "b", 2);
  assert.deepEqual(plain(store.load("staff").identities), [
    { subject: "Zed", attributes: "a" },
    { subject: "zoe", attributes: "b" },
  ]);
});

test("an import happens once per source and never replaces what is there", () => {
  const store = openStore();
  // Each import brings a subject named after its source and the shared subject ann, which shows
  // new and existing identities side by side.
  const importFrom = (source: string, rules: string, attributes: string) =>
    store.importPolicy(
      "staff",
      source,
      rules,
      [
        { subject: source, attributes },
        { subject: "ann", attributes },
      ],
      "op",
      5,
      "",
    );
  assert.deepEqual(importFrom("old", "imported", "x"), { imported: true, applied: true });
  // The source "old" is already noted, so neither the rules nor the attributes "y" are taken.
  assert.deepEqual(importFrom("old", "again", "y"), { imported: false, applied: false });
  // A new source counts as imported, but the policy already has rules, so applied is false. Its
  // subject "other" is added with "z", while ann keeps the "x" of the first import.
  assert.deepEqual(importFrom("other", "ignored", "z"), { imported: true, applied: false });
  assert.deepEqual(plain(store.load("staff")), {
    revision: 1,
    rules: "imported",
    updatedAt: 5,
    identities: [
      { subject: "ann", attributes: "x" },
      { subject: "old", attributes: "x" },
      { subject: "other", attributes: "z" },
    ],
  });
  assert.equal(store.history("staff", 9).audit[0]?.action, "import");
  // The imported rules count as revision 1, so a publisher must have read 1, and its publication
  // becomes 2.
  assert.equal(store.publish("staff", 1, "published", "ann", 6, ""), 2);
});

test("the worker keeps the store's file, and its conflicts keep their name", async (context) => {
  const directory = mkdtempSync(join(tmpdir(), "login-admission-"));
  context.after(() => rmSync(directory, { recursive: true }));
  // Both openings use the same path. The conflict class is listed in errors because a class does
  // not survive the copy between threads by itself, and the rejection below is checked by class.
  const open = () =>
    WorkerOwner.open<LoginAdmissionMethods, ManagedDatabaseOutcome>(
      new URL("login-admission.worker.ts", import.meta.url),
      {
        name: "Login admission",
        workerData: { path: join(directory, "login-admission.sqlite") },
        errors: [LoginAdmissionConflict],
      },
    );

  const first = await open();
  assert.equal(first.ready.status, "fresh");
  assert.equal(await first.owner.call.publish("staff", 0, "rules", "ann", 1, ""), 1);
  await assert.rejects(first.owner.call.publish("staff", 0, "rules", "ann", 1, ""), LoginAdmissionConflict);
  // Closed before the second opening, so what the second worker finds must come from the file.
  await first.owner.close();

  const second = await open();
  assert.equal(second.ready.status, "up-to-date");
  assert.equal((await second.owner.call.load("staff")).rules, "rules");
  // One version, not two: the refused publication left none behind.
  assert.equal((await second.owner.call.history("staff", 5)).versions.length, 1);
  await second.owner.close();
});
