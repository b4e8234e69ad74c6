/*
 * Puts the memory of a bot on disk, asks `readOfflineMemory` about it and checks the answers and
 * error codes. The first tests cover what can be read: pages of facts, searches, slices of
 * documents and the messages behind a fact. The later ones disturb one thing at a time, such as
 * the binding, the lock, the journal or a folder, and expect the code that tells it from the
 * others. What a test does to the disk stays until its end, so the order of its steps matters.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { RootLock } from "../memory/root-lock.ts";
import { BINDING, TestAssistant } from "../testing/test-assistant.ts";
import { newFact } from "../testing/test-runner.ts";
import type { MemoryBrowserAnswer } from "./memory-browser.ts";
import { readOfflineMemory } from "./offline-memory.ts";

type AnswerTo<Action> = Extract<MemoryBrowserAnswer, { action: Action }>;

/** An assistant's memory, and what its owner sees of it. */
function openBrowser(test: TestContext) {
  const assistant = new TestAssistant(test);
  const read = (request: unknown, binding: unknown = BINDING) =>
    readOfflineMemory(assistant.directory, binding, request);
  // A failure is an answer too, with the action "error". An unexpected one stops the test here and
  // shows its code, and the cast to the asked action holds afterwards.
  const ask = <Action extends string>(action: Action, request: object = {}) => {
    const answer = read({ action, ...request });
    assert.equal(answer.action, action, JSON.stringify(answer));
    return answer as AnswerTo<Action>;
  };
  const refuse = (code: string, request: object = { action: "status" }, binding?: unknown) =>
    assert.deepEqual(read(request, binding), { action: "error", code });
  return { assistant, ask, refuse };
}

function numbered(count: number): string {
  return Array.from({ length: count }, (_, index) => `- (2026-03-05) Fact ${index + 10}\n`).join("");
}

test("facts are listed page by page, and a cursor holds for one list alone", (context) => {
  const { assistant, ask, refuse } = openBrowser(context);
  assistant.write("memory/profile.md", numbered(31));
  assistant.write("memory/log/2026-04.md", "- (2026-04-01) Went out\n");
  const first = ask("list", { kind: "profile" });
  assert.deepEqual([first.items.length, first.total, first.writable], [30, 31, false]);
  const last = ask("list", { kind: "profile", after: first.next });
  assert.deepEqual([last.items.length, last.next], [1, null]);
  assert.deepEqual(ask("list").items[0]!.document, {
    scope: "agent",
    project: null,
    agentId: "bot-1",
    path: "log/2026-04.md",
  });
  const cursor = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");
  // A cursor is a JSON array in base64url: the identity of its list, then a position. With 31
  // facts, neither 0 nor 32 is a position to go on from, and an identity must not be a number.
  const [identity] = JSON.parse(Buffer.from(first.next!, "base64url").toString());
  for (const after of ["%", "", "AAAA", cursor(null), cursor([identity, 0]), cursor([identity, 32]), cursor([1, 30])]) {
    refuse("invalid", { action: "list", kind: "profile", after });
  }
  refuse("snapshot_changed", { action: "list", after: first.next });
  refuse("snapshot_changed", { action: "list", kind: "profile", query: "fact", after: first.next });
  // The emptied log was never part of the profile's list, yet the cursor lapses: it is bound to
  // more than the facts it pages through.
  assistant.write("memory/log/2026-04.md", "");
  refuse("snapshot_changed", { action: "list", kind: "profile", after: first.next });
});

test("facts are found by key and value, the newest first", (context) => {
  const { assistant, ask } = openBrowser(context);
  assistant.write(
    "memory/profile.md",
    "- (2026-03-05) Likes TEA\n- (2026-03-06) Has a cat\n- (2026-03-04) Drinks tea\n",
  );
  // The query is trimmed and compared without regard to case, with the keys as well as the values.
  // The second search matches all three keys, so it shows the order by date.
  const found = (query: string) => ask("list", { query }).items.map(({ value }) => value);
  assert.deepEqual(found(" tea "), ["Likes TEA", "Drinks tea"]);
  assert.deepEqual(found("@AGENT/fact_"), ["Has a cat", "Likes TEA", "Drinks tea"]);
  const { key } = ask("list", { query: "cat" }).items[0]!;
  assert.equal(ask("entry", { key }).item!.value, "Has a cat");
  assert.equal(ask("entry", { key: "none" }).item, null);
  assert.equal(ask("status").total, 3);
});

test("documents are listed with the newest log first, and read in slices", (context) => {
  const { assistant, ask, refuse } = openBrowser(context);
  // Two lines of 23 characters and 9000 letters make 9046 characters, but 18046 bytes in UTF-8.
  // Sizes and offsets count characters, so the slices hold 8000 and 1046.
  const text = `${numbered(2)}${"é".repeat(9000)}`;
  assistant.write("memory/profile.md", text);
  // All three logs hold the same line of 19 characters. The two that are listed count no fact,
  // because it is shown under `log/0000-00.md`.
  for (const month of ["2025-12", "2026-01", "0000-00"])
    assistant.write(`memory/log/${month}.md`, "- (0000-00-00) Old\n");
  const { items } = ask("documents");
  assert.deepEqual(
    items.map(({ path, facts, characters }) => [path, facts, characters]),
    [
      ["profile.md", 2, text.length],
      ["log/2026-01.md", 0, 19],
      ["log/2025-12.md", 0, 19],
    ],
  );
  // A log of no month is no document, but its facts are there.
  assert.equal(ask("list", { kind: "log" }).items[0]!.document!.path, "log/0000-00.md");
  const path = "profile.md";
  const { version } = items[0]!;
  // A later slice has to name the version it continues; without one, offset 8000 gives
  // `document_changed`. The very end of the text is still a valid offset.
  const [first, second] = [ask("file", { path }), ask("file", { path, offset: 8000, version })];
  assert.deepEqual([first.content + second.content, first.nextOffset, second.nextOffset], [text, 8000, null]);
  assert.equal(ask("file", { path, offset: text.length, version }).content, "");
  refuse("invalid", { action: "file", path, offset: text.length + 1, version });
  refuse("document_changed", { action: "file", path, offset: 8000 });
  refuse("entry_missing", { action: "file", path: "log/2026-02.md" });
});

/**
 * Of these messages, bot-1 can show m1 and m4 alone: m2 was said by the assistant, and m3 belongs
 * to a conversation of bot-2. The text of m4 is one character over the limit of 4000. An older
 * database goes first, because `CREATE TABLE` fails on a table that exists.
 */
function writeMessages(assistant: TestAssistant, owner = '["human","ann"]'): void {
  rmSync(join(assistant.profile, "assistant.sqlite"), { force: true });
  const database = new DatabaseSync(join(assistant.profile, "assistant.sqlite"));
  database.exec(`
    CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT);
    CREATE TABLE conversation (id TEXT PRIMARY KEY, assistant_id TEXT);
    CREATE TABLE conversation_message (id TEXT PRIMARY KEY, conversation_id TEXT, role TEXT, text TEXT, at INTEGER);
    INSERT INTO conversation VALUES ('c1', 'bot-1'), ('c2', 'bot-2');
    INSERT INTO conversation_message VALUES
      ('m1', 'c1', 'user', 'I like tea', 5), ('m2', 'c1', 'assistant', 'Noted', 6), ('m3', 'c2', 'user', 'Secret', 7),
      ('m4', 'c1', 'user', '${"x".repeat(4001)}', 8)`);
  database.prepare("INSERT INTO meta VALUES ('identity', ?)").run(JSON.stringify({ assistantId: "bot-1", owner }));
  database.close();
}

test("a fact leads to the messages on which it rests", (context) => {
  const { assistant, ask, refuse } = openBrowser(context);
  const store = assistant.openStore();
  const ids = ["m4", "m1", "m2", "m3", "m5"];
  store.stageRecords([], [newFact("tea", "Likes tea", { evidenceIds: ids }), newFact("cat", "Has a cat")], [], []);
  // The reader opens a store of its own and can't see what is staged in this one, so the texts
  // must reach the disk.
  for (const [path, text] of store.staged) if (text !== null) store.atomic(path, text);
  const request = { key: "@agent/tea" };
  assert.deepEqual(ask("sources", { key: "@agent/cat" }).sources, []);
  assert.deepEqual(
    ask("sources", request).sources,
    ids.map((id) => ({ id, unavailable: true })),
  );
  writeMessages(assistant);
  assert.deepEqual(ask("sources", request).sources, [
    { id: "m4", text: "x".repeat(4000), at: 8, truncated: true },
    { id: "m1", text: "I like tea", at: 5, truncated: false },
    ...["m2", "m3", "m5"].map((id) => ({ id, unavailable: true })),
  ]);
  refuse("entry_missing", { action: "sources", key: "none" });
  writeMessages(assistant, '["human","bob"]');
  refuse("storage", { action: "sources", ...request });
  writeMessages(assistant);
  const database = new DatabaseSync(join(assistant.profile, "assistant.sqlite"));
  // SQLite ignores case in names, so `Meta` would answer for `meta` with the very same rows. It is
  // refused for being a view, not for its content.
  database.exec("ALTER TABLE meta RENAME TO own; CREATE VIEW Meta AS SELECT * FROM own");
  database.close();
  refuse("storage", { action: "sources", ...request });
  // First the pipe stands beside a sound database, then in its place. It is removed after each
  // round, or the next `writeMessages` would meet a pipe as its journal.
  for (const name of ["assistant.sqlite-journal", "assistant.sqlite"]) {
    writeMessages(assistant);
    rmSync(join(assistant.profile, name), { force: true });
    spawnSync("mkfifo", [join(assistant.profile, name)]);
    refuse("storage", { action: "sources", ...request });
    rmSync(join(assistant.profile, name));
  }
});

test("nobody changes anything here", (context) => {
  const { assistant, refuse } = openBrowser(context);
  const change = { key: "@agent/tea", expectedRevision: 1, requestId: "request-1" };
  refuse("offline", { action: "forget", ...change });
  refuse("offline", { action: "set", value: "Likes tea", ...change });
  // The request is checked first, then the owner, and only then is a change turned away as
  // offline. An empty value and a project's binding therefore give `invalid`.
  refuse("invalid", { action: "set", value: "", ...change });
  refuse("invalid", { action: "forget", ...change }, { ...BINDING, owner: { kind: "project", id: "p" } });
  refuse("storage", { action: "status" }, { ...BINDING, assignmentId: "assignment-2" });
  refuse("storage", { action: "status" }, {});
  assert.ok(!readdirSync(assistant.profile).some((name) => name.startsWith(".write-lock")));
});

test("a memory that somebody writes is busy, and one with a pending journal needs its writer", (context) => {
  const { assistant, ask, refuse } = openBrowser(context);
  const lock = new RootLock(assistant.openStore().root);
  lock.acquire();
  refuse("busy");
  lock.release();
  ask("status");
  // An empty journal counts as well: its being there is what matters, not its text.
  assistant.write(".transactions/pending.json", "");
  refuse("recovery_required");
});

test("what isn't there yet is told from what can't be trusted", (context) => {
  const { assistant, ask, refuse } = openBrowser(context);
  const bots = join(assistant.directory, "bots");
  const inProfile = (name: string) => join(assistant.profile, name);
  assistant.write("memory/.identity.json", "{}");
  refuse("storage");
  assistant.openStore({ readOnly: true });
  rmSync(inProfile("memory/.owner.json"));
  refuse("storage");
  const profile = assistant.read("profile.json");
  // Without a profile the bot isn't provisioned. A pipe in its place is something found, so the
  // answer changes to `storage`.
  rmSync(inProfile("profile.json"));
  refuse("not_provisioned");
  spawnSync("mkfifo", [inProfile("profile.json")]);
  refuse("storage");
  rmSync(inProfile("profile.json"));
  writeFileSync(inProfile("profile.json"), profile);
  rmSync(inProfile("memory/.identity.json"));
  assistant.openStore().initialize();
  ask("status");
  renameSync(bots, `${bots}-moved`);
  refuse("not_provisioned");
  // The link leads to a sound folder and is refused nevertheless, since links aren't followed.
  symlinkSync(`${bots}-moved`, bots);
  refuse("storage");
  rmSync(bots);
  mkdirSync(bots);
  refuse("not_provisioned");
});
