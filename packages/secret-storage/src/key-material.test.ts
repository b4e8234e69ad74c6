/*
 * Exercises the key store on real directories: making and reading keys, several threads racing for
 * one key, copies left by a killed writer, file permissions, links, empty keys and names. Each
 * test works in a directory of its own below one temporary parent, which is removed when all tests
 * are done. Many checks list the directory afterwards, since a temporary copy left beside the key
 * counts as a failure too.
 */
import assert from "node:assert/strict";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { Worker } from "node:worker_threads";
import { temporaryPath, writePrivateFile } from "@quillmoor/private-files/private-files";
import { fileKeyMaterial } from "./key-material.ts";

const parent = mkdtempSync(join(tmpdir(), "key-material-"));
after(() => rmSync(parent, { recursive: true }));

/**
 * Only the parent of the returned path exists. The store has to make "keys" itself, which lets
 * tests see when it does.
 */
function newDirectory(): string {
  return join(mkdtempSync(join(parent, "case-")), "keys");
}

const bytes = (...values: number[]) => new Uint8Array(values);
/**
 * Passed as `create` where a key is already stored: the test fails if `ensure` asks for new bytes.
 */
const neverCalled = () => assert.fail("the key exists already");

test("a key is made once, stored privately, and read back", async () => {
  const directory = newDirectory();
  const keys = fileKeyMaterial(directory);
  assert.equal(await keys.read("vault.key"), null);
  // Reading a missing key leaves no trace, not even the directory.
  assert.equal(existsSync(directory), false);
  assert.deepEqual(await keys.ensure("vault.key", () => bytes(1, 2, 3)), bytes(1, 2, 3));
  assert.deepEqual(await keys.ensure("vault.key", neverCalled), bytes(1, 2, 3));
  assert.deepEqual(await keys.read("vault.key"), bytes(1, 2, 3));
  assert.deepEqual(readdirSync(directory), ["vault.key"]);
  assert.equal(statSync(directory).mode & 0o777, 0o700);
  assert.equal(statSync(join(directory, "vault.key")).mode & 0o777, 0o600);
});

test("threads that make the same key at once all get the first one's bytes", async () => {
  const directory = newDirectory();
  // Each worker adds one to the shared counter and then spins until it reaches the number of
  // threads. Loading the module takes a different time in each, and without this wait the first
  // could finish before the others begin. The text runs as a CommonJS script, hence `require`
  // beside a dynamic `import`.
  const program = `
    const { parentPort, workerData } = require("node:worker_threads");
    const { randomBytes } = require("node:crypto");
    import(workerData.module).then(async ({ fileKeyMaterial }) => {
      Atomics.add(workerData.ready, 0, 1);
      while (Atomics.load(workerData.ready, 0) < workerData.threads);
      const key = await fileKeyMaterial(workerData.directory).ensure("vault.key", () => randomBytes(32));
      parentPort.postMessage(Buffer.from(key).toString("hex"));
    });`;
  const threads = 4;
  // One 32-bit counter in shared memory. Over an ordinary buffer each worker would get its own
  // copy and spin forever at 1.
  const ready = new Int32Array(new SharedArrayBuffer(4));
  const workerData = { module: new URL("./key-material.ts", import.meta.url).href, directory, threads, ready };
  const keys = await Promise.all(
    Array.from({ length: threads }, async () => {
      const worker = new Worker(program, { eval: true, workerData });
      return new Promise<string>((resolve, reject) => worker.once("message", resolve).once("error", reject));
    }),
  );
  // Every worker offers its own 32 random bytes, so a single distinct result means that the losers
  // returned the winner's key.
  assert.equal(new Set(keys).size, 1);
  assert.deepEqual(readdirSync(directory), ["vault.key"]);
});

test("the copy of a process that was killed while it stored the key is removed", async () => {
  const directory = newDirectory();
  const keys = fileKeyMaterial(directory);
  const leaveCopy = () => writePrivateFile(temporaryPath(join(directory, "vault.key")), "left");
  // The leftover is written before any key exists, so the store hasn't made the directory yet.
  mkdirSync(directory);
  leaveCopy();
  await keys.ensure("vault.key", () => bytes(2));
  assert.deepEqual(readdirSync(directory), ["vault.key"]);
  leaveCopy();
  // Leftovers are cleared when the key is already there too, not just after storing one.
  assert.deepEqual(await keys.ensure("vault.key", neverCalled), bytes(2));
  assert.deepEqual(readdirSync(directory), ["vault.key"]);
});

test("a key file that others can read, or a link, is refused", async () => {
  const directory = newDirectory();
  const keys = fileKeyMaterial(directory);
  await keys.ensure("target", () => bytes(1));
  // The target is private and readable by name, so the refusal comes from the link alone.
  symlinkSync(join(directory, "target"), join(directory, "link"));
  await assert.rejects(keys.read("link"), { code: "ELOOP" });
  chmodSync(join(directory, "target"), 0o644);
  await assert.rejects(keys.ensure("target", neverCalled), { message: "Key material file must be private" });
});

test("an empty key file is a key, but none is made from nothing", async () => {
  const directory = newDirectory();
  const keys = fileKeyMaterial(directory);
  await assert.rejects(
    keys.ensure("vault.key", () => bytes()),
    new TypeError("Key material must be non-empty bytes"),
  );
  // The bytes are checked before anything is stored, so a refused key doesn't bring the directory
  // into being.
  assert.equal(existsSync(directory), false);
  await keys.ensure("other.key", () => bytes(1));
  // The mode matters: with wider permissions the file would be refused before its length counted.
  // An empty file reads as zero bytes, not as null, so `ensure` keeps it.
  writeFileSync(join(directory, "vault.key"), "", { mode: 0o600 });
  assert.deepEqual(await keys.ensure("vault.key", neverCalled), bytes());
});

test("a key's name can't lead out of the directory", async () => {
  const keys = fileKeyMaterial(newDirectory());
  for (const name of ["../key", ".hidden", "a..b", "a/b", "", "x".repeat(129), "key\n"]) {
    await assert.rejects(keys.read(name), new TypeError("Invalid key name"), name);
  }
});
