/*
 * Damages the index or kills the process that writes it, and then checks that the history can be
 * read whole again in both directions. All of it goes through a real worker, as messages, so
 * errors arrive as they would at the daemon. `assertReadable` holds the central rule: after any
 * damage, reading and storing anew gets everything back at the cost of one failed call at most.
 * The last test checks the replies themselves and what is left on the disk after closing.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { linesUntilKilled } from "@quillmoor/encoding/testing/killed-process";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { nativeHistory } from "./testing/native-history.ts";
import { TranscriptWorker } from "./testing/transcript-worker.ts";
import type { TranscriptPage } from "./transcript-page.ts";
import type { TranscriptTurn } from "./turn-projection.ts";

const NEWEST_FIRST = nativeHistory(200);
const INDEX = "transcript-index.sqlite";

async function readHistory(worker: TranscriptWorker, direction: string): Promise<TranscriptTurn[]> {
  const turns: TranscriptTurn[] = [];
  let cursor: string | null = null;
  do {
    // 200 turns in pages of 70 take three calls, for 70, 70 and 60 turns; the last one returns no
    // cursor.
    const page: TranscriptPage = await worker.call("readPage", "thread", cursor, 70, "full", direction);
    turns.push(...page.data);
    cursor = page.nextCursor;
  } while (cursor !== null);
  return turns;
}

/** Reads the history as the daemon does: when something fails, it is stored anew. At most one call may fail. */
async function assertReadable(worker: TranscriptWorker): Promise<void> {
  // Reading comes first, as it is what meets the damage. The second store must work on what the
  // first one left behind.
  const calls = [() => readHistory(worker, "desc"), () => storeHistory(worker), () => storeHistory(worker)];
  let failures = 0;
  for (const call of calls) {
    // A failure is counted and swallowed, so that the calls after it still run and can repair the
    // cache.
    await call().catch(() => {
      failures += 1;
    });
  }
  assert.ok(failures <= 1, `${failures} calls failed`);
  assert.deepEqual(await readHistory(worker, "desc"), NEWEST_FIRST);
  // Reading from the other end must give the same turns, not merely as many.
  assert.deepEqual(await readHistory(worker, "asc"), NEWEST_FIRST.toReversed());
}

async function storeHistory(worker: TranscriptWorker): Promise<void> {
  const meta = await worker.call("meta", "thread");
  const source = { position: 10, identity: "1:2", path: "/transcript" };
  // A missing record asks for a full projection. With one, the storage decides for itself whether
  // it can go on from what it has.
  await worker.call("snapshot", "thread", NEWEST_FIRST, source, "watermark", meta, meta === undefined);
}

for (const [damage, apply] of [
  ["deleted", (path: string) => rmSync(path)],
  ["overwritten", (path: string) => writeFileSync(path, "rubbish ".repeat(1000))],
  ["cut short", (path: string) => truncateSync(path, 5000)],
  [
    "damaged where only its turns are",
    (path: string) => {
      // The first 8,192 bytes stay, SQLite's header among them, so the file still looks like a
      // database and the damage shows only when something reads further.
      const bytes = readFileSync(path);
      writeFileSync(path, bytes.fill(0x5a, 8192));
    },
  ],
] as const) {
  test(`a history can be read again when its index was ${damage}`, async (context) => {
    const directory = temporaryDirectory(context);
    const path = join(directory, "cache", INDEX);
    const first = new TranscriptWorker(directory);
    await storeHistory(first);
    // The worker still has the index open here. Further down the same damage is done after
    // closing, so that a new worker meets it on opening.
    apply(path);
    await assertReadable(first);
    await first.close();

    apply(path);
    // As an adopted index leaves it.
    writeFileSync(`${path}.pre-v1-2026-01-01T00-00-00.000Z.sqlite`, "");
    const second = new TranscriptWorker(directory);
    await assertReadable(second);
    await second.close();
  });
}

test("a history can be read again when its worker was killed while it stored", async (context) => {
  const directory = temporaryDirectory(context);
  // Both rounds use one directory: the second process starts on the cache that the first round
  // left and `assertReadable` restored. The fixture stores 1, 21, 41, 61 and 81 turns, of which 21
  // and 81 are projected anew.
  for (const lines of [2, 5]) {
    await linesUntilKilled(new URL("storing-transcripts.fixture.ts", import.meta.url), [directory], lines);
    const worker = new TranscriptWorker(directory);
    await assertReadable(worker);
    await worker.close();
  }
});

test("the worker answers every request, and stops once it has closed the cache", async (context) => {
  const directory = temporaryDirectory(context);
  const worker = new TranscriptWorker(directory);
  const unsupported = { message: "Unsupported transcript storage operation" };
  // The storage does have a `constructor`, but it isn't among the operations. The next request
  // fails because its arguments aren't an array.
  assert.deepEqual(await worker.ask("constructor", []), { id: 1, error: unsupported });
  assert.deepEqual(await worker.ask("meta", "thread"), { id: 2, error: unsupported });
  // `exists` doesn't open the index, so there is no outcome yet; `meta` does, and finds a new one.
  assert.deepEqual(await worker.ask("exists", ["thread"]), { id: 3, result: false, outcome: null });
  const meta = await worker.ask("meta", ["thread"]);
  assert.equal("outcome" in meta && meta.outcome?.status, "fresh");
  assert.deepEqual(await worker.ask("readPage", ["thread", null, 1, "text", "desc"]), {
    id: 5,
    error: { message: "Transcript page expired; reload history", code: "TRANSCRIPT_CURSOR_EXPIRED" },
  });
  await worker.close();
  // No journal or other side file of SQLite may be left beside the index.
  assert.deepEqual(readdirSync(join(directory, "cache")).sort(), [INDEX, "transcripts"]);
});
