// Reserves and settles at random beside another process, and ends by telling what it still holds.
import assert from "node:assert/strict";
import { ZavirariVadUziruStore } from "../vault/zavirari-vad-uziru-store.ts";
import { type WorkspaceBudgetReceipt, WorkspaceBudgetStore } from "./workspace-budget-store.ts";

export interface Outcome {
  readonly held: readonly WorkspaceBudgetReceipt[];
  /** The messages of the calls that failed. */
  readonly refusals: readonly string[];
}

const CALLS = 200;
const CAPACITY = { cpuMillis: 10, memoryBytes: 10 };

const vault = await ZavirariVadUziruStore.open(process.argv[2]!);
const budget = new WorkspaceBudgetStore(vault, () => CAPACITY);
/**
 * A Set iterates in insertion order, so destructuring its first member gives the oldest receipt
 * still held.
 */
const held = new Set<WorkspaceBudgetReceipt>();

function reserveOrSettle(): void {
  // From 1 to 5 of a capacity of 10, so a few reservations fill it and refusals do occur.
  const amount = 1 + Math.floor(Math.random() * 5);
  const [receipt] = held;
  if (receipt !== undefined && Math.random() < 0.5) {
    // Settling comes before forgetting: if it throws, the receipt stays in the set, as its
    // reservation stays in the ledger.
    budget.settle(receipt, "destroyed");
    held.delete(receipt);
    return;
  }
  const workspace = { id: crypto.randomUUID(), owner: "owner", backend: "e2b" };
  held.add(budget.reserve("ordinary", workspace, { cpuMillis: amount, memoryBytes: amount }));
}

const refusals = new Set<string>();
for (let call = 0; call < CALLS; call += 1) {
  try {
    reserveOrSettle();
  } catch (error) {
    refusals.add((error as Error).message);
  }
  // Checked after failed calls too, and over the reservations of both processes. Memory needs no
  // sum of its own, because each request asks for equal amounts of both.
  const total = budget.read().reservations.reduce((sum, { resources }) => sum + resources.cpuMillis, 0);
  assert.ok(total <= CAPACITY.cpuMillis, `${total} are reserved`);
}
vault.close();
console.log(JSON.stringify({ held: [...held], refusals: [...refusals] } satisfies Outcome));
