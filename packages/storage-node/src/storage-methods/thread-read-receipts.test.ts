/*
 * Checks the numbering, paging, trimming and validation of read receipts on a fresh in-memory
 * database per test. Merges give new receipts the actor's next numbers, and reads return those
 * above a cursor in that order, so the expected cursors and lists follow from the order of the
 * merges.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "../testing/server-database.ts";
import { type ThreadReadReceiptIdentity, threadReadReceiptMethods } from "./thread-read-receipts.ts";

test("clients share what their actor has read, from their cursor on", () => {
  const receipts = openReceipts();
  const [a, b, c] = turns("thread", 3) as [Turn, Turn, Turn];
  // The second `a` conflicts with the first and uses up no number, so the cursor is 2 and not 3.
  assert.deepEqual(receipts.mergeThreadReadReceipts("ann", [a, b, a]), { cursor: 2 });
  assert.deepEqual(receipts.mergeThreadReadReceipts("ann", [b]), { cursor: 2 });
  assert.deepEqual(receipts.mergeThreadReadReceipts("ann", [c, a]), { cursor: 3 });
  assert.deepEqual(receipts.readThreadReadReceipts("ann", 0), { cursor: 3, receipts: [a, b, c] });
  assert.deepEqual(receipts.readThreadReadReceipts("ann", 2), { cursor: 3, receipts: [c] });
  // A cursor of 4 is ahead of the store's 3, so the read starts from 0 again.
  assert.deepEqual(receipts.readThreadReadReceipts("ann", 4), { cursor: 3, receipts: [a, b, c] });
  assert.deepEqual(receipts.readThreadReadReceipts("bob", 0), { cursor: 0, receipts: [] });
});

for (const [how, size] of [
  ["at once", 20],
  ["one by one", 1],
] as const) {
  test(`the 8 newest receipts of each thread stay when they come ${how}`, () => {
    const receipts = openReceipts();
    const others = [...turns("quiet", 8), ...turns("another", 8)];
    receipts.mergeThreadReadReceipts("ann", others);
    receipts.mergeThreadReadReceipts("bob", turns("busy", 8));
    // The turns of two threads take turns.
    const [busy, second] = [turns("busy", 10), turns("second", 10)];
    const merged = busy.flatMap((turn, index) => [turn, second[index]!]);
    for (let start = 0; start < merged.length; start += size) {
      receipts.mergeThreadReadReceipts("ann", merged.slice(start, start + size));
    }
    // The others take numbers 1 to 16 and the merged ones 17 to 36. Each of the two threads loses
    // its 2 oldest of 10, which are the first 4 merged entries.
    assert.deepEqual(receipts.readThreadReadReceipts("ann", 0), {
      cursor: 36,
      receipts: [...others, ...merged.slice(4)],
    });
    // Bob's thread has the same host and thread ids as Ann's busy one, but trimming hers must
    // leave his alone.
    assert.equal(receipts.readThreadReadReceipts("bob", 0).receipts.length, 8);
  });
}

test("an actor's 4,096 newest receipts stay, and no number is used twice", () => {
  const receipts = openReceipts();
  const merge = (batch: number) =>
    receipts.mergeThreadReadReceipts(
      "ann",
      Array.from({ length: 128 }, (_, index) => ["host", `${batch}/${index}`, "turn"]),
    );
  // 33 batches make 4,224 receipts, 128 too many. Each is in a thread of its own, so only the
  // actor's limit trims, and it takes the whole of batch 0.
  for (let batch = 0; batch < 33; batch += 1) merge(batch);
  const page = receipts.readThreadReadReceipts("ann", 0);
  assert.equal(page.cursor, 33 * 128);
  assert.equal(page.receipts.length, 4096);
  assert.deepEqual(page.receipts[0], ["host", "1/0", "turn"]);
  // Batch 0 was trimmed, so its receipts count as new and get numbers after 4,224 instead of their
  // old ones.
  assert.equal(merge(0).cursor, 34 * 128);
});

test("a merge with one wrong entry stores none", () => {
  const receipts = openReceipts();
  const merge = (list: unknown[]) => receipts.mergeThreadReadReceipts("ann", list as Turn[]);
  const [good] = turns("thread", 1);
  // An array of three holes and "abc" both have length 3, so a check of the length alone would let
  // them pass.
  for (const wrong of [["host", "thread"], ["host", "thread", ""], new Array(3), "abc", null]) {
    assert.throws(() => merge([good, wrong]), { message: "Invalid read receipt identity" });
  }
  assert.throws(() => merge(turns("thread", 129)), { message: "Invalid read receipts" });
  assert.throws(() => receipts.readThreadReadReceipts("ann", -1), { message: "Invalid read receipt cursor" });
  assert.throws(() => receipts.readThreadReadReceipts("", 0), { message: "Invalid read receipt Actor" });
  // The good entry came first in each refused merge, yet nothing was stored: all entries are
  // checked before the first insert.
  assert.equal(receipts.readThreadReadReceipts("ann", 0).cursor, 0);
});

type Turn = ThreadReadReceiptIdentity;

function turns(threadId: string, count: number): Turn[] {
  return Array.from({ length: count }, (_, index) => ["host", threadId, `turn ${index}`]);
}

function openReceipts() {
  const { clock, database } = openTestServerDatabase();
  return threadReadReceiptMethods(database, clock.now);
}
