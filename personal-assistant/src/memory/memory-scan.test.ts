/*
 * Checks what a scan makes of the files that writers, people and crashes leave in a memory. Tests
 * of one agent put raw files into a `TestAssistant` and read them back through `facts()` or the
 * `scan()` of a store. Tests of several agents open stores over one common memory root, where a
 * change is staged by one store and reaches the others once `write` has put it on disk. Metadata
 * that can't be understood must make the read throw, while harmless leftovers must not.
 */
import assert from "node:assert/strict";
import { mkdtempSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { loadProfile } from "../profile/profile.ts";
import { TestAssistant } from "../testing/test-assistant.ts";
import { newFact } from "../testing/test-runner.ts";
import { MemoryFileStore } from "./memory-file-store.ts";

// The profile counts before the logs, and the logs count by name, whatever the order of writing:
// "Went  out" of January wins over February's. Case and runs of spaces make no difference, so
// "likes TEA" in a log is the profile's "Likes tea".
test("a fact that stands twice is found once, where it comes first", (context) => {
  const assistant = new TestAssistant(context);
  assistant.write("memory/log/2026-02.md", "- (2026-02-01) likes TEA\n- (2026-02-02) Went out\n");
  // There is no month 13, yet the line stays a fact and only its time falls back to 0.
  assistant.write("memory/log/2026-01.md", "- (2026-01-01) Went  out\n- (2026-13-01) Never\n");
  // The line itself would do as a fact, but a file whose name is no month is not a log.
  assistant.write("memory/log/notes.md", "- (2026-01-01) No log\n");
  assistant.write("memory/profile.md", "# Me\n- (2026-03-05) Likes tea\r\nBye");
  assert.deepEqual(
    assistant.facts().map(({ value, kind, path, updatedAt }) => [value, kind, path, updatedAt]),
    [
      ["Likes tea", "profile", "memory/profile.md", Date.UTC(2026, 2, 5)],
      ["Went out", "log", "memory/log/2026-01.md", Date.UTC(2026, 0, 1)],
      ["Never", "log", "memory/log/2026-01.md", 0],
    ],
  );
});

test("people add, reword and remove facts by editing a file", (context) => {
  const assistant = new TestAssistant(context);
  const store = assistant.openStore();
  store.stageRecords([], [newFact("tea", "Likes tea"), newFact("cat", "Has a cat")], [], []);
  // The store that is opened below reads from disk, so the staged texts have to be there first. A
  // null stands for a file to delete, and there is none yet.
  for (const [path, text] of store.staged) if (text !== null) store.atomic(path, text);
  const edited = assistant.read("memory/profile.md").replace("a cat", "two cats");
  assistant.write("memory/profile.md", edited.replace("- (2026-03-05) Likes tea\n", ""));
  // No record fits the reworded line, so it becomes a new fact with a key made from its text. The
  // records of both old lines have lost their text and come back as deleted facts at revision 2,
  // with their input and origin kept.
  const { rows } = assistant.openStore().scan();
  assert.deepEqual(
    rows.map(({ key, value, revision, input_id, deleted, origin }) => [
      key,
      value,
      revision,
      input_id,
      deleted,
      origin,
    ]),
    [
      ["@agent/fact_a806f0bd872f8e61", "Has two cats", 1, "file-edit", 0, "legacy"],
      ["@agent/tea", "", 2, "input-1", 1, "explicit"],
      ["@agent/cat", "", 2, "input-1", 1, "explicit"],
    ],
  );
});

const record = {
  contentId: null,
  deleted: true,
  evidenceIds: [],
  input_id: "i",
  key: "@agent/tea",
  kind: "profile",
  origin: "legacy",
  revision: 3,
  updatedAt: 5,
};
/**
 * `JSON.stringify` drops a property that is undefined, so `contentId: undefined` gives a record
 * that lacks the property, which differs from one that holds null.
 */
const records = (change: object) => JSON.stringify({ records: [{ ...record, ...change }] });
/**
 * Ties a live record to the line "Likes tea", whose content id this is, so that the key in the
 * record is applied to a fact that is really there.
 */
const told = { contentId: "b0b78b71840803ed", deleted: false };
const INVALID = "Invalid memory record metadata";
const ESCAPES = "Memory metadata key escapes its shard";
// Names are relative to "memory/.dreaming". The kind "constructor" is one that a careless lookup
// in a plain object would find, since objects inherit it. The text "null" parses as JSON but has
// no list in it.
for (const [what, name, text, message] of [
  ["a record without its content", "records.json", records({ contentId: undefined }), INVALID],
  ["a record of an unknown kind", "records.json", records({ kind: "constructor" }), INVALID],
  ["a record with too much evidence", "records.json", records({ evidenceIds: Array(33).fill("m") }), INVALID],
  ["no list of records", "records.json", "null", INVALID],
  ["a record without its shard", "records.json", records({ key: "tea" }), "Invalid memory record key"],
  ["a record of another shard", "records.json", records({ key: "@shared/bot/tea" }), "Invalid memory record key"],
  ["a fact of another shard", "records.json", records({ ...told, key: "@project/p/tea" }), ESCAPES],
  ["broken records", "records.json", "{", "Malformed memory metadata: memory/.dreaming/records.json"],
  ["a tombstone for no fact", "tombstones/x.deleted", "", "Invalid memory tombstone"],
  ["a refresh time that is none", "next-refresh-at", "abc", "Invalid temporal refresh marker"],
] as const) {
  test(`a memory with ${what} is not read`, (context) => {
    const assistant = new TestAssistant(context);
    // A good fact stands beside the broken file, which shows that the scan gives up as a whole and
    // doesn't return the part that it could read.
    assistant.write("memory/profile.md", "- (2026-03-05) Likes tea");
    assistant.write(`memory/.dreaming/${name}`, text);
    assert.throws(() => assistant.facts(), { message });
  });
}

test("what a crash or an empty file leaves beside the facts harms nothing", (context) => {
  const assistant = new TestAssistant(context);
  // The record already says that its fact is deleted, so the row keeps revision 3. A live record
  // without its line would go up by one instead.
  assistant.write("memory/.dreaming/records.json", records({}));
  // Blank text counts as the time 0, where "abc" is an error.
  assistant.write("memory/.dreaming/next-refresh-at", "\n");
  // The name begins like a tombstone's but ends in the suffix of an unfinished write, so it must
  // neither count as a tombstone nor be refused as a bad one.
  assistant.write(`memory/.dreaming/tombstones/${"a".repeat(64)}.deleted.tmp-${crypto.randomUUID()}`, "");
  const { rows, refreshes, tombstones } = assistant.openStore().scan();
  assert.deepEqual(
    [rows.length, rows[0]!.revision, refreshes, tombstones],
    [1, 3, [{ scope: "agent", next_at: 0 }], []],
  );
});

test("a log with unsaved changes in an editor is read as it was saved", (context) => {
  const assistant = new TestAssistant(context);
  assistant.write("memory/log/2026-03.md", "- (2026-03-05) Went out\n");
  // An editor's lock is a link to a file that doesn't exist, so reading through it would fail. Its
  // name ends in ".md" like that of a log, and the scan has to pass it over.
  symlinkSync("ann@machine.4711:1767225600", join(assistant.profile, "memory/log/.#2026-03.md"));
  assert.deepEqual(
    assistant.facts().map(({ value }) => value),
    ["Went out"],
  );
});

test("the fingerprint of a memory changes with whatever the scan looked up", (context) => {
  const assistant = new TestAssistant(context);
  assistant.write("memory/profile.md", "- (2026-03-05) Likes tea");
  const fingerprint = () => assistant.openStore().scan().fingerprint;
  const before = fingerprint();
  assert.equal(fingerprint(), before);
  // The marker is an empty file. Its image goes from null to "", which is enough for another
  // fingerprint, and its folder makes the origin "automatic".
  assistant.write("memory/.dreaming/synthesized/b0b78b71840803ed.memory", "");
  assert.notEqual(fingerprint(), before);
  assert.equal(assistant.facts()[0]!.origin, "automatic");
});

// Several agents

function openShared(test: TestContext): (assistantId: string) => MemoryFileStore {
  // One root for all agents that a test opens, while each gets a profile directory of its own.
  // That makes them separate agents over the same memory.
  const root = temporaryDirectory(test);
  return (assistantId) => {
    const profile = mkdtempSync(join(root, "profile-"));
    const config = { schema: 1, assistantId, owner: "ann", mode: "fixture", fixtureDelayMs: 0 };
    writeFileSync(join(profile, "profile.json"), JSON.stringify({ ...config, memoryRoot: join(root, "memory") }));
    const store = new MemoryFileStore(loadProfile(profile));
    store.initialize();
    return store;
  };
}

function write(store: MemoryFileStore): void {
  for (const [path, text] of store.staged) store.atomic(path, text);
  // Without this, the next `write` of the same store would put its old texts on disk again, over
  // what another store may have written since.
  store.discardStaged();
}

test("agents read each other's facts about their owner, and about projects that they have joined", (context) => {
  const open = openShared(context);
  const [one, two] = [open("one"), open("two")];
  const inProject = { scope: "project", projectId: "tea", key: "@project/tea/leaf" } as const;
  const about = { scope: "user", key: "name" } as const;
  // Has to come before the facts: `stageRecords` makes a workspace out of a project that it can't
  // find.
  one.stageProject("create", { slug: "tea", name: "Tea" });
  one.stageRecords([], [newFact("own", "Works"), newFact("", "Ann", about), newFact("", "Green", inProject)], [], []);
  write(one);
  const seen = (store: MemoryFileStore) => store.scan().rows.map(({ key, value }) => [key.slice(0, 16), value]);
  assert.deepEqual(seen(one), [
    ["@agent/own", "Works"],
    ["name", "Ann"],
    ["@project/tea/lea", "Green"],
  ]);
  // "Works" is agent one's own and stays hidden. "Green" belongs to a project that agent two
  // hasn't joined yet.
  assert.deepEqual(seen(two), [["@shared/one/5b7a", "Ann"]]);
  two.stageProject("join", { slug: "tea" });
  write(two);
  assert.equal(seen(two).length, 2);
  const { rows, projects } = two.scan();
  assert.deepEqual([projects.map(({ slug }) => slug), rows[1]!.agentName], [["tea"], "one"]);
  // Another agent's facts can't be changed from here.
  two.stageRecords(rows, [], [], []);
  // Rows with another `agentId` are skipped when the changes are grouped by shard, so the empty
  // `after` deletes nothing.
  assert.equal(seen(two).length, 2);
});

test("a workspace gets its project with its first fact", (context) => {
  const store = openShared(context)("one");
  const projectId = "f".repeat(64);
  const fact = newFact("", "Green", { scope: "project", projectId, key: `@project/${projectId}/leaf` });
  store.stageRecords([], [fact], [], [{ scope: `@project/${projectId}`, next_at: 7 }]);
  write(store);
  const { rows, projects, refreshes } = store.scan();
  assert.deepEqual([rows[0]!.value, projects[0]!.type, projects[0]!.binding], ["Green", "workspace", projectId]);
  assert.deepEqual(refreshes, [{ scope: `@project/${projectId}`, next_at: 7 }]);
  assert.equal(store.read(`projects/${projectId}/project.md`), `# Workspace ${projectId}\n`);
});
