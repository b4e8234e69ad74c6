// Merges into an actor's full set of read receipts, held against the bare inserts and one delete that keeps the set
// as small, without the trim of each thread.
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { openTestServerDatabase } from "../testing/server-database.ts";
import {
  THREAD_READ_RECEIPTS_PER_ACTOR,
  THREAD_READ_RECEIPTS_PER_MERGE,
  type ThreadReadReceiptIdentity,
  threadReadReceiptMethods,
} from "./thread-read-receipts.ts";

/**
 * 512 threads of 8 receipts make exactly 4,096, so the full set is at both the limit of each
 * thread and that of the actor.
 */
const THREADS = 512;
const ROUNDS = 300;

for (const size of [1, THREAD_READ_RECEIPTS_PER_MERGE]) {
  const [ours, raw] = [mergedReceipts(), rawReceipts()];
  // Fills both stores alike before any timing, in 32 merges of 128.
  for (let count = 0; count < THREAD_READ_RECEIPTS_PER_ACTOR; count += 128) {
    const receipts = nextReceipts(count, 128);
    ours(receipts);
    raw(receipts);
  }
  // The shortest time of all rounds counts, which keeps pauses of the machine out of the ratio.
  let [oursTime, rawTime] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Numbers go on after the 4,096 of the filling, so no receipt repeats and each one is really
    // inserted.
    const receipts = nextReceipts(THREAD_READ_RECEIPTS_PER_ACTOR + round * size, size);
    rawTime = Math.min(
      rawTime,
      time(() => raw(receipts)),
    );
    oursTime = Math.min(
      oursTime,
      time(() => ours(receipts)),
    );
  }
  reportRatio(
    { what: `merge of ${size} read receipts`, plainly: "the raw statements", ratio: oursTime / rawTime, limit: 2 },
    `${oursTime.toFixed(3)} ms`,
  );
}

/** One turn in each of `size` threads, which follow each other. */
function nextReceipts(start: number, size: number): ThreadReadReceiptIdentity[] {
  return Array.from({ length: size }, (_, index) => {
    // The threads come in turn: number 4,096 is a new turn in thread 0, whose oldest, turn 0, is
    // then surplus. Both sides thus drop the same rows.
    const number = start + index;
    return ["host", `thread ${number % THREADS}`, `turn ${number}`];
  });
}

function mergedReceipts() {
  // Each side has its own database, so neither sees the other's rows.
  const methods = threadReadReceiptMethods(openTestServerDatabase().database);
  return (receipts: readonly ThreadReadReceiptIdentity[]) => methods.mergeThreadReadReceipts("ann", receipts);
}

function rawReceipts() {
  const { database } = openTestServerDatabase();
  const insert = database.prepare("INSERT INTO thread_read_receipts VALUES ('ann', ?, ?, ?, ?, 0)");
  const deleteOldest = database.prepare(`
    DELETE FROM thread_read_receipts WHERE rowid IN (
      SELECT rowid FROM thread_read_receipts WHERE actor_id = 'ann'
      ORDER BY sequence DESC LIMIT -1 OFFSET ${THREAD_READ_RECEIPTS_PER_ACTOR})`);
  // Counted here, while the measured methods read the highest number from the table on each merge.
  let sequence = 0;
  return (receipts: readonly ThreadReadReceiptIdentity[]) =>
    database.transaction(() => {
      for (const receipt of receipts) insert.run(...receipt, ++sequence);
      deleteOldest.run();
    });
}

function time(action: () => unknown): number {
  const start = performance.now();
  action();
  return performance.now() - start;
}
