/*
 * Checks the file storage through real directories below one temporary root: what memory answers,
 * what the disk holds after a flush, and what a later opening finds. Since one path gives one
 * storage within a process, a restart is played by another spelling of the path or by a second
 * process. The last group kills a writing child process at random moments and reads what it left.
 */
import assert from "node:assert/strict";
import { fork } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, describe, type TestContext, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { openFilePrivateStorage } from "./private-storage.ts";

const root = temporaryDirectory({ after });
let directories = 0;

/**
 * Gives a path that doesn't exist yet. Opening a storage there must work with no directory, and
 * the first write creates it.
 */
function newDirectory(): string {
  directories += 1;
  return join(root, String(directories));
}

/**
 * Returns the record of the calls, so that a test can count and read the messages that it keeps
 * off the console.
 */
function silenceLog(context: TestContext) {
  return context.mock.method(console, "error", () => {}).mock;
}

test("a written entry is read back at once and after a restart, from a file for its user alone", async () => {
  const directory = newDirectory();
  const storage = await openFilePrivateStorage(directory);
  assert.equal(storage.read("frame"), null);
  storage.write("frame", "Größe");
  assert.equal(storage.read("frame"), "Größe");
  await storage.flush();
  assert.equal(statSync(directory).mode & 0o777, 0o700);
  assert.equal(statSync(join(directory, "frame.json")).mode & 0o777, 0o600);

  // Loosened on purpose: the next opening has to set the mode back to 0o700.
  chmodSync(directory, 0o755);
  // Under another path it counts as another directory, whose files are read as after a restart.
  const restarted = await openFilePrivateStorage(`${directory}/`);
  assert.equal(restarted.read("frame"), "Größe");
  assert.equal(statSync(directory).mode & 0o777, 0o700);
});

test("changes reach the disk in the order of their calls", async () => {
  const directory = newDirectory();
  const storage = await openFilePrivateStorage(directory);
  // Were the removal to overtake the write, `mode.json` would be left behind. The listing below
  // also shows that no temporary file remains.
  storage.write("mode", "ac");
  storage.remove("mode");
  storage.write("quit", "ask");
  storage.write("quit", "hide");
  await storage.flush();
  assert.deepEqual(readdirSync(directory), ["quit.json"]);
  assert.equal(readFileSync(join(directory, "quit.json"), "utf8"), "hide");
});

test("keys and values outside their form are refused", async () => {
  const storage = await openFilePrivateStorage(newDirectory());
  // The last key has 65 characters, one more than the pattern allows; the 64 characters written
  // below are just accepted.
  for (const key of ["", "Frame", "1st", "-a", "a.b", "../a", `a${"b".repeat(64)}`]) {
    assert.throws(() => storage.write(key, ""), { message: "Invalid private storage key" }, key);
  }
  // 32,768 times two bytes is exactly 65,536; the extra letter in the next loop makes it 65,537
  // and is refused.
  storage.write(`a${"b".repeat(63)}`, "ä".repeat(32_768));
  for (const value of [`${"ä".repeat(32_768)}a`, 1 as unknown as string]) {
    assert.throws(() => storage.write("a", value), { message: "Invalid private storage value" });
  }
  assert.equal(storage.read("a"), null);
  await storage.flush();
});

test("a directory has one storage, and one that can't be loaded is tried again", async () => {
  const directory = newDirectory();
  // Both calls get the same promise, so two openers can't hold different memories of one
  // directory.
  assert.equal(await openFilePrivateStorage(directory), await openFilePrivateStorage(directory));

  const linked = newDirectory();
  // The directory is looked at with `lstat`, which sees the link itself and not the directory it
  // leads to, so it is refused.
  symlinkSync(root, linked);
  await assert.rejects(openFilePrivateStorage(linked), { message: "Invalid private storage directory" });
  // The failed opening was dropped from the map of storages, so the same path is loaded again and
  // now finds nothing there.
  rmSync(linked);
  assert.equal((await openFilePrivateStorage(linked)).read("a"), null);
});

test("an entry that others may read is refused, and kept aside when it is written anew", async (t) => {
  const log = silenceLog(t);
  const directory = newDirectory();
  mkdirSync(directory);
  // Only the first two are entries: `UPPER` doesn't fit the key pattern and `.left.tmp` doesn't
  // end in `.json`. Those two are skipped at loading and must still be there at the end.
  for (const name of ["open.json", "gone.json", "UPPER.json", ".left.tmp"]) {
    writeFileSync(join(directory, name), "old");
    chmodSync(join(directory, name), 0o644);
  }
  const storage = await openFilePrivateStorage(directory);
  for (const key of ["open", "gone"]) {
    assert.throws(() => storage.read(key), { message: "Invalid private storage file" });
  }
  // Memory forgets the unreadable file at once, so the read below succeeds before the old file has
  // been renamed in the background.
  storage.write("open", "new");
  // A removal keeps nothing aside: `gone.json` is deleted, and no `gone.unreadable-` file appears
  // in the listing below.
  storage.remove("gone");
  assert.equal(storage.read("open"), "new");
  assert.equal(storage.read("gone"), null);
  await storage.flush();
  const kept = readdirSync(directory).find((name) => name.startsWith("open.unreadable-"))!;
  assert.equal(readFileSync(join(directory, kept), "utf8"), "old");
  assert.match(String(log.calls[0]!.arguments[0]), new RegExp(kept));
  assert.deepEqual(readdirSync(directory).sort(), [".left.tmp", "UPPER.json", "open.json", kept].sort());
});

test("after a write that failed memory goes on, and no more changes are taken", async (t) => {
  const log = silenceLog(t);
  const directory = newDirectory();
  const storage = await openFilePrivateStorage(directory);
  // Opening didn't create the directory, so a plain file can take its path and make the later
  // writes fail.
  writeFileSync(directory, "in the way");
  storage.write("a", "1");
  // Accepted because the first write hasn't failed yet: queued changes don't start until the
  // running code yields. Both then fail, hence two messages in the log.
  storage.write("b", "2");
  await assert.rejects(storage.flush(), { message: "Invalid private storage directory" });
  assert.equal(log.callCount(), 2);
  assert.equal(storage.read("a"), "1");
  for (const change of [() => storage.write("a", "3"), () => storage.remove("a")]) {
    assert.throws(change, { message: "Private storage is unavailable" });
  }
});

describe("a process that is killed while it writes", { concurrency: true }, () => {
  for (const kill of [1, 2, 3, 4]) {
    test(`leaves each entry whole and no older than its last flush, time ${kill}`, async () => {
      const directory = newDirectory();
      const writer = fork(new URL("./private-storage.fixture.ts", import.meta.url), [directory]);
      let flushed = 0;
      writer.on("message", (round: number) => {
        flushed = round;
      });
      // After the first message each of the three entries has been flushed once, so none can be
      // missing after the kill.
      await once(writer, "message");
      // A delay of up to 20 milliseconds lets the kill fall at different points of a round.
      await setTimeout(Math.random() * 20);
      writer.kill("SIGKILL");
      // The child must have ended before its directory is opened here, or it could still change
      // the files.
      await once(writer, "close");
      const storage = await openFilePrivateStorage(directory);
      for (const key of ["a", "b", "c"]) {
        const text = storage.read(key)!;
        const round = text.slice(0, text.indexOf(":"));
        assert.equal(text, `${round}:${"x".repeat(60_000)}`);
        // An entry may be newer than the last report: with `flushed` at 3, `a` may already hold
        // round 4 while `b` and `c` hold 3. Older than 3 would mean that a flush had promised too
        // much.
        assert.ok(Number(round) >= flushed);
      }
    });
  }
});
