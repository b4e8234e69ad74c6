/*
 * Checks that a write to the memory files and the database takes effect in both or in neither,
 * whatever interrupts it. A test opens a fresh assistant with `openRunner`, writes facts through
 * the runner, and then disturbs a write: by killing a child process, raising from a hook, editing
 * a document midway or planting a journal. Hooks in `CommitMarks` and replaced `fs` functions
 * decide at which step the disturbance hits. Afterwards many tests call `assertAgreement`, which
 * makes one more write and so also runs the recovery of a journal left behind. The last tests
 * cover limits: what could not be read back must be refused before any file changes.
 */
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import fs, { existsSync, readdirSync } from "node:fs";
import { join, relative } from "node:path";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { replaceFs } from "@quillmoor/encoding/testing/replaced-fs";
import { loadProfile } from "../profile/profile.ts";
import { TestAssistant } from "../testing/test-assistant.ts";
import { newFact, TestRunner } from "../testing/test-runner.ts";
import { type CommitMarks, MemoryFileTransaction } from "./memory-file-transaction.ts";
import type { MemoryFactChange, MemoryFactRow } from "./memory-rows.ts";

const PROFILE = "memory/profile.md";
/**
 * Facts of kind "log" go to a document for their month, other facts here to the profile. The month
 * in this name therefore has to match the date that `newFact` gives by default.
 */
const LOG = "memory/log/2026-03.md";

/**
 * `interruptions` replaces single hooks of the commit, and these run for each write of this
 * runner, including the ones that only prepare a test.
 */
function openRunner(test: TestContext, interruptions?: Partial<CommitMarks>) {
  const assistant = new TestAssistant(test);
  const runner = new TestRunner(loadProfile(assistant.profile), interruptions);
  test.after(() => runner.close());
  return { assistant, runner };
}

/**
 * The journal is there from before the first file changes until the write is finished or undone,
 * so its presence means that a recovery is still due.
 */
function isPending(assistant: TestAssistant): boolean {
  return existsSync(join(assistant.profile, ".transactions/pending.json"));
}

/** Fails unless files and database tell the same story to the next writer. */
function assertAgreement(assistant: TestAssistant, runner: TestRunner): void {
  // Taken before the write, so that what readers were told is compared with the rows that the next
  // writer gets. The callback returns these rows unchanged and adds nothing of its own.
  const told = runner.told();
  runner.write((rows) => {
    const found = rows.filter(({ deleted }) => !deleted).map(({ key, value }) => [key, value] as const);
    assert.deepEqual(Object.fromEntries(found.sort(([left], [right]) => (left < right ? -1 : 1))), told);
    return rows;
  });
  assert.ok(!isPending(assistant));
  // A lock that outlives its writer would block later ones. The breaker file may stay, so it is
  // left out of the comparison.
  const locks = readdirSync(assistant.profile).filter((name) => name.startsWith(".write-lock"));
  assert.deepEqual(
    locks.filter((name) => name !== ".write-lock-breaker"),
    [],
  );
}

// Kills

const program = fileURLToPath(new URL("../testing/runner.fixture.ts", import.meta.url));
/**
 * One fact for each of the two documents, so a write of both has to replace more than one file.
 */
const facts = [newFact("tea", "Likes tea"), newFact("trip", "Went out", { kind: "log" })];

// The second column tells whether the journal is left, the third whether the new facts count. The
// commit decides between undoing and completing: "before the commit" and "after the commit" both
// leave a journal, but the first goes back to the old facts and the second keeps the new ones.
for (const [point, leavesJournal, isWritten] of [
  ["before the lock", false, false],
  ["with the lock", false, false],
  ["before the journal", false, false],
  ["with the journal", true, false],
  ["between two files", true, false],
  ["before the commit", true, false],
  ["after the commit", true, true],
  ["without the journal", false, true],
  ["without the lock", false, true],
] as const) {
  test(`a writer that is killed ${point} leaves ${isWritten ? "the new" : "the old"} facts`, (context) => {
    const { assistant, runner } = openRunner(context);
    runner.write(() => facts);
    // The signal proves that the child reached the named point and died there. A child that missed
    // it would exit normally, with a null signal.
    assert.equal(spawnSync(process.execPath, [program, assistant.profile, point]).signal, "SIGKILL");
    // This has to come before `assertAgreement`, whose write settles the journal. The child adds
    // one fact to the two above, hence 3 or 2 below.
    assert.equal(isPending(assistant), leavesJournal);
    assert.equal(Object.keys(runner.told()).length, isWritten ? 3 : 2);
    assertAgreement(assistant, runner);
  });
}

test("writers that are killed at any moment leave files and database in agreement", async (context) => {
  const { assistant, runner } = openRunner(context);
  // The rounds share one profile, so each child starts from what the last kill and its recovery
  // left.
  for (let kill = 0; kill < 5; kill += 1) {
    const writer = spawn(process.execPath, [program, assistant.profile], { stdio: ["ignore", "pipe", "inherit"] });
    await once(writer.stdout, "data");
    // The first output shows that the child is running; up to 30 ms more spread the kill over
    // different steps of its writes.
    await new Promise((resolve) => setTimeout(resolve, Math.random() * 30));
    writer.kill("SIGKILL");
    assert.deepEqual(await once(writer, "exit"), [null, "SIGKILL"]);
    assertAgreement(assistant, runner);
  }
});

// Refusals and failures

test("a power cut finds the journal before the mark, and gone before the mark is", (context) => {
  const steps: string[] = [];
  const { assistant, runner } = openRunner(context, {
    markCommit: () => steps.push("mark"),
    fault: (label) => steps.push(label),
    forgetCommit: () => steps.push("forget"),
  });
  // Keeps the list to steps that matter for the order: paths outside the profile, lock files and
  // temporary files are dropped. A temporary file shows up once it is renamed, as a "write" of its
  // target. The profile folder itself has an empty relative path and is called "root".
  const note = (step: string, path: unknown) => {
    const name = relative(assistant.profile, String(path));
    if (!/^\.\.|^\.write-lock|\.tmp-/.test(name)) steps.push(`${step} ${name || "root"}`);
  };
  // `fsyncSync` gets a bare descriptor, so the path is remembered at opening. A number that is
  // used again simply gets its new path.
  const opened = new Map<number, unknown>();
  replaceFs(context, "openSync", (open) => (path, ...rest) => {
    const handle = open(path, ...rest);
    opened.set(handle, path);
    return handle;
  });
  replaceFs(context, "fsyncSync", (sync) => (handle) => {
    note("sync", opened.get(handle));
    sync(handle);
  });
  replaceFs(context, "renameSync", (rename) => (from, to) => {
    note("write", to);
    rename(from, to);
  });
  replaceFs(context, "unlinkSync", (unlink) => (path) => {
    note("remove", path);
    unlink(path);
  });
  runner.write(() => [newFact("tea", "Likes tea"), newFact("cat", "Has a cat")]);
  // The order is the point here. The journal and its folder are synced before the mark, and the
  // changed folders before the SQL commit, so a commit can't outlast the files it stands for. The
  // journal's removal is synced before the mark is forgotten. A folder can be synced without a
  // "write" in front, because the store creates a missing empty file in place, without a rename.
  assert.deepEqual(steps, [
    "write .transactions/pending.json",
    "sync root",
    "sync .transactions",
    "mark",
    "write memory/.dreaming/records.json",
    "write memory/profile.md",
    "sync memory/.dreaming",
    "sync memory",
    "sync memory/.dreaming/explicit",
    "memory-files-before-sql-commit",
    "memory-files-after-sql-commit",
    "remove .transactions/pending.json",
    "sync .transactions",
    "forget",
  ]);
});

test("a write that changes no file needs neither journal nor mark", (context) => {
  const marks: string[] = [];
  const { runner } = openRunner(context, { markCommit: (id) => marks.push(id) });
  runner.write(() => facts);
  runner.write((rows) => rows);
  // The one mark belongs to the first write; the second returns its rows as they were.
  assert.equal(marks.length, 1);
});

const fullDisk = Object.assign(new Error("no space left on device"), { code: "ENOSPC" });

for (const [when, label, isWritten] of [
  ["before the commit is undone", "memory-files-before-sql-commit", false],
  ["after the commit is completed", "memory-files-after-sql-commit", true],
] as const) {
  // The caller gets the error in both cases, but the commit still decides what stays: 0 facts when
  // it wasn't reached, 1 when it was.
  test(`a write that fails ${when}`, (context) => {
    const { assistant, runner } = openRunner(context, {
      fault(reached) {
        if (reached === label && !assistant.read("memory/.dreaming/records.json").includes('"tea"')) throw fullDisk;
      },
    });
    // Half an emoji on the way must not pass for an edit from outside.
    assert.throws(() => runner.write(() => [newFact("cat", "Has a \u{1f408}".slice(0, -1))]), fullDisk);
    assert.equal(assistant.facts().length, isWritten ? 1 : 0);
    assertAgreement(assistant, runner);
  });
}

test("an edit between staging and journal stops the write and stays", (context) => {
  const { assistant, runner } = openRunner(context);
  const text = "- (2026-03-05) Typed just now\n";
  // The profile doesn't exist yet at this point, so a file that newly appears has to count as an
  // edit too.
  const edit = () => assistant.write(PROFILE, text);
  assert.throws(() => runner.write(() => facts, edit), { message: "Memory file changed before replacement" });
  assert.equal(assistant.read(PROFILE), text);
  assert.ok(!isPending(assistant) && !existsSync(join(assistant.profile, LOG)));
  // The typed line has become one of `rows`, which makes three facts together with the two that
  // were refused before.
  runner.write((rows) => [...rows, ...facts]);
  assert.equal(assistant.facts().length, 3);
});

test("an edit between journal and replacement stops the write and stays", (context) => {
  // `markCommit` runs after the journal is written and before the first file is replaced. It also
  // runs for the preparing write, so the edit starts out as a function that does nothing.
  let edit = () => {};
  const { assistant, runner } = openRunner(context, { markCommit: () => edit() });
  runner.write(() => facts);
  const log = assistant.read(LOG);
  edit = () => assistant.write(PROFILE, `${assistant.read(PROFILE)}- (2026-03-05) Typed just now\n`);
  // One day later, in milliseconds. The new date changes the line of both facts, so both documents
  // are due for replacement, and the untouched log shows that the write didn't stop halfway.
  const move = (rows: readonly MemoryFactRow[]) =>
    rows.map((row) => ({ ...row, updatedAt: row.updatedAt + 86_400_000 }));
  assert.throws(() => runner.write(move), { message: "Memory file changed before replacement" });
  assert.equal(assistant.read(LOG), log);
  assert.ok(!isPending(assistant));
  edit = () => {};
  runner.write(move);
  assert.deepEqual(
    assistant.facts().map(({ value }) => value),
    ["Likes tea", "Typed just now", "Went out"],
  );
});

/** Calls `edit` when the new text of the profile is about to reach the disk, which takes a moment. */
function editWhileWriting(context: TestContext, edit: () => void): void {
  // The new text goes to a temporary file next to the profile first. Its opening is the last
  // moment at which an edit can slip in before the rename.
  replaceFs(context, "openSync", (open) => (path, ...rest) => {
    if (String(path).includes("profile.md.tmp-")) edit();
    return open(path, ...rest);
  });
}

test("an edit while the new text is written stops the write and stays", (context) => {
  const { assistant, runner } = openRunner(context);
  runner.write(() => facts);
  const edited = `${assistant.read(PROFILE)}- (2026-03-05) Typed just now\n`;
  // A check made before the temporary file is written would miss this edit. It takes one right
  // before the replacement, which is what `confirm` in the store's `atomic` is for.
  editWhileWriting(context, () => assistant.write(PROFILE, edited));
  const learn = (rows: readonly MemoryFactRow[]) => [...rows, newFact("cat", "Has a cat")];
  assert.throws(() => runner.write(learn), { message: "Memory file changed before replacement" });
  assert.equal(assistant.read(PROFILE), edited);
  assert.ok(!isPending(assistant));
});

test("an edit while a write is undone after a crash stays", (context) => {
  const { assistant, runner } = openRunner(context);
  runner.write(() => facts);
  // The child leaves a journal and a changed profile. The edit is armed only afterwards, so it
  // hits the write that brings the old text back; the journal must then stay, as the undoing isn't
  // finished.
  spawnSync(process.execPath, [program, assistant.profile, "before the commit"]);
  editWhileWriting(context, () => assistant.write(PROFILE, "Mine"));
  const conflict = { message: `Memory recovery conflicts with external edit: ${PROFILE}` };
  assert.throws(() => runner.write((rows) => rows), conflict);
  assert.deepEqual([assistant.read(PROFILE), isPending(assistant)], ["Mine", true]);
});

/** Writes to another document than those that `facts` stand in. */
const learn = (rows: readonly MemoryFactRow[]) => [
  ...rows,
  newFact("walk", "Went on", { kind: "log", updatedAt: Date.UTC(2026, 3, 5) }),
];

/** What editors do to a file before they write it. Each gives the function that brings its text back. */
const beginnings = {
  // Truncating keeps the file in place with size 0, whereas `moveAway` leaves no file at its path.
  // The store has to recognize both as a save in progress.
  emptied(path: string) {
    const text = fs.readFileSync(path);
    fs.truncateSync(path);
    return () => fs.writeFileSync(path, text);
  },
  "made its own backup": (path: string) => moveAway(path, `${path}~`),
  "moved elsewhere": (path: string) => moveAway(path, `${path}.old`),
};

/**
 * Copying back leaves the moved file where it is, as an editor leaves its backup.
 */
function moveAway(path: string, to: string): () => void {
  fs.renameSync(path, to);
  return () => fs.copyFileSync(to, path);
}

for (const name of [PROFILE, LOG]) {
  for (const [what, begin] of Object.entries(beginnings)) {
    const openWhileSaving = (context: TestContext) => {
      const { assistant, runner } = openRunner(context);
      runner.write(() => facts);
      // However long this machine takes, no time passes.
      const now = Date.now();
      // The store takes an empty or missing document for one being saved if it, or its "~" backup,
      // changed less than 1000 ms ago. A fixed clock keeps it within that time on a slow machine.
      context.mock.method(Date, "now", () => now);
      // Pauses return at once. The store still gives up, since it counts its patience down by 5 ms
      // a retry instead of reading the clock: 250 ms allow 50 retries.
      const wait = context.mock.method(Atomics, "wait", () => {});
      return { assistant, runner, wait, save: begin(join(assistant.profile, name)) };
    };

    test(`${name}, ${what} and saved during a write, stops the write`, (context) => {
      const { assistant, runner, save } = openWhileSaving(context);
      // `save` runs between staging and journal. The rows were made while the text was gone, so
      // its return has to stop the write, even though the new fact belongs to another document.
      assert.throws(() => runner.write(learn, save), { message: "Memory file changed before replacement" });
      assertAgreement(assistant, runner);
    });

    // Nobody can know that such a file will come back.
    if (what === "moved elsewhere") continue;

    test(`${name}, ${what} and saved a moment later, is waited for`, (context) => {
      const { assistant, runner, wait, save } = openWhileSaving(context);
      // The first pause brings the text back, so the next read finds it and the write goes on with
      // both old facts.
      wait.mock.mockImplementation(save);
      runner.write(learn);
      assert.equal(assistant.facts().length, 3);
      assertAgreement(assistant, runner);
    });

    test(`${name}, ${what} and not saved yet, stops the write`, (context) => {
      const { assistant, runner, save } = openWhileSaving(context);
      // Patience runs out with the text still gone. That must not pass for a deletion of its
      // facts, and once the text is back, `assertAgreement` finds them unchanged.
      assert.throws(() => runner.write(learn), { message: "Memory file changed before replacement" });
      save();
      assertAgreement(assistant, runner);
    });
  }
}

test("a document that has lost its only fact holds nobody up", (context) => {
  const { assistant, runner } = openRunner(context);
  assistant.write(PROFILE, "- (2026-03-05) Likes tea");
  runner.write((rows) => rows.map((row) => ({ ...row, value: "", deleted: 1 })));
  // An empty document that changed a moment ago would make the next read pause, and here a pause
  // fails the test. The write that deletes the fact must therefore not leave such a file behind.
  context.mock.method(Atomics, "wait", () => assert.fail());
  runner.write(learn);
});

test("an edit after a crash keeps the journal until somebody decides", (context) => {
  const { assistant, runner } = openRunner(context);
  runner.write(() => facts);
  spawnSync(process.execPath, [program, assistant.profile, "before the commit"]);
  const written = assistant.read(PROFILE);
  assistant.write(PROFILE, "Mine");
  const conflict = { message: `Memory recovery conflicts with external edit: ${PROFILE}` };
  assert.throws(() => runner.write((rows) => rows), conflict);
  assert.deepEqual([assistant.read(PROFILE), isPending(assistant)], ["Mine", true]);
  // This is the text that the killed writer left, so the recovery recognizes its own work again
  // and can undo it.
  assistant.write(PROFILE, written);
  assertAgreement(assistant, runner);
});

test("a file in another encoding keeps its bytes, and a fact in it can be read", (context) => {
  const { assistant, runner } = openRunner(context);
  // The byte e9 followed by a line break is not valid UTF-8. Decoding and writing it back would
  // replace it, so a change to this document is refused, while the fact on its second line is
  // plain ASCII and readable.
  const latin1 = Buffer.from("Caf\xe9\n- (2026-03-05) Likes tea\n", "latin1");
  assistant.write(PROFILE, latin1);
  assert.throws(() => runner.write((rows) => [...rows, ...facts.slice(0, 1)]), {
    message: `Memory file is not UTF-8: ${PROFILE}`,
  });
  assert.ok(!isPending(assistant));
  // The second of the facts goes to the log, so the profile needs no rewriting.
  runner.write((rows) => [...rows, ...facts.slice(1)]);
  assert.deepEqual(fs.readFileSync(join(assistant.profile, PROFILE)), latin1);
  assert.equal(assistant.facts().length, 2);
});

// Each row spoils one part of a journal that is otherwise well formed. The path with ".." begins
// in a permitted folder and would still lead out of it.
for (const [what, change, message] of [
  ["for another folder", { root: "/elsewhere" }, "Invalid memory recovery journal"],
  ["for another owner", { owner: "bob" }, "Invalid memory recovery journal"],
  ["for too many files", { changes: Array(10_001).fill(0) }, "Invalid memory recovery journal"],
  ["for the owner's claim", { changes: [{ path: "memory/.owner.json", before: "", after: "" }] }, /recovery file$/],
  ["for a file elsewhere", { changes: [{ path: "memory/log/../../x.md" }] }, "Unsafe memory path"],
  ["without a text", { changes: [{ path: PROFILE, before: "" }] }, "Invalid memory recovery file"],
] as const) {
  test(`a journal ${what} is not followed`, (context) => {
    const { assistant, runner } = openRunner(context);
    const { root, owner } = assistant.openStore();
    // `change` comes last, so that it overrides the valid values.
    const journal = { agentId: "bot-1", changes: [], id: "1", owner, profile: root, root, ...change };
    assistant.write(".transactions/pending.json", JSON.stringify(journal));
    assert.throws(() => runner.write(() => facts), { message });
    assert.ok(isPending(assistant));
  });
}

// Limits of reading

function many(count: number, more: Partial<MemoryFactChange>): MemoryFactChange[] {
  return Array.from({ length: count }, (_, index) =>
    newFact(`${index}`, `Fact ${index}`, { origin: "legacy", ...more }),
  );
}

const gone = { value: "", deleted: 1 } as const;
const evidence = Array.from({ length: 33 }, (_, index) => `message-${index}`);

// The last column holds an amount that still passes. Two facts are there already, so 9998 deleted
// ones make 10,000 rows in total.
for (const [what, tooMuch, message, enough] of [
  ["facts", many(5000, {}), "Memory file count exceeds limit", many(4900, {})],
  ["deleted facts", many(10_001, gone), "Invalid memory record metadata", many(9998, gone)],
  ["evidence", many(1, { evidenceIds: evidence }), "Invalid memory record metadata", many(1, { evidenceIds: ["m"] })],
] as const) {
  test(`more ${what} than can be read again are refused, and fewer then written`, (context) => {
    const { assistant, runner } = openRunner(context);
    runner.write(() => facts);
    const before = assistant.read(PROFILE);
    assert.throws(() => runner.write((rows) => [...rows, ...tooMuch]), { message });
    assert.equal(assistant.read(PROFILE), before);
    // The keys of the refused rows are used again here, which works only if nothing of the refused
    // write was kept.
    runner.write((rows) => [...rows, ...enough]);
    assertAgreement(assistant, runner);
  });
}

test("a file that would get too large to be read again is left as it was", (context) => {
  const { assistant, runner } = openRunner(context);
  // With its line break the text has 8,388,591 bytes, 17 below the store's limit of 8,388,608. A
  // line such as "- (2026-03-05) Likes tea" needs 25, so the profile can still be read but not
  // extended.
  assistant.write(PROFILE, `${"x".repeat(8_388_590)}\n`);
  assert.throws(() => runner.write(() => facts), { message: "Invalid or oversized memory file" });
  assert.ok(!isPending(assistant) && !existsSync(join(assistant.profile, LOG)));
  runner.write(() => facts.slice(1));
  assertAgreement(assistant, runner);
});

test("a write whose journal would get too large to be read again changes nothing", (context) => {
  const { assistant, runner } = openRunner(context);
  const months = [0, 1, 2].map((month) => Date.UTC(2026, month));
  // Each tab takes two bytes in the journal, before and after.
  const text = `${"\t".repeat(5_600_000)}\n`;
  // Each document has about 5.6 million bytes and is readable by itself. In the journal a text
  // takes about 11.2 million, so three documents, before and after, come to about 67.2 million.
  for (const [index] of months.entries()) assistant.write(`memory/log/2026-0${index + 1}.md`, text);
  const tooMuch = months.map((updatedAt) => newFact(`${updatedAt}`, `Saw ${updatedAt}`, { kind: "log", updatedAt }));
  assert.throws(() => runner.write(() => tooMuch), { message: "Invalid memory recovery journal" });
  assert.ok(!isPending(assistant) && assistant.read("memory/log/2026-01.md") === text);
});

for (const [what, names] of [
  ["too many files", Array.from({ length: 10_001 }, (_, index) => `memory/.dreaming/${index}`)],
  ["who owns the memory", ["memory/.owner.json"]],
] as const) {
  // The transaction is driven directly, with names staged by hand. A journal with 10,001 changes
  // or with the owner's claim is refused on reading, as tested above, so `prepare` must refuse to
  // write one.
  test(`a write that changes ${what} is refused, since nobody could undo it after a crash`, (context) => {
    const { assistant, runner } = openRunner(context);
    const store = assistant.openStore();
    for (const name of names) store.stage(name, "new");
    const marks = { committed: () => false, markCommit() {}, forgetCommit() {} };
    const transaction = new MemoryFileTransaction(store, marks);
    assert.throws(() => transaction.prepare(), { message: "Invalid memory recovery journal" });
    transaction.rollback();
    assertAgreement(assistant, runner);
  });
}
