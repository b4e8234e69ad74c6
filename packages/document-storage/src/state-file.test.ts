/*
 * Tests the file-backed state store on real files in temporary directories. Documents are written
 * through `update` and then checked both through `read` and directly on disk; some tests change
 * the file, its mode or its lock behind the store's back. Together they cover the file's form,
 * refused keys and values, corrupt or exposed files, and the order of concurrent updates.
 */
import assert from "node:assert/strict";
import { chmodSync, existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { inspect } from "node:util";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { lockFileExclusive } from "@quillmoor/sqlite-node/locks";
import { StateAsyncChangeError, type StateDocumentChange, StateDocumentCorruptError } from "./state.ts";
import { fileStateDocumentStore, type StateFileOptions } from "./state-file.ts";

const root = temporaryDirectory({ after });
const MAX_BYTES = 64;

/**
 * Each store gets a directory of its own, so tests share neither documents nor queues. The path is
 * that of the key "document", which doubles as the file name.
 */
function newStore(options?: StateFileOptions) {
  const directory = mkdtempSync(join(root, "store-"));
  const path = join(directory, "document");
  return { store: fileStateDocumentStore(directory, options), path };
}

function write(next: unknown) {
  return () => ({ result: undefined, next });
}

test("a document is a private file in a form that people can read", async () => {
  const { store, path } = newStore();
  const value = { name: "Zoë", empty: [{}, []], list: [1, null] };
  assert.equal(await store.read("document"), null);
  // The change sees null for a missing document, and its `result` is what the update resolves to,
  // not the new document.
  assert.equal(await store.update("document", (current) => ({ result: current, next: value })), null);
  assert.equal(
    readFileSync(path, "utf8"),
    '{\n  "name": "Zoë",\n  "empty": [\n    {},\n    []\n  ],\n  "list": [\n    1,\n    null\n  ]\n}\n',
  );
  assert.equal(statSync(path).mode & 0o777, 0o600);
  assert.deepEqual(await store.read("document"), value);
});

// The key is checked before a path is built or the directory made. Both methods are async, so the
// refusal arrives as a rejection and not as a throw.
for (const key of ["", "../document", "a..b", ".hidden", "-a", "_a", "a/b", "a".repeat(129)]) {
  test(`${JSON.stringify(key)} names no document`, async () => {
    const { store } = newStore();
    const refusal = new TypeError("Invalid state document key");
    await assert.rejects(store.read(key), refusal);
    await assert.rejects(store.update(key, write(1)), refusal);
  });
}

const NULL = new TypeError("State documents cannot be written as null");
const NO_JSON = new TypeError("State documents must be JSON");
// Undefined is treated as null, and NaN has the JSON text "null", so both get the first error. For
// a function `JSON.stringify` gives undefined, and for a big integer it throws; both end as the
// second.
for (const [what, answer, refusal] of [
  ["null", { result: 1, next: null }, NULL],
  ["nothing", { result: 1, next: undefined }, NULL],
  ["a number that is none", { result: 1, next: Number.NaN }, NULL],
  ["a function", { result: 1, next: () => {} }, NO_JSON],
  ["a big integer", { result: 1, next: [1n] }, NO_JSON],
  ["an answer that comes later", Promise.resolve({ result: 1, next: 2 }), new StateAsyncChangeError()],
] as const) {
  test(`${what} is never stored`, async () => {
    const { store } = newStore();
    await store.update("document", write("old"));
    await assert.rejects(
      store.update("document", () => answer as StateDocumentChange<number>),
      refusal,
    );
    assert.equal(await store.read("document"), "old");
  });
}

// The text "null" is valid JSON but still counts as corrupt, since null already means that there
// is no document.
for (const text of ["null", '{"secret": "xyzzy",}', ""]) {
  test(`a file with ${text || "nothing"} in it stays as it is, and no error tells what that is`, async () => {
    const { store, path } = newStore();
    writeFileSync(path, text);
    // `inspect` shows the stack and a cause as well as the message, so a parser error attached to
    // this one would be caught too.
    const isCorrupt = (error: unknown) =>
      error instanceof StateDocumentCorruptError && error.key === "document" && !inspect(error).includes("xyzzy");
    await assert.rejects(store.read("document"), isCorrupt);
    // The file is parsed before the change is called. If the change did run, its assertion error
    // would fail the `isCorrupt` check.
    await assert.rejects(
      store.update("document", () => assert.fail("asked for a change")),
      isCorrupt,
    );
    assert.equal(readFileSync(path, "utf8"), text);
  });
}

test("a private document is refused when others could read it or it is too large, and is never made too large", async () => {
  const { store, path } = newStore({ private: { maxBytes: MAX_BYTES } });
  // In the file come two quotes and a line feed.
  const largest = "a".repeat(MAX_BYTES - 3);
  // 61 letters, two quotes and a line feed make exactly 64 bytes, which is allowed; one letter
  // more makes 65 and is refused before the file is replaced.
  await store.update("document", write(largest));
  await assert.rejects(store.update("document", write(`${largest}a`)), new TypeError("State document is too large"));
  assert.equal(await store.read("document"), largest);

  const notPrivate = { name: "StateDocumentNotPrivateError", message: "State document is not a private file" };
  // The added space leaves valid JSON of 65 bytes, so size alone is the reason for the refusal.
  writeFileSync(path, " ", { flag: "a" });
  await assert.rejects(store.read("document"), notPrivate);
  if (process.platform === "win32") return;
  writeFileSync(path, "1");
  // One byte is well within the limit, so it is the group's read permission that gets the file
  // refused.
  chmodSync(path, 0o640);
  await assert.rejects(store.update("document", write(2)), notPrivate);
});

test("updates of a document run one after another, whatever became of the one before", async () => {
  const { store, path } = newStore();
  // All four start without waiting for one another, so their order comes from the store's queue
  // for the path.
  const results = await Promise.allSettled([
    store.update("document", () => ({ result: 0 })),
    store.update("document", (current) => ({ result: [current, existsSync(path)], next: 1 })),
    store.update("document", () => assert.fail("no")),
    store.update("document", (current) => ({ result: current, next: 2 })),
  ]);
  // The first update gives no `next`, so the second finds neither document nor file. The third
  // fails without blocking the queue, and the fourth sees the 1 that the second stored.
  assert.deepEqual(
    results.map((settled) => (settled.status === "fulfilled" ? settled.value : settled.reason.message)),
    [0, [null, false], "no", 1],
  );
});

test("an update waits for whoever has locked the document, and sees what was written meanwhile", async () => {
  const lockfilePath = (path: string) => `${path}.own-lock`;
  const { store, path } = newStore({ lockfilePath });
  // Taken before the update starts, so the update can't load the document until the test lets go.
  const release = await lockFileExclusive(lockfilePath(path));
  const update = store.update("document", (current) => ({ result: current }));
  // Locks are asked for in turn: once this one was had, the other was refused.
  await store.update("other", write(1));
  // Written past the store while the lock is held. An update that loaded before locking would
  // answer null instead of 2.
  writeFileSync(path, "2");
  await release();
  assert.equal(await update, 2);
});
