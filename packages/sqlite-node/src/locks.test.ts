/*
 * Tests the short and the writer locks, both within this process and against child processes that
 * can be killed while they hold one. A child runs the fixture: it reports "ready", waits for a
 * word on its input, and answers "held" or an error code. Children still alive after a test are
 * killed, and each test takes fresh paths from one temporary directory. Further tests cover the
 * owner record beside a writer lock, the lease directories of an older form, and the worker thread
 * that holds short locks.
 */
import assert from "node:assert/strict";
import { type ChildProcessByStdio, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdirSync, readFileSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { Readable, Writable } from "node:stream";
import { after, afterEach, test } from "node:test";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Worker } from "node:worker_threads";
import { asOrdinaryUser, withoutModes } from "@quillmoor/encoding/testing/ordinary-user";
import { fillDisk } from "@quillmoor/encoding/testing/replaced-fs";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import { takeExclusiveFile } from "./exclusive-file.ts";
import type { LockMethods } from "./lock.worker.ts";
import { lockFileExclusive } from "./locks.ts";
import { acquireOwnerLock, acquireProcessWriter, type WriterOwnerRecord } from "./writer-lock.ts";

const directory = temporaryDirectory({ after });

let lockThread: Worker | undefined;
// Keeps the first worker that this process starts, so it must be registered before any lock is
// taken. The last test terminates that thread.
process.once("worker", (worker) => {
  lockThread = worker;
});

let lastPath = 0;
function newPath(): string {
  // No path is used twice, since a test may leave its lock held to the end, as the one about
  // garbage collection does.
  lastPath += 1;
  return join(directory, `${lastPath}.lock`);
}

type Holder = ChildProcessByStdio<Writable, Readable, null>;
const holders = new Set<Holder>();
afterEach(() => Promise.all([...holders].map(kill)));

async function startHolder(kind: "writer" | "short" | "file", path: string): Promise<Holder> {
  const [program, args] = asOrdinaryUser(join(import.meta.dirname, "lock-holder.fixture.ts"), kind, path);
  const holder = spawn(program, args, { stdio: ["pipe", "pipe", "inherit"] });
  holders.add(holder);
  // Waits for "ready", so that racing holders have all started before the first of them is told to
  // try.
  await nextLine(holder);
  return holder;
}

async function nextLine(holder: Holder): Promise<string> {
  // Takes one chunk of output for one line, which holds because the fixture prints a single line
  // and then waits.
  const [text] = await once(holder.stdout, "data");
  return String(text).trim();
}

function tryToHold(holder: Holder): Promise<string> {
  holder.stdin.write("go\n");
  return nextLine(holder);
}

async function kill(holder: Holder): Promise<void> {
  // Removed first, so that the hook after the test doesn't kill it again and wait for an exit that
  // has already happened.
  holders.delete(holder);
  holder.kill("SIGKILL");
  await once(holder, "exit");
}

const takers = {
  // The writer lock throws at once instead of rejecting; the async wrapper lets both kinds share
  // the same assertions.
  writer: async (path: string) => acquireProcessWriter(path),
  short: (path: string) => lockFileExclusive(path, { retries: 0 }),
};

for (const kind of ["writer", "short"] as const) {
  const take = takers[kind];

  test(`a ${kind} lock has one holder, and a killed holder's lock is free at once`, async () => {
    const path = newPath();
    const holder = await startHolder(kind, path);
    assert.equal(await tryToHold(holder), "held");
    await assert.rejects(take(path), { code: "ELOCKED", file: path });
    await kill(holder);
    const release = await take(path);
    await assert.rejects(take(path), { code: "ELOCKED" });
    await release();
    // Releasing a second time must do no harm, and the lock can still be taken afterwards.
    await release();
    await (await take(path))();
    assert.equal(statSync(path).mode & 0o777, 0o600);
  });

  test(`of processes that race for a ${kind} lock exactly one gets it`, async () => {
    const path = newPath();
    // All rounds use one path: the first finds no file, the second the file left by the first, and
    // the third that file without write permission.
    for (const lockFile of ["new", "existing", "write-protected"]) {
      if (lockFile === "write-protected") chmodSync(path, 0o400);
      const racers = await Promise.all(Array.from({ length: 3 }, () => startHolder(kind, path)));
      const results = await Promise.all(racers.map(tryToHold));
      // Capitals sort before small letters, so the single winner comes last.
      assert.deepEqual(results.sort(), ["ELOCKED", "ELOCKED", "held"], lockFile);
      await Promise.all(racers.map(kill));
    }
  });

  test(`a ${kind} lock needs an absolute path and a private file`, async () => {
    await assert.rejects(take("relative.lock"), (error: Error) => /absolute path/.test(error.message));
    const path = newPath();
    writeFileSync(path, "");
    // Set separately, because the mode given on creation is subject to the process's umask.
    chmodSync(path, 0o640);
    // The complaint may be the error itself or the cause of another one, depending on the kind of
    // lock.
    await assert.rejects(take(path), (error: Error) =>
      /must be a private regular file/.test(String(error.cause ?? error)),
    );
  });
}

test("a lock is granted beside another holder's attempt that got only half-way", (t) => {
  const path = newPath();
  const attempt = new DatabaseSync(path);
  t.after(() => attempt.close());
  // BEGIN alone locks nothing; the SELECT takes a shared lock and the open transaction keeps it.
  // The exclusive lock must be granted all the same.
  attempt.exec("BEGIN; SELECT * FROM sqlite_schema");
  takeExclusiveFile(path)();
});

test("a file stays locked when nobody keeps the function that frees it", () => {
  const path = newPath();
  takeExclusiveFile(path);
  setFlagsFromString("--expose-gc");
  // The flag affects only contexts created after it is set, so `gc` has to come from a new one.
  runInNewContext("gc")();
  assert.throws(() => takeExclusiveFile(path), { errcode: 5 });
});

function readOwner(path: string): WriterOwnerRecord {
  return JSON.parse(readFileSync(`${path}.owner.json`, "utf8"));
}

function writeOwner(path: string, record: unknown): void {
  writeFileSync(`${path}.owner.json`, JSON.stringify(record), { mode: 0o600 });
}

test("a writer's record names it, and says when it has let go", () => {
  const path = newPath();
  const release = acquireProcessWriter(path);
  const record = readOwner(path);
  assert.deepEqual(Object.keys(record), ["version", "pid", "boot", "start", "claim", "released"]);
  assert.equal(record.pid, process.pid);
  release();
  assert.deepEqual(readOwner(path), { ...record, released: true });
});

test("a file that can't be written locks nobody, and says so", { skip: withoutModes }, async () => {
  const path = newPath();
  writeFileSync(path, "", { mode: 0o400 });
  // The kind "file" goes straight to `takeExclusiveFile`, without the step in the lock worker that
  // makes a write-protected file writable again.
  assert.equal(await tryToHold(await startHolder("file", path)), "ERR_SQLITE_ERROR");
});

test("a writer that lets go while the disk is full leaves the lock free", (t) => {
  const path = newPath();
  const release = acquireProcessWriter(path);
  const makeRoom = fillDisk(t);
  // The release reports that its record could not be written, yet the lock itself must be free
  // once there is room again.
  assert.throws(release, { code: "ENOSPC" });
  makeRoom();
  acquireProcessWriter(path)();
});

const linuxOnly = { skip: process.platform !== "linux" && "needs the start time of a process" };
// Each entry changes a genuine record of this running process. With no change the record names a
// live process and blocks. Another start time or boot means that the id now belongs to someone
// else, and 2 ** 40 is beyond real process ids. The last two block although they say `released`: a
// record of unknown version or excessive length is not believed.
for (const [whose, changes, taken] of [
  ["a process that still runs without its file lock", {}, false],
  ["an earlier process of the same id", { start: "1" }, true],
  ["a process from before the last boot", { boot: "another" }, true],
  ["a process that is gone", { pid: 2 ** 40 }, true],
  ["a newer version", { version: 2, released: true }, false],
  ["too many bytes", { released: true, note: "x".repeat(4096) }, false],
] as const) {
  test(`an owner record of ${whose} ${taken ? "keeps nobody out" : "keeps others out"}`, linuxOnly, () => {
    const path = newPath();
    acquireProcessWriter(path)();
    // The changes are spread last, so an entry can set `released` back to true.
    writeOwner(path, { ...readOwner(path), released: false, ...changes });
    if (taken) acquireProcessWriter(path)();
    else assert.throws(() => acquireProcessWriter(path), { code: "ELOCKED" });
  });
}

test("where processes have no start time, a record from before the last boot names nobody", (t) => {
  const platform = process.platform;
  t.after(() => Object.defineProperty(process, "platform", { value: platform }));
  // The platform is read from `process`, so replacing it here takes the path for systems without
  // start times; it is put back after the test.
  Object.defineProperty(process, "platform", { value: "darwin" });
  const path = newPath();
  writeOwner(path, { version: 1, pid: process.pid, boot: "darwin", start: "unknown", claim: "", released: false });
  assert.throws(() => acquireProcessWriter(path), { code: "ELOCKED" });
  // The record names this live process, so its id alone would block. Dating the file to 1970 puts
  // it before any boot, and then it counts for nothing.
  utimesSync(`${path}.owner.json`, 0, 0);
  acquireProcessWriter(path)();
});

test("a writer whose record was replaced says so, and still frees the lock", () => {
  const path = newPath();
  const release = acquireProcessWriter(path);
  // Marked as released, so that this record doesn't keep out the last acquisition, which is there
  // to show that the file lock was freed.
  const stranger = { ...readOwner(path), claim: "another", released: true };
  writeOwner(path, stranger);
  assert.throws(release, { message: "Writer identity changed before release" });
  assert.deepEqual(readOwner(path), stranger);
  acquireProcessWriter(path)();
});

for (const [kind, take] of [
  ["writer", acquireOwnerLock],
  ["short", takers.short],
] as const) {
  test(`a ${kind} lock respects the lease directory of an older form until it has expired`, async () => {
    const path = newPath();
    mkdirSync(path);
    // The age of a lease is the modification time of its directory: 10 seconds still blocks, 61 no
    // longer does.
    const secondsAgo = (seconds: number) => utimesSync(path, new Date(), Date.now() / 1000 - seconds);
    secondsAgo(10);
    await assert.rejects(take(path), { code: "ELOCKED" });
    secondsAgo(61);
    await (await take(path))();
  });
}

test("who finds a lock taken waits for it", async () => {
  const path = newPath();
  const releaseShort = await lockFileExclusive(path);
  // Not awaited yet: the lock is freed only on the next line, so waiting here would hold up the
  // release that it depends on.
  const nextShort = lockFileExclusive(path);
  await releaseShort();
  await (await nextShort)();

  const releaseWriter = acquireProcessWriter(path);
  const nextWriter = acquireOwnerLock(path, { retries: 1 });
  releaseWriter();
  (await nextWriter)();
});

test("a closing lock worker frees what it holds, writer locks too", async () => {
  const [writerPath, shortPath] = [newPath(), newPath()];
  const { owner } = await WorkerOwner.open<LockMethods>(ownerEntry(import.meta.url, "lock"), { name: "Lock files" });
  assert.equal(await owner.call.owner(writerPath), 1);
  assert.equal(await owner.call.owner(writerPath), null);
  // Tokens count up from 1, and the refused attempt before this used none, so the second lock gets
  // 2.
  assert.equal(await owner.call.exclusive(shortPath), 2);
  await owner.close();
  acquireProcessWriter(writerPath)();
  takeExclusiveFile(shortPath)();
});

test("a lock worker that dies frees its short locks, and the next lock starts another", async () => {
  const path = newPath();
  const release = await lockFileExclusive(path);
  await lockThread!.terminate();
  // The release was to be carried out by the worker that is gone, so it rejects, although the lock
  // ended with the thread.
  await assert.rejects(release(), { message: "Lock files stopped" });
  // Without retries this succeeds only if the file is free already and a new worker takes the
  // call.
  await (await lockFileExclusive(path, { retries: 0 }))();
});
