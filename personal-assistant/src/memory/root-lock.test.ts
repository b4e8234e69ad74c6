/*
 * Checks that `RootLock` lets one holder in at a time, gives up on a living holder after a short
 * wait, and takes over from a dead one. Most cases plant a lock directory with a chosen owner and
 * time through `writeLock`, then see whether `acquire` succeeds or throws. Clocks, waiting and a
 * file call are replaced where a case hangs on one exact moment. The last test uses real processes
 * that are killed while they hold the lock.
 */
import assert from "node:assert/strict";
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { replaceFs } from "@quillmoor/encoding/testing/replaced-fs";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { createPrivateFile } from "@quillmoor/private-files/private-files";
import { takeExclusiveFile } from "@quillmoor/sqlite-node/exclusive-file";
import { processStat } from "@quillmoor/sqlite-node/process-stat";
import { RootLock } from "./root-lock.ts";

const BUSY = { message: "Memory root is busy", code: "MEMORY_BUSY" };
const linuxOnly = { skip: process.platform !== "linux" && "needs the start time of a process" };

/** Puts a lock there as its owner would have left it. */
function writeLock(root: string, owner: string, since = new Date()): void {
  const lock = join(root, ".write-lock");
  mkdirSync(lock);
  writeFileSync(join(lock, "owner.json"), owner);
  // Times are set last, since creating the file changes the folder's own time. Both count: the
  // file's time says when a named owner took the lock, the folder's is used when the file names
  // nobody.
  for (const path of [join(lock, "owner.json"), lock]) utimesSync(path, since, since);
}

function ownedBy(pid: number): string {
  return JSON.stringify({ pid });
}

function deadProcess(): number {
  // `spawnSync` returns only after the child has ended and been waited for, so its id belongs to
  // no process unless the system hands it out anew.
  return spawnSync(process.execPath, ["--version"]).pid;
}

test("a lock has one holder, who gives it up once", (context) => {
  const root = temporaryDirectory(context);
  const [first, second] = [new RootLock(root), new RootLock(root)];
  first.acquire();
  assert.throws(() => second.claim(), { message: "Memory root lock is held", code: "EEXIST" });
  // Giving up a lock that one doesn't hold must do nothing, or the first holder would lose its
  // own.
  second.release();
  assert.ok(first.held && !second.held);
  first.release();
  second.acquire();
  // By now the directory is the second holder's, so a repeated release by the first must not move
  // it away.
  first.release();
  assert.ok(existsSync(second.lock));
  second.release();
  assert.deepEqual(readdirSync(root), []);
});

test("a holder in this process isn't waited for, and one in another for a quarter of a second", (context) => {
  const root = temporaryDirectory(context);
  let now = 0;
  context.mock.method(performance, "now", () => now);
  // Waiting only moves the fake clock on, so the time waited can be checked to the millisecond.
  context.mock.method(Atomics, "wait", (_array: unknown, _index: unknown, _value: unknown, ms: number) => {
    now += ms;
  });
  const mine = new RootLock(root);
  mine.acquire();
  assert.throws(() => new RootLock(root).acquire(), BUSY);
  assert.equal(now, 0);
  mine.release();
  writeLock(root, ownedBy(process.ppid));
  assert.throws(() => new RootLock(root).acquire(), BUSY);
  // The deadline is looked at before each wait of 5 ms: after 50 of them the clock shows 250, and
  // the next look gives up.
  assert.equal(now, 250);
});

/**
 * Two seconds are more than the 999 ms that `RootLock` may add to a file time in whole seconds, so
 * this counts as earlier than the process in any case.
 */
const beforeThisProcess = new Date(Date.now() - process.uptime() * 1000 - 2000);

test("a lock is taken from a process that is gone, and what such ones left is cleared away", (context) => {
  const root = temporaryDirectory(context);
  const dead = deadProcess();
  writeLock(root, ownedBy(dead));
  // Kept are those of living processes, made just now, and one whose name has no process id in it.
  const kept = [`.write-lock.${process.ppid}.a`, `.write-lock.${process.pid}.b`, ".write-lock.x.c"];
  const swept = [`.write-lock.${dead}.d`, `.write-lock.${dead}.e.released`, `.write-lock.${process.pid}.f`];
  for (const name of [...kept, ...swept]) mkdirSync(join(root, name));
  // This name bears the id of the running process, so its age alone shows that an earlier process
  // with that id left it.
  utimesSync(join(root, swept.at(-1)!), beforeThisProcess, beforeThisProcess);
  const lock = new RootLock(root);
  lock.acquire();
  assert.deepEqual(readdirSync(root).sort(), [".write-lock", ".write-lock-breaker", ...kept].sort());
});

test("a lock is taken from an earlier process that had the id of this one or another", linuxOnly, (context) => {
  const root = temporaryDirectory(context);
  for (const pid of [process.pid, process.ppid]) {
    // The parent's start is known only through `processStat`; without it the start counts as 0,
    // which is never later than the lock. Hence this test is for Linux only.
    writeLock(root, ownedBy(pid), pid === process.pid ? beforeThisProcess : new Date(0));
    const lock = new RootLock(root);
    lock.acquire();
    lock.release();
  }
});

test("a lock is taken from a killed process that nobody has buried yet", linuxOnly, async (context) => {
  const root = temporaryDirectory(context);
  // The shell prints the id of its background child and then turns into `sleep`, so the ended
  // child stays in the process table and still answers to signal 0.
  const parent = spawn("sh", ["-c", "true & echo $!; exec sleep 60"], { stdio: ["ignore", "pipe", "ignore"] });
  context.after(() => parent.kill("SIGKILL"));
  const [pid] = await once(parent.stdout, "data");
  // The shell becomes "sleep", which never looks after its children.
  const hasEnded = () => ["Z", undefined].includes(processStat(Number(pid))?.state);
  // The id is printed before the child has surely ended, and a lock of a running process would not
  // be taken.
  while (!hasEnded()) await setImmediate();
  writeLock(root, ownedBy(Number(pid)));
  new RootLock(root).acquire();
});

for (const [what, owner, since, message] of [
  ["that doesn't name its owner", "", new Date(), "Memory root lock has incomplete metadata; recovery required"],
  ["with an owner that can't be", ownedBy(0), new Date(), "Invalid memory lock owner"],
  ["that a power cut has emptied", "", new Date(0), null],
] as const) {
  test(`a lock ${what} ${message ? "keeps everybody out" : "keeps nobody out"}`, (context) => {
    const root = temporaryDirectory(context);
    writeLock(root, owner, since);
    const lock = new RootLock(root);
    if (message === null) lock.acquire();
    else assert.throws(() => lock.acquire(), { message });
  });
}

test("a holder who lets go at the last moment has not left a broken lock", (context) => {
  const root = temporaryDirectory(context);
  writeLock(root, "");
  context.mock.method(Atomics, "wait", () => rmSync(join(root, ".write-lock"), { recursive: true }));
  let now = 0;
  // The deadline becomes 250 + 250 = 500, and the next look at the clock already shows 500. The
  // owner has been unreadable just once by then, so `acquire` waits once more, and that wait
  // removes the lock.
  context.mock.method(performance, "now", () => {
    now += 250;
    return now;
  });
  new RootLock(root).acquire();
});

test("a lock bears the time of this machine, by whatever clock its folder goes", (context) => {
  const lock = new RootLock(temporaryDirectory(context));
  const now = Date.UTC(2026, 2, 5);
  context.mock.timers.enable({ apis: ["Date"], now });
  lock.acquire();
  // Files get their times from the system's real clock, so this date can only come from the lock
  // setting it.
  assert.equal(statSync(join(lock.lock, "owner.json")).mtimeMs, now);
});

test("a lock whose folder keeps whole seconds only is its holder's from the holder's first second on", (context) => {
  const root = temporaryDirectory(context);
  const realNow = Date.now;
  const start = realNow() - process.uptime() * 1000;
  // If the process began at 5,300 ms, this is 6,000 and the shift 900, so it seems to have begun
  // at 6,200. A lock marked 6,000 looks older, but may stand for any moment up to 6,999 and is
  // thus not taken.
  const second = new Date(Math.ceil(start / 1000) * 1000);
  // By this clock, the process has begun a fifth of a second later.
  const shift = second.getTime() + 200 - start;
  context.mock.method(Date, "now", () => realNow() + shift);
  writeLock(root, ownedBy(process.pid), second);
  assert.throws(() => new RootLock(root).acquire(), BUSY);
});

test("a dead holder's lock is not taken by way of a link to another place", (context) => {
  const root = temporaryDirectory(context);
  writeLock(root, ownedBy(deadProcess()));
  // The link points to nothing, so anything that opened it for writing would create `elsewhere`.
  symlinkSync("elsewhere", join(root, ".write-lock-breaker"));
  assert.throws(() => new RootLock(root).acquire(), {
    message: "The breaker of the memory lock is no regular file",
  });
  assert.ok(!existsSync(join(root, "elsewhere")));
});

test("only one waiter at a time takes a dead holder's lock away", (context) => {
  const root = temporaryDirectory(context);
  writeLock(root, ownedBy(deadProcess()));
  const breaker = join(root, ".write-lock-breaker");
  createPrivateFile(breaker);
  const free = takeExclusiveFile(breaker);
  // The holder is dead, yet with the breaker taken the waiter may not remove its lock and runs
  // into the deadline.
  assert.throws(() => new RootLock(root).acquire(), BUSY);
  free();
  new RootLock(root).acquire();
});

test("a waiter leaves the lock of one who was faster to take it from a dead holder", (context) => {
  const root = temporaryDirectory(context);
  writeLock(root, ownedBy(deadProcess()));
  replaceFs(context, "lstatSync", (look) => {
    let isFirst = true;
    const lookLater = (path: string, options: object) => {
      // The waiter looks at the breaker after it has judged the lock abandoned and before it owns
      // the breaker. Swapping in a living owner at that point shows that it judges again before it
      // removes anything.
      if (path.endsWith("-breaker") && isFirst) {
        isFirst = false;
        rmSync(join(root, ".write-lock"), { recursive: true });
        writeLock(root, ownedBy(process.ppid));
      }
      return look(path, options);
    };
    return lookLater as typeof look;
  });
  assert.throws(() => new RootLock(root).acquire(), BUSY);
});

test("processes that are killed while they hold the lock never let two in", async (context) => {
  const root = temporaryDirectory(context);
  const witness = join(temporaryDirectory(context), "witness");
  createPrivateFile(witness);
  const program = fileURLToPath(new URL("../testing/lock-holder.fixture.ts", import.meta.url));
  const holdAndDie = async () => {
    const holder = spawn(process.execPath, [program, root, witness], { stdio: ["ignore", "pipe", "inherit"] });
    // Listening starts before anything is awaited, so that an early exit isn't missed.
    const exit = once(holder, "exit");
    // A holder that ends without a word would otherwise leave the test waiting for its output.
    await Promise.race([once(holder.stdout, "data"), exit]);
    holder.kill("SIGKILL");
    // One that found a second holder beside it has ended by itself.
    assert.deepEqual(await exit, [null, "SIGKILL"]);
  };
  await Promise.all(
    Array.from({ length: 3 }, async () => {
      // Three chains of three holders each overlap, so a lock is often wanted while its owner is
      // being killed.
      for (let kill = 0; kill < 3; kill += 1) await holdAndDie();
    }),
  );
  new RootLock(root).acquire();
});
