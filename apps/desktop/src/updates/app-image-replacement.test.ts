/*
 * Runs AppImageReplacement on small text files in a temporary folder and compares everything that
 * is left beside the program afterwards. A test prepares a copy, then replaces the program with
 * it, and start is the moment when the new one is in place. File system calls can be swapped to
 * imitate a disk without links or one that is nearly full. The last test covers copies whose
 * process has ended.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import files from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { isRunning, processStat } from "@quillmoor/sqlite-node/process-stat";
import { AppImageReplacement, removeAbandonedCopies } from "./app-image-replacement.ts";

/** An AppImage in a folder of its own, and a staged one that is to take its place. */
function openFolder(context: TestContext) {
  const directory = temporaryDirectory(context);
  const appImage = join(directory, "apps/Quillmoor.AppImage");
  const filePath = join(directory, "Staged");
  mkdirSync(dirname(appImage));
  writeFileSync(appImage, "Old program");
  writeFileSync(filePath, "New program");
  // Digest and size match the staged file: "New program" has 11 bytes.
  const artifact = { name: "Staged", url: "https://a.example/", sha256: sha256Hex("New program"), size: 11 };
  const release = { version: "1.2.0", tag: "v1.2.0", publishedAt: "2027-01-01", notes: "" };
  const replacement = new AppImageReplacement({ ...release, filePath, artifact, browserArtifact: artifact }, appImage);
  // The method is handed over without its object, so it has to work as a bare function.
  context.after(replacement.discard);
  /** What the person finds there, by its name. */
  const found = () =>
    Object.fromEntries(
      readdirSync(dirname(appImage)).map((name) => [name, readFileSync(join(dirname(appImage), name), "utf8")]),
    );
  return { replacement, appImage, found };
}

/** Until the test ends, the file system answers a call as another one does. */
function replaceFileCall(context: TestContext, name: "link" | "statfs", answer: () => Promise<unknown>): void {
  const { mock } = context.mock.method(files, name, answer as never);
  // Modules that import the call by name see the replacement only after this.
  syncBuiltinESMExports();
  context.after(() => {
    // Restoring alone changes just the default export; the named ones follow with the second sync.
    mock.restore();
    syncBuiltinESMExports();
  });
}

for (const hasLinks of [true, false]) {
  test(`the old program comes back on a disk ${hasLinks ? "with" : "without"} links`, async (t) => {
    const { replacement, found } = openFolder(t);
    // Linux answers link with EPERM where a file system has no hard links.
    const refusal = Object.assign(new Error("Operation not permitted"), { code: "EPERM" });
    if (!hasLinks) replaceFileCall(t, "link", () => Promise.reject(refusal));
    await replacement.prepare();
    const failure = new Error("Doesn't start");
    const start = async () => {
      assert.equal(found()["Quillmoor.AppImage"], "New program");
      throw failure;
    };
    await assert.rejects(replacement.replace(start), failure);
    // The whole folder is compared, so a leftover copy would fail the test too.
    assert.deepEqual(found(), { "Quillmoor.AppImage": "Old program" });
  });
}

test("a copy that was changed after it was made never runs", async (t) => {
  const { replacement, appImage, found } = openFolder(t);
  await replacement.prepare();
  // The copy is found by its name, which ends in the id of the process that made it.
  writeFileSync(`${appImage}.quillmoor-update-${process.pid}`, "Bad program");
  // If start were called, assert.fail would reject with a message that doesn't match.
  await assert.rejects(replacement.replace(assert.fail), /missing or modified/);
  replacement.discard();
  assert.deepEqual(found(), { "Quillmoor.AppImage": "Old program" });
});

test("a disk that is almost full gets no copy", async (t) => {
  const { replacement, found } = openFolder(t);
  // One free block of 4096 bytes would hold the 11 bytes of the program, so prepare has to ask for
  // more room than the file itself takes.
  replaceFileCall(t, "statfs", async () => ({ blocks: 1000, bavail: 1, bsize: 4096 }));
  await assert.rejects(replacement.prepare(), { message: "There is not enough space on the disk for the update" });
  assert.deepEqual(found(), { "Quillmoor.AppImage": "Old program" });
});

test("copies that killed updates have left are removed, but none of a desktop that runs", async (t) => {
  const { appImage, found } = openFolder(t);
  // The shell becomes "sleep", which never hears of the end of its child.
  const parent = spawn("sh", ["-c", "true & echo $!; exec sleep 60"], { stdio: ["ignore", "pipe", "ignore"] });
  t.after(() => parent.kill("SIGKILL"));
  const killed = Number((await once(parent.stdout, "data"))[0]);
  // The ended child is never reaped, so its id stays taken and can't pass to another process
  // during the test.
  while (isRunning(processStat(killed))) await setImmediate();
  const running = process.ppid;
  // The name has the prefix of a copy but no kind or process id after it.
  const folder = `${appImage}.quillmoor-`;
  mkdirSync(folder);
  // Two copies belong to the ended process, one to this process and one to its living parent. Only
  // the parent's may stay.
  for (const copy of [`update-${killed}`, `previous-${killed}`, `update-${process.pid}`, `update-${running}`]) {
    writeFileSync(`${appImage}.quillmoor-${copy}`, "Part");
  }
  await removeAbandonedCopies(appImage);
  // This throws if the folder was removed along with the copies. It also has to go before found(),
  // which reads each entry as a file.
  rmdirSync(folder);
  assert.deepEqual(found(), {
    "Quillmoor.AppImage": "Old program",
    [`Quillmoor.AppImage.quillmoor-update-${running}`]: "Part",
  });
});
