/*
 * Times a memory's scan, its staging of changes and its writing of new facts, each against a
 * yardstick given to the same `reportComparedTimes` call. The memories are filled by staging
 * numbered facts and sending them through a transaction, so the scans read real files. Scanning
 * and writing are compared with bare file calls, staging with a scan. Clean-ups gather in
 * `cleanUps` and run after the last measurement.
 */
import { hash } from "node:crypto";
import { lstatSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { syncDirectory } from "@quillmoor/private-files/private-files";
import { TestAssistant } from "../testing/test-assistant.ts";
import { newFact } from "../testing/test-runner.ts";
import type { MemoryFileStore } from "./memory-file-store.ts";
import { MemoryFileTransaction } from "./memory-file-transaction.ts";
import type { MemoryFactChange } from "./memory-rows.ts";

const cleanUps: (() => void)[] = [];
const lifetime = { after: (cleanUp: () => void) => cleanUps.push(cleanUp) };
/**
 * Reports no commit and remembers none, so the transactions here need no place to keep such marks.
 */
const noMarks = { committed: () => false, markCommit() {}, forgetCommit() {} };

function numbered(count: number, text = "Likes the number"): MemoryFactChange[] {
  // Odd indexes become log entries, and an odd number modulo 12 stays odd: 1, 13 and 25 are all
  // dated in February, and no log entry in January.
  return Array.from({ length: count }, (_, index) =>
    newFact(`${text} ${index}`, `${text} ${index}, and has said so`, {
      kind: index % 2 ? "log" : "profile",
      updatedAt: Date.UTC(2026, index % 12, 5),
    }),
  );
}

function openMemory(count: number): MemoryFileStore {
  const store = new TestAssistant(lifetime).openStore();
  store.stageRecords([], numbered(count), [], []);
  writeStaged(store);
  return store;
}

function writeStaged(store: MemoryFileStore): void {
  const transaction = new MemoryFileTransaction(store, noMarks);
  transaction.prepare();
  transaction.committedCleanup();
  transaction.rollback();
}

/** Reads what a scan reads. */
function scanPlainly(root: string): number {
  readFileSync(join(root, "memory/.dreaming/records.json"), "utf8");
  const months = Array.from({ length: 12 }, (_, month) => `log/2026-${String(month + 1).padStart(2, "0")}.md`);
  let found = 0;
  for (const name of ["profile.md", ...months]) {
    let text: string;
    try {
      text = readFileSync(join(root, "memory", name), "utf8");
    } catch {
      // A month without log entries has no file to read, which is no failure here.
      continue;
    }
    for (const line of text.split("\n")) {
      if (!line.startsWith("- (")) continue;
      // `- (`, a date such as 2026-02-05 and `) ` take 3 + 10 + 2 = 15 characters. The text after
      // them, in lower case, gives the 16 hex digits that name a marker.
      const id = hash("sha1", line.slice(15).toLowerCase()).slice(0, 16);
      for (const origin of ["explicit", "synthesized"]) {
        const marker = `${root}/memory/.dreaming/${origin}/${id}.memory`;
        if (lstatSync(marker, { throwIfNoEntry: false })) found += 1;
      }
    }
  }
  return found;
}

for (const count of [490, 4900]) {
  const store = openMemory(count);
  await reportComparedTimes(
    `a scan of ${count} facts`,
    () => store.scan(),
    () => scanPlainly(store.root),
    "plain code that reads the same",
    2.5,
  );
}

const large = openMemory(4900);
const { rows } = large.scan();
/**
 * Rows 0, 2, 4 and so on get a longer value under their old key; the others stay the very same
 * objects.
 */
const changed = rows.map((row, index) => (index % 2 ? row : { ...row, value: `${row.value} again` }));
await reportComparedTimes(
  "staging a change of every second of 4900 facts",
  () => {
    large.stageRecords(rows, changed, [], []);
    // Dropping what was staged lets every round start from the same memory.
    large.discardStaged();
  },
  () => large.scan(),
  "a scan",
  5,
);

// More than a benchmark has rounds, since each writes new facts into a memory that doesn't know them.
const waiting = Array.from({ length: 40 }, () => {
  const store = openMemory(490);
  const { rows } = store.scan();
  store.stageRecords(rows, [...rows, ...numbered(64, "Has learned the number")], [], []);
  return new MemoryFileTransaction(store, noMarks);
});
const [example] = waiting;
// Prepared outside the timing, to get the journal that `writePlainly` copies. It stays first in
// `waiting` while `pop` takes from the end, so a round would meet it only after the 39 others.
example!.prepare();
const journal = example!.readJournal()!;
const plain = mkdtempSync(join(tmpdir(), "plain-memory-"));
cleanUps.push(() => rmSync(plain, { recursive: true }));

function writePlainly(): void {
  const root = mkdtempSync(join(plain, "write-"));
  const folders = new Set<string>();
  const write = (path: string, text: string) => {
    const target = join(root, path);
    if (!folders.has(dirname(target))) mkdirSync(dirname(target), { recursive: true });
    folders.add(dirname(target));
    writeFileSync(target, text, { flush: text !== "" });
  };
  write("journal/pending.json", JSON.stringify(journal));
  for (const { path, after } of journal.changes) write(path, after!);
  // A file's name is kept in its folder, so flushing the text alone wouldn't bring a new file
  // through a power cut.
  for (const folder of folders) syncDirectory(folder);
}

await reportComparedTimes(
  "writing 64 new facts",
  () => waiting.pop()!.prepare(),
  writePlainly,
  "plain code that writes the same journal and files",
  3,
);
for (const cleanUp of cleanUps) cleanUp();
