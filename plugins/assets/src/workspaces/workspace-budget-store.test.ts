/*
 * Checks the workspace budget ledger through its public calls, and writes raw documents into the
 * vault where a state can't be reached that way. Most cases open a fresh test vault with a small
 * capacity and tell two refusals apart: "exhausted" for lack of room, "unavailable" for a request,
 * receipt or ledger that breaks a rule. The last case runs the fixture program twice at once on
 * one directory, then compares what the processes say they hold with what the ledger holds.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { openTestVault } from "../testing/test-vault.ts";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { ZavirariVadUziruStore } from "../vault/zavirari-vad-uziru-store.ts";
import type { Outcome } from "./workspace-budget-store.fixture.ts";
import { type WorkspaceBudgetReceipt, WorkspaceBudgetStore } from "./workspace-budget-store.ts";

const NAME = "document-installed-sandbox-budget";
const UNAVAILABLE = { message: "Workspace budget unavailable" };
const EXHAUSTED = { message: "Workspace capacity exhausted" };
const workspace = (id: string) => ({ id, owner: "actor:human://local/ann", backend: "e2b" });
const resources = (cpuMillis: number, memoryBytes = 1) => ({ cpuMillis, memoryBytes });

function openBudget() {
  const { vault } = openTestVault();
  // The store asks for this object at each reservation, so a test can change the capacity midway
  // by assigning to its members.
  const capacity = { cpuMillis: 4000, memoryBytes: 100 };
  return { vault, capacity, budget: new WorkspaceBudgetStore(vault, () => capacity) };
}

test("workspaces get what is left of the capacity, and no more", () => {
  const { capacity, budget } = openBudget();
  budget.reserve("bot", workspace("1"), resources(3000, 40));
  // 4000 - 3000 leaves 1000 cpuMillis, so 1001 is too much. Likewise 100 - 40 leaves 60
  // memoryBytes, and 61 fails. The exact remainder is then accepted.
  assert.throws(() => budget.reserve("ordinary", workspace("2"), resources(1001)), EXHAUSTED);
  assert.throws(() => budget.reserve("ordinary", workspace("2"), resources(1, 61)), EXHAUSTED);
  budget.reserve("ordinary", workspace("2"), resources(1000, 60));
  capacity.cpuMillis = 2000;
  capacity.memoryBytes = 200;
  // With 4000 held of a capacity lowered to 2000, what is left is -2000. Memory has 100 to spare,
  // so the refusal comes from cpuMillis alone.
  assert.throws(() => budget.reserve("ordinary", workspace("3"), resources(1)), EXHAUSTED);
  assert.equal(budget.read().reservations.length, 2);
});

test("a reservation counts until it is settled for good, and only with its receipt", () => {
  const { budget } = openBudget();
  const receipt = budget.reserve("bot", workspace("1"), resources(4000));
  const again = () => budget.reserve("bot", workspace("1"), resources(1));
  budget.settle(receipt, "uncertain");
  budget.settle(receipt, "uncertain");
  // The reservation made revision 1, and each "uncertain" wrote once more, even the repeated one.
  assert.deepEqual([budget.read().revision, budget.read().reservations[0]!.state], [3, "uncertain"]);
  assert.throws(again, UNAVAILABLE);
  // The other role gives the same workspace another key, so this passes the duplicate check and
  // fails for lack of room instead.
  assert.throws(() => budget.reserve("ordinary", workspace("1"), resources(1)), EXHAUSTED);
  // Changing the last digit keeps the receipt well formed, so it is refused by the lookup. The
  // upper-case one is refused by its form.
  const other = `${receipt.slice(0, -1)}${receipt.endsWith("0") ? "1" : "0"}` as WorkspaceBudgetReceipt;
  for (const stranger of [other, receipt.toUpperCase() as WorkspaceBudgetReceipt]) {
    assert.throws(() => budget.settle(stranger, "destroyed"), UNAVAILABLE);
  }
  budget.settle(receipt, "destroyed");
  again();
});

test("a reservation without a token counts, and nobody can settle it", () => {
  // Written out rather than computed: if the digest ever covered something else, this stored
  // reservation would no longer validate, and the expected "exhausted" would become "unavailable".
  const { vault, budget } = openBudget();
  // The key that every version gives to this role and identity.
  const key = "b32b6574dd721bc7240df27dadfdd64061d6da90aa933bd282a0ec72b29918b6";
  const reservation = { key, role: "bot", identity: workspace("1"), resources: resources(4000), state: "reserved" };
  vault.writeDocument(PLATFORM_ASSET_SCOPE, NAME, 0, { version: 1, reservations: [reservation] });
  assert.throws(() => budget.reserve("bot", workspace("2"), resources(1)), EXHAUSTED);
  // A missing token would turn into this very text when key and token are joined, so only the
  // check of the receipt's form keeps it from matching.
  assert.throws(() => budget.settle(`${key}.undefined`, "destroyed"), UNAVAILABLE);
});

test("a request or a ledger that breaks its rule changes nothing", () => {
  const { vault, capacity, budget } = openBudget();
  for (const [role, identity, requested] of [
    ["admin", workspace("1"), resources(1)],
    ["bot", workspace("a\nb"), resources(1)],
    ["bot", Object.assign(workspace("1"), { note: "" }), resources(1)],
    ["bot", workspace("1"), resources(0)],
    ["bot", workspace("1"), resources(1.5)],
  ] as const) {
    assert.throws(() => budget.reserve(role as "bot", identity, requested), UNAVAILABLE);
  }
  // Still 0, so none of the refused requests wrote a document.
  assert.equal(budget.read().revision, 0);
  budget.reserve("bot", workspace("1"), resources(1));
  const { reservations } = budget.read();
  // The key still belongs to workspace 1, so it no longer matches the identity beside it. The
  // other broken ledger lists one valid reservation twice.
  const moved = [{ ...reservations[0]!, identity: workspace("2") }];
  for (const broken of [moved, [...reservations, ...reservations]]) {
    const { revision } = vault.readDocument(PLATFORM_ASSET_SCOPE, NAME);
    vault.writeDocument(PLATFORM_ASSET_SCOPE, NAME, revision, { version: 1, reservations: broken });
    assert.throws(() => budget.reserve("bot", workspace("3"), resources(1)), UNAVAILABLE);
  }
  capacity.cpuMillis = 0;
  assert.throws(() => budget.reserve("bot", workspace("3"), resources(1)), UNAVAILABLE);
});

test("10,000 reservations are the most", () => {
  const { vault, budget } = openBudget();
  const reservations = Array.from({ length: 9_999 }, (_, index) => {
    const identity = workspace(`${index}`);
    // Must list the parts in the order that the store digests them, or the whole document would be
    // refused as invalid.
    const key = sha256Hex(JSON.stringify(["bot", identity.backend, identity.owner, identity.id]));
    return { key, role: "bot", identity, resources: resources(1), state: "reserved" };
  });
  vault.writeDocument(PLATFORM_ASSET_SCOPE, NAME, 0, { version: 1, reservations });
  // With 20,000 of each resource there is room left, so the second refusal can only come from the
  // number of reservations. The first call brings it from 9,999 to 10,000.
  const roomy = new WorkspaceBudgetStore(vault, () => resources(20_000, 20_000));
  roomy.reserve("ordinary", workspace("1"), resources(1));
  assert.throws(() => roomy.reserve("ordinary", workspace("2"), resources(1)), UNAVAILABLE);
  assert.equal(budget.read().reservations.length, 10_000);
});

test("two processes never hold more than the capacity together, and lose no reservation", async (t) => {
  const directory = temporaryDirectory(t);
  // Opened once beforehand, so that the two processes don't race over the directory's first
  // opening.
  (await ZavirariVadUziruStore.open(directory)).close();
  const program = fileURLToPath(import.meta.resolve("./workspace-budget-store.fixture.ts"));
  const run = () => promisify(execFile)(process.execPath, [program, directory]);
  // A process that exits with an error rejects here, so a failed capacity assertion in the fixture
  // fails this test too.
  const outcomes: Outcome[] = (await Promise.all([run(), run()])).map(({ stdout }) => JSON.parse(stdout));
  // On a slow disk, one process may wait too long for the other.
  const expected = ["conflict", EXHAUSTED.message, "database is locked"];
  const refusals = outcomes.flatMap(({ refusals }) => refusals);
  assert.deepEqual(
    refusals.filter((message) => !expected.includes(message)),
    [],
  );
  const vault = await ZavirariVadUziruStore.open(directory);
  t.after(() => vault.close());
  const { reservations } = new WorkspaceBudgetStore(vault, () => ({ cpuMillis: 1, memoryBytes: 1 })).read();
  const left = reservations.map(({ key, token }) => `${key}.${token}`);
  // Equality in both directions: no held reservation was lost, and no settled one came back.
  // Sorting is needed because the processes' writes interleave.
  assert.deepEqual(left.sort(), outcomes.flatMap(({ held }) => held).sort());
});
