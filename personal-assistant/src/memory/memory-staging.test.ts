/*
 * Checks that facts survive being staged: what a writer asks for is what the next scan finds, in
 * files that people edit as well. The tests work on staged changes, which a scan of the same store
 * sees, so nothing has to be written to disk between two steps. `rewrite` is one round of a
 * writer, a scan followed by `stageRecords` and another scan, and `typeByHand` plays a person who
 * edits a file in between.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type DraftFact, RandomStory } from "../testing/random-story.ts";
import { TestAssistant } from "../testing/test-assistant.ts";
import { newFact } from "../testing/test-runner.ts";
import type { MemoryFileStore } from "./memory-file-store.ts";
import type { MemoryFactChange, MemoryFactRow, MemoryTombstone } from "./memory-rows.ts";

/**
 * Lines typed here are dated 2026-03-05, for which a writer would choose "2026-03.md". So a fact
 * can stand in a file where its date alone wouldn't lead.
 */
const LOG = "memory/log/2099-12.md";

/** Stages what `change` makes of the facts that are there, and gives those that a scan then finds. */
function rewrite(store: MemoryFileStore, change: (rows: DraftFact[]) => readonly MemoryFactChange[]): MemoryFactRow[] {
  const { rows, tombstones, refreshes } = store.scan();
  // The change works on copies, because the rows of the scan must still say how the facts were
  // when both are compared.
  store.stageRecords(rows, change(rows.map((row) => ({ ...row }))), tombstones, refreshes);
  return liveFacts(store);
}

function liveFacts(store: MemoryFileStore): MemoryFactRow[] {
  return store.scan().rows.filter(({ deleted }) => !deleted);
}

function typeByHand(store: MemoryFileStore, path: string, ...lines: string[]): void {
  // "Mine:" is no fact and has to outlive all writes. The lines are added as they are, so a text
  // that doesn't end in a line break would swallow the first one.
  store.stage(path, `${store.read(path) ?? "Mine:\n"}${lines.join("\n")}\n`);
}

/** What a writer counts on to find again. */
function essence(facts: readonly MemoryFactChange[]): string[] {
  // Leaves out revision, input and path, and sorts, since the order in the files isn't the order
  // in which the facts were asked for.
  return facts
    .filter(({ deleted }) => !deleted)
    .map((fact) => JSON.stringify([fact.key, fact.value, fact.kind, fact.updatedAt, fact.origin, fact.evidenceIds]))
    .sort();
}

test("whatever happens to facts, those that were written last are there, each with its key and origin", (context) => {
  const assistant = new TestAssistant(context);
  // Each story starts with a new store, without the staged changes of the one before. The seed and
  // the number of the write in the message lead back to a failure.
  for (let seed = 1; seed <= 10; seed += 1) {
    const store = assistant.openStore();
    const story = new RandomStory(seed);
    for (let write = 0; write < 40; write += 1) {
      let wanted: DraftFact[] = [];
      const found = rewrite(store, (rows) => {
        // The writer keeps no more of the deleted facts than it wants.
        wanted = story.write(rows.filter(({ deleted }) => !deleted || story.below(4) > 0));
        return wanted;
      });
      // Compared before anybody types, since a line added by hand is in the next scan but not in
      // `wanted`.
      assert.deepEqual(essence(found), essence(wanted), `write ${write} of story ${seed}`);
      // Somebody types a fact again elsewhere, or a new one, or one from long ago.
      if (story.below(3) === 0) typeByHand(store, LOG, `-  (2026-03-05)  ${story.oneOf(found).value.toUpperCase()} \r`);
      if (story.below(3) === 0) typeByHand(store, "memory/profile.md", `- (2026-03-05) ${story.newText(found)}`);
    }
  }
});

test("facts stand in files as a person would write them, with their records beside", (context) => {
  const store = new TestAssistant(context).openStore();
  typeByHand(store, "memory/profile.md", "- (1954-02-27) Was born");
  // Takes away the last line break, so that the writer has to add one before its own line.
  store.stage("memory/profile.md", store.read("memory/profile.md")!.trimEnd());
  rewrite(store, (rows) => [
    ...rows,
    newFact("tea", " Likes\n tea "),
    newFact("trip", "Went out", { kind: "log", origin: "automatic" }),
    newFact("some-day", "Saw a comet", { kind: "log", updatedAt: 0, origin: "legacy" }),
  ]);
  const staged = [...store.staged].filter(([, text]) => text !== null);
  // Only "explicit" and "automatic" facts have a marker, so the birth and the comet, both
  // "legacy", have none. The comet's time 0 means that its day is unknown, which puts it into the
  // log "0000-00".
  assert.deepEqual(staged.map(([path]) => path).sort(), [
    "memory/.dreaming/explicit/b0b78b71840803ed.memory",
    "memory/.dreaming/records.json",
    "memory/.dreaming/synthesized/91786e357c5fac8b.memory",
    "memory/log/0000-00.md",
    "memory/log/2026-03.md",
    "memory/profile.md",
  ]);
  assert.equal(store.read("memory/profile.md"), "Mine:\n- (1954-02-27) Was born\n- (2026-03-05) Likes tea\n");
  assert.equal(store.read("memory/log/0000-00.md"), "# Memory log\n\n- (0000-00-00) Saw a comet\n");
  // Splitting at "},"  leaves the first record without its closing brace. Its time is 0 although
  // the line says 1954, because records hold no time below 0 and the date stays in the line.
  const [record] = store.read("memory/.dreaming/records.json")!.split("},");
  assert.equal(
    record,
    '{"records":[{"contentId":"f2d875b4949b762d","deleted":false,"evidenceIds":[],"input_id":"file-edit",' +
      '"key":"@agent/fact_f2d875b4949b762d","kind":"profile","origin":"legacy","revision":1,"updatedAt":0',
  );
});

// After 499 letters, the 500th character is the space, or the first half of an emoji that takes
// two UTF-16 units. The last time lies beyond what a `Date` can hold.
for (const [what, value, updatedAt] of [
  ["is cut at a space", `${"x".repeat(499)} y`, 5],
  ["is cut inside an emoji", `${"x".repeat(499)}\u{1f375}`, 5],
  ["holds half an emoji", "tea \ud83c", 5],
  ["is from before 1970", "Was born", -5e11],
  ["is from after the year 9999", "Will land", 1e15],
  ["is from after the last day", "Will end", Number.MAX_SAFE_INTEGER],
] as const) {
  test(`a fact that ${what} keeps its key and its time`, (context) => {
    const store = new TestAssistant(context).openStore();
    const [found] = rewrite(store, () => [newFact("it", value, { updatedAt })]);
    assert.deepEqual([found!.key, found!.origin], ["@agent/it", "explicit"]);
    const day = 86_400_000;
    // A time before 1970 survives only as the date in its line, so it comes back as the start of
    // that day: -5e11 becomes -500,083,200,000. The others come back to the millisecond from the
    // record.
    assert.equal(found!.updatedAt, updatedAt < 0 ? Math.floor(updatedAt / day) * day : updatedAt);
    // And goes on doing so in a write that changes it.
    const [moved] = rewrite(store, (rows) => rows.map((row) => ({ ...row, kind: "log" })));
    assert.deepEqual([moved!.key, moved!.kind, moved!.updatedAt], ["@agent/it", "log", found!.updatedAt]);
  });
}

test("a hand-written fact that was changed, and is typed again, is a second fact of one key", (context) => {
  const store = new TestAssistant(context).openStore();
  // A typed fact gets its key from its text. The change to coffee keeps that key, so typing the
  // tea again yields the same key a second time.
  typeByHand(store, "memory/profile.md", "- (2026-03-05) Likes tea");
  rewrite(store, (rows) => rows.map((row) => ({ ...row, value: "Likes coffee" })));
  typeByHand(store, "memory/profile.md", "- (2026-03-05) Likes tea");
  const values = (facts: readonly MemoryFactRow[]) => facts.map(({ value }) => value).sort();
  // Rows whose line stays the same are paired first. Otherwise the tea could be taken for the old
  // form of the coffee, and its line would go.
  const both = rewrite(store, (rows) => [...rows, newFact("trip", "Went out")]);
  assert.deepEqual(values(both), ["Likes coffee", "Likes tea", "Went out"]);
  // A writer that knows only one of the two leaves the other's line alone.
  const known = rewrite(store, (rows) => rows.filter(({ value }) => value !== "Likes coffee"));
  // Leaving a row out is no deletion, which takes a row with `deleted` set. Only the record goes,
  // and the next scan finds the fact again by its line.
  assert.deepEqual(values(known), ["Likes coffee", "Likes tea", "Went out"]);
});

test("the marker of a fact that somebody removes by hand goes with the next write", (context) => {
  const store = new TestAssistant(context).openStore();
  const facts = [newFact("tea", "Likes tea"), newFact("trip", "Went out", { origin: "automatic" })];
  rewrite(store, () => facts);
  // Both facts stood in the profile, so both come back from the scan as deleted while their
  // markers are still there.
  store.stage("memory/profile.md", "Mine:\n");
  rewrite(store, (rows) => [...rows, newFact("comet", "Saw a comet", { origin: "legacy" })]);
  const markers = [...store.staged].filter(([path, text]) => path.endsWith(".memory") && text !== null);
  assert.deepEqual(markers, []);
});

function tombstone(number: number): MemoryTombstone {
  // Hex digits padded to 64, the only form of id that `stageRecords` takes: 10 becomes 63 zeros
  // and an "a".
  const id = number.toString(16).padStart(64, "0");
  return { id, scope: "agent", project_id: null, content: "", created_at: 0 };
}

test("a shard whose facts stay the same is left alone, but not its tombstones and refresh times", (context) => {
  const store = new TestAssistant(context).openStore();
  store.stageRecords([], [newFact("tea", "Likes tea")], [tombstone(1), tombstone(2)], []);
  const { rows, tombstones } = store.scan();
  assert.equal(tombstones.length, 2);
  // The space in front changes nothing for a JSON parser, but would be lost if the records were
  // written anew. It shows whether the shard was left alone.
  const records = ` ${store.read("memory/.dreaming/records.json")}`;
  store.stage("memory/.dreaming/records.json", records);
  // The tombstones are the whole set: the first goes because it isn't named, the second stays and
  // the third is new.
  store.stageRecords(rows, rows, [tombstone(2), tombstone(3)], [{ scope: "agent", next_at: 5 }]);
  assert.equal(store.read("memory/.dreaming/records.json"), records);
  const found = store.scan();
  assert.deepEqual(found.tombstones, [tombstone(2), tombstone(3)]);
  assert.deepEqual(found.refreshes, [{ scope: "agent", next_at: 5 }]);
});

test("tombstones that could not be read again are refused", (context) => {
  const store = new TestAssistant(context).openStore();
  const many = Array.from({ length: 2049 }, (_, index) => tombstone(index));
  assert.throws(() => store.stageRecords([], [], many, []), { message: "Invalid memory directory" });
  // The error comes from the scan that ends `stageRecords`, when all 2049 are staged already. They
  // have to go before the 2048 that are allowed can be tried.
  store.discardStaged();
  store.stageRecords([], [], many.slice(1), []);
  // The id becomes a file name, so it is checked before a path is made of it.
  const elsewhere = { ...tombstone(1), id: "../../x" };
  assert.throws(() => store.stageRecords([], [], [elsewhere], []), { message: "Invalid memory tombstone" });
});
