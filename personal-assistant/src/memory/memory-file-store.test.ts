/*
 * Tests the store through which a memory is read and written, on real folders. The first half is
 * about paths, reading, staging, listing and writing; the rest is about who owns a memory and
 * which projects it has joined. Races can't be waited for, so some tests replace a function of the
 * file system and make the change of the other side inside that call. Staged changes live in the
 * store alone until they are written or discarded, and several tests rely on that.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { replaceFs } from "@quillmoor/encoding/testing/replaced-fs";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { loadProfile } from "../profile/profile.ts";
import { TestAssistant } from "../testing/test-assistant.ts";
import { MemoryFileStore } from "./memory-file-store.ts";

/** A memory that several agents share. */
function openClassic(
  test: TestContext,
  root = temporaryDirectory(test),
  assistantId = "ann-1",
  owner = "ann",
): MemoryFileStore {
  // This profile has no bot binding, so its store may use projects. A second call with the same
  // root replaces `profile.json`, and so another owner can try to claim the same memory.
  const profile = {
    schema: 1,
    assistantId,
    owner,
    mode: "fixture",
    fixtureDelayMs: 0,
    memoryRoot: join(root, "shared"),
  };
  writeFileSync(join(root, "profile.json"), JSON.stringify(profile));
  return new MemoryFileStore(loadProfile(root));
}

test("a path leads to a file of the memory and nowhere else", (context) => {
  const store = new TestAssistant(context).openStore();
  // Only a whole part named ".." is refused, not a name that begins with two dots.
  assert.equal(store.safe("..a/b"), join(store.root, "..a/b"));
  for (const name of ["", "a//b", "/a", "a/", "./a", "a/../b", "a\\b", "a\0"]) {
    assert.throws(() => store.safe(name), { message: "Unsafe memory path" }, JSON.stringify(name));
  }
  // The target lies within the memory, and the link is refused all the same.
  symlinkSync("memory", join(store.root, "link"));
  assert.throws(() => store.safe("link/profile.md"), { message: "Memory symlinks are forbidden" });
});

test("a file is read whole or not at all", (context) => {
  const assistant = new TestAssistant(context);
  const store = assistant.openStore({ readOnly: true });
  const oversized = { message: "Invalid or oversized memory file" };
  assert.equal(store.read("memory/profile.md"), null);
  assert.throws(() => store.read("memory"), oversized);
  assistant.write("memory/profile.md", "");
  assert.equal(store.read("memory/profile.md"), "");
  // The empty file grows to one byte more than 8 MiB without anything being written to it.
  truncateSync(store.safe("memory/profile.md"), 8_388_609);
  assert.throws(() => store.read("memory/profile.md"), oversized);
  assert.throws(() => store.atomic("memory/new", ""), { message: "Read-only memory store" });
  assistant.write("memory/broken.json", "{");
  assert.throws(() => store.json("memory/broken.json"), { message: "Malformed memory metadata: memory/broken.json" });
  assert.equal(store.json("memory/none.json", 5), 5);
});

test("a pipe in the place of a file keeps nobody waiting", { skip: process.platform === "win32" }, (context) => {
  const store = new TestAssistant(context).openStore();
  // Opening a pipe to read normally waits until somebody writes, so a failure here would show as a
  // test that never ends.
  spawnSync("mkfifo", [store.safe("memory/profile.md")]);
  assert.throws(() => store.read("memory/profile.md"), { message: "Invalid or oversized memory file" });
});

test("a folder that becomes a link while a file is opened gives nothing away", (context) => {
  const assistant = new TestAssistant(context);
  const store = assistant.openStore();
  assistant.write("memory/log/2026-03.md", "mine");
  assistant.write("elsewhere/2026-03.md", "somebody's");
  // The other folder stands at the path only while the file is being opened. Before and after, the
  // path looks as it should, so checking the path alone would find nothing and "somebody's" would
  // be read as "mine". The opened file has to be compared with the one at the path.
  replaceFs(context, "openSync", (open) => (...args) => {
    renameSync(store.safe("memory/log"), join(store.root, "aside"));
    renameSync(join(store.root, "elsewhere"), join(store.root, "memory/log"));
    const handle = open(...args);
    renameSync(join(store.root, "memory/log"), join(store.root, "elsewhere"));
    renameSync(join(store.root, "aside"), join(store.root, "memory/log"));
    return handle;
  });
  assert.throws(() => store.read("memory/log/2026-03.md"), { message: "Memory file path changed" });
});

test("what is staged is read, and listed, as if it were on the disk", (context) => {
  const assistant = new TestAssistant(context);
  const store = assistant.openStore();
  assistant.write("memory/log/2026-01.md", "old");
  assistant.write("memory/log/2026-02.md", "old");
  // A staged null hides a file that is on the disk, while a staged empty text is a file like any
  // other. A staged file also brings the folders above it into the listing, as "sub" shows. With
  // `false`, `read` passes over what is staged.
  store.stage("memory/log/2026-02.md", null);
  store.stage("memory/log/2026-03.md", "");
  store.stage("memory/sub/deep/file", "new");
  assert.deepEqual(store.files("memory/log"), ["2026-01.md", "2026-03.md"]);
  assert.deepEqual(store.directories("memory"), ["log", "sub"]);
  assert.deepEqual([store.read("memory/log/2026-02.md"), store.read("memory/log/2026-02.md", false)], [null, "old"]);
  store.discardStaged();
  assert.deepEqual(store.files("memory/log"), ["2026-01.md", "2026-02.md"]);
});

test("a folder is listed in order, without what a crash left, up to its limit", (context) => {
  const assistant = new TestAssistant(context);
  const store = assistant.openStore();
  assert.deepEqual([store.files("none"), store.directories("none")], [[], []]);
  assistant.write("many/b", "");
  assistant.write("many/B", "");
  assistant.write(`many/b.tmp-${crypto.randomUUID()}`, "");
  assert.deepEqual(store.files("many"), ["B", "b"]);
  // Files on the disk and staged ones count together: "B", "b" and 2046 more make 2048, which is
  // still allowed, and "last" is one too many. The temporary file isn't counted, or the limit
  // would be reached one file earlier.
  for (let number = 0; number < 2046; number += 1) store.stage(`many/${number}`, "");
  assert.equal(store.files("many").length, 2048);
  store.stage("many/last", "");
  assert.throws(() => store.files("many"), { message: "Invalid memory directory" });
  for (let number = 0; number < 513; number += 1) store.stage(`folders/${number}/file`, "");
  assert.throws(() => store.directories("folders"), { message: "Memory directory exceeds scan limit" });
  // One link spoils the listing of its whole folder, instead of being left out.
  symlinkSync("b", join(store.root, "memory/link"));
  assert.throws(() => store.files("memory"), { message: "Invalid memory directory" });
  assert.throws(() => store.directories("memory"), { message: "Memory symlinks are forbidden" });
});

test("a write leaves the old file or the new one, and nothing beside it", (context) => {
  const store = new TestAssistant(context).openStore();
  store.atomic("memory/a/b/file", "text");
  store.atomic("memory/a/b/empty", "");
  store.atomic("memory/a/b/none", null);
  assert.deepEqual([store.read("memory/a/b/file"), readdirSync(store.safe("memory/a/b"))], ["text", ["empty", "file"]]);
  // A file can't be renamed onto a folder, so this write fails at its last step, when the
  // temporary file already exists. The listing at the end shows that it was cleared away.
  mkdirSync(store.safe("memory/a/b/folder"));
  assert.throws(() => store.atomic("memory/a/b/folder", "text"), { code: "EISDIR" });
  store.atomic("memory/a/b/file", null);
  assert.deepEqual(readdirSync(store.safe("memory/a/b")), ["empty", "folder"]);
});

test("a folder that becomes a link while it is made gets no file", (context) => {
  const store = new TestAssistant(context).openStore();
  mkdirSync(join(store.root, "elsewhere"));
  // The folder is made as asked and gives way to a link before the caller goes on. A check made
  // only before `mkdirSync` would miss this, and the text would land in "elsewhere".
  replaceFs(context, "mkdirSync", (make) => {
    const makeAndReplace = (path: string, options: object) => {
      const made = make(path, options);
      rmSync(path, { recursive: true });
      symlinkSync(join(store.root, "elsewhere"), path);
      return made;
    };
    return makeAndReplace as typeof make;
  });
  assert.throws(() => store.atomic("memory/log/2026-03.md", "text"), { message: "Memory symlinks are forbidden" });
  assert.deepEqual(readdirSync(join(store.root, "elsewhere")), []);
});

test("a memory belongs to its first owner, and a bot's to that bot alone", (context) => {
  const assistant = new TestAssistant(context);
  assert.equal(assistant.read("memory/.owner.json"), '{"owner":"[\\"human\\",\\"ann\\"]","schema":1}\n');
  assert.equal(
    assistant.read("memory/.identity.json"),
    '{"id":"bot-1","name":"Helper","owner":"[\\"human\\",\\"ann\\"]"}\n',
  );
  const store = assistant.openStore();
  store.initialize();
  assert.deepEqual(readdirSync(store.root).sort().slice(0, 3), ["artifacts", "attachments", "engines"]);
  assert.deepEqual(store.locations(), {
    root: store.root,
    agent: join(store.root, "memory"),
    user: null,
    projects: null,
  });
  for (const [scope, agentId] of [["user"], ["agent", "bot-2"]] as const) {
    assert.throws(() => store.shard(scope, null, agentId), {
      message: "Bot private memory cannot access another scope or writer",
    });
  }
  assert.throws(() => store.stageProject("join", { slug: "p" }), {
    message: "Shared memory requires an explicit platform space binding",
  });
  // The broken identity stays while the owner file is changed next. The second message is about
  // the owner, so ownership is checked before identity.
  assistant.write("memory/.identity.json", "{}");
  assert.throws(() => store.initialize(), { message: "Memory agent identity differs" });
  assistant.write("memory/.owner.json", '{"owner":"bob"}');
  assert.throws(() => store.initialize(), { message: "Memory root belongs to another owner" });
});

test("of two that claim a memory at once, the second goes by what the first wrote", (context) => {
  const root = temporaryDirectory(context);
  const store = openClassic(context, root);
  // The target exists before the real `linkSync` runs, so that call fails with EEXIST and the
  // store must go by the file it finds. For projects.json that file differs from its own: the
  // membership below holds "p", which this store never joined.
  replaceFs(context, "linkSync", (link) => (from, to) => {
    // The other one was a moment faster each time, and has joined a project since.
    if (String(to).endsWith("projects.json")) writeFileSync(to, '{"grants":{"p":"g"},"projects":["p"]}\n');
    else writeFileSync(to, readFileSync(from));
    link(from, to);
  });
  store.initialize();
  assert.deepEqual(store.membership(), { grants: { p: "g" }, projects: ["p"] });
  assert.throws(() => openClassic(context, root, "bob-1", "bob").initialize(), {
    message: "Memory root belongs to another owner",
  });
});

test("agents create, join and leave the projects of a shared memory", (context) => {
  const store = openClassic(context);
  assert.throws(() => store.membership(), { message: "Invalid memory project membership" });
  store.initialize();
  assert.throws(() => store.stageProject("join", { slug: "tea" }), { message: "Memory project does not exist" });
  assert.throws(() => store.stageProject("create", { slug: "tea", name: " " }), {
    message: "Project needs a bounded name and description",
  });
  // The name is kept as it was given, line break included, but the heading in `project.md` must
  // stay on one line, so its white space is collapsed there.
  const created = store.stageProject("create", { slug: "tea", name: " Tea\nhouse ", description: "Leaves" });
  assert.deepEqual(created, { slug: "tea", name: " Tea\nhouse ", joined: true });
  assert.equal(store.read("projects/tea/project.md"), "# Tea house\n\nLeaves\n");
  // A name that every object knows.
  store.stageProject("create", { slug: "constructor", name: "Builder" });
  assert.deepEqual(store.projects(), [
    { slug: "constructor", name: "Builder", exists: true },
    { slug: "tea", name: " Tea\nhouse ", exists: true },
  ]);
  // Valid JSON, but no identity. Creating the project fails instead of replacing it.
  store.stage("projects/tea-2/identity.json", "null");
  assert.throws(() => store.stageProject("create", { slug: "tea-2", name: "Tea" }), {
    message: "Invalid memory project identity",
  });
  const { id } = store.project("tea")!;
  const [, { id: resource, binding }] = store.resources() as [unknown, { id: string; binding: string }];
  assert.deepEqual([resource, binding.length], ["memory.project/tea", 64]);
  // Creating a project that exists keeps its id, and with it the binding, even if another name is
  // given.
  store.stageProject("create", { slug: "tea", name: "Another" });
  assert.deepEqual([store.project("tea")!.id, store.resources()[1]!.binding], [id, binding]);
  // Leaving a second time is no error and changes nothing.
  assert.equal(store.stageProject("leave", { slug: "tea" }).joined, false);
  store.stageProject("leave", { slug: "tea" });
  assert.deepEqual(store.membership().projects, ["constructor"]);
  // Everything so far was staged, so no project has reached the disk.
  assert.equal(existsSync(join(store.root, "projects")), false);
  // With "constructor" still joined, 127 more make 128. "tea" was left before and would be number
  // 129.
  for (let number = 0; number < 127; number += 1) store.stageProject("create", { slug: `p${number}`, name: "P" });
  assert.throws(() => store.stageProject("join", { slug: "tea" }), { message: "Too many joined memory projects" });
});
