import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  type Stats,
  statSync,
  symlinkSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import {
  createPrivateFile,
  isPrivateDirectory,
  isPrivatePath,
  readPrivateFile,
  removeTemporaryFiles,
  replacePrivateFile,
  temporaryPath,
  writePrivateFile,
} from "./private-files.ts";

const directory = mkdtempSync(join(tmpdir(), "private-files-"));
after(() => rmSync(directory, { recursive: true }));

test("a private file is created once, for its user alone", () => {
  const path = join(directory, "lock");
  assert.equal(createPrivateFile(path), true);
  assert.equal(createPrivateFile(path), false);
  assert.equal(isPrivatePath(path), true);
  chmodSync(path, 0o640);
  assert.equal(isPrivatePath(path), false);
});

test("a directory is private when only its user may enter it, and a link to it isn't one", () => {
  const path = join(directory, "rooms");
  mkdirSync(path, { mode: 0o700 });
  symlinkSync(path, join(directory, "door"));
  assert.equal(isPrivateDirectory(lstatSync(path)), true);
  assert.equal(isPrivateDirectory(lstatSync(join(directory, "door"))), false);
  chmodSync(path, 0o750);
  assert.equal(isPrivateDirectory(lstatSync(path)), process.platform === "win32");
});

test("a replaced file holds the new text, privately, and leaves nothing else behind", () => {
  const path = join(directory, "record");
  replacePrivateFile(path, "one");
  replacePrivateFile(path, "two");
  assert.equal(readFileSync(path, "utf8"), "two");
  assert.equal(statSync(path).mode & 0o777, 0o600);
  assert.deepEqual(
    readdirSync(directory).filter((name) => name.endsWith(".tmp")),
    [],
  );
});

test("what killed writers have left of a file is removed, and nothing else", () => {
  const home = mkdtempSync(join(directory, "left-"));
  const kept = ["record", "record.old.tmp", temporaryPath("record-2"), temporaryPath("a-record")];
  const left = [temporaryPath("record"), temporaryPath("record")];
  for (const name of [...kept, ...left]) writePrivateFile(join(home, name), "");
  removeTemporaryFiles(join(home, "record"));
  assert.deepEqual(readdirSync(home).sort(), kept.sort());
});

test("a pipe in the place of a file is judged at once", { skip: process.platform === "win32" }, () => {
  const pipe = join(directory, "pipe");
  execFileSync("mkfifo", [pipe]);
  const refuse = (stats: Stats) => assert.ok(stats.isFile(), "no file");
  assert.throws(() => readPrivateFile(pipe, refuse), { message: "no file" });
});

test("a link is not read, and a missing file is null", () => {
  const link = join(directory, "link");
  replacePrivateFile(join(directory, "target"), "secret");
  symlinkSync(join(directory, "target"), link);
  assert.throws(() => readPrivateFile(link, () => {}), { code: "ELOOP" });
  assert.equal(
    readPrivateFile(join(directory, "absent"), () => {}),
    null,
  );
});
