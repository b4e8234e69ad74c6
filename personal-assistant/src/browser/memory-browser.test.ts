/*
 * Checks three things in turn: which raw values pass as requests, which code an error is answered
 * with, and which codes a real store leads to when a write fails. The first two make one test per
 * row, so a failure names its row. The last test works on a single store whose obstacles partly
 * stay in place, so its steps can't be reordered freely.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { RootLock } from "../memory/root-lock.ts";
import { loadProfile } from "../profile/profile.ts";
import { TestAssistant } from "../testing/test-assistant.ts";
import { newFact, TestRunner } from "../testing/test-runner.ts";
import { MemoryBrowserError, memoryBrowserFailure, validateMemoryBrowser } from "./memory-browser.ts";

/**
 * Valid by itself for "forget"; "set" needs a value besides, which is why the row with `change`
 * alone must fail for it.
 */
const change = { key: "@agent/tea", expectedRevision: 1, requestId: "request-1" };

// These sit on the permitted side of the limits: a value of 500 characters, an offset of 0, and an
// empty query and version.
for (const request of [
  { action: "status" },
  { action: "list", query: "", after: "x", kind: "log" },
  { action: "file", path: "log/2026-12.md", offset: 0, version: "" },
  { action: "set", ...change, value: "x".repeat(500) },
  { action: "forget", ...change },
]) {
  test(`${JSON.stringify(request).slice(0, 80)} is a request`, () => {
    // Members that got lost on the way through a port aren't there.
    assert.deepEqual(validateMemoryBrowser({ ...request, other: undefined }), request);
  });
}

// Covers values that aren't records, unknown actions, members that are missing or foreign to the
// action, and values out of range, such as revision 0 where 1 is the least. "short" has five
// characters, and a request id needs eight.
for (const request of [
  null,
  [],
  {},
  { action: "constructor" },
  { action: "status", key: "x" },
  { action: "list", query: "x".repeat(201) },
  { action: "list", kind: null },
  { action: "documents", after: "x".repeat(513) },
  { action: "entry" },
  { action: "entry", key: "" },
  { action: "sources", key: "x".repeat(161) },
  { action: "file", path: "log/2026-00.md" },
  { action: "file", path: "memory/profile.md" },
  { action: "file", path: "profile.md", offset: -1 },
  { action: "set", ...change, value: " " },
  { action: "set", ...change, value: "x".repeat(501) },
  { action: "set", ...change },
  { action: "forget", ...change, expectedRevision: 0 },
  { action: "forget", ...change, requestId: "short" },
]) {
  test(`${JSON.stringify(request)?.slice(0, 80)} is no request`, () => {
    // The error's code is also its message, so both are compared.
    assert.throws(() => validateMemoryBrowser(request), { code: "invalid", message: "invalid" });
  });
}

// The first row keeps the code it carries. "ENOENT" is a code too, but not a listed one, so that
// error is judged by its message and ends as "storage".
for (const [error, code] of [
  [new MemoryBrowserError("document_changed"), "document_changed"],
  [new Error("Stale memory revision has changed"), "conflict"],
  [new Error("This content already exists"), "duplicate"],
  [new Error("Memory file path changed"), "snapshot_changed"],
  [new Error("Private memory unavailable"), "entry_missing"],
  [new Error("Memory\nhas changed"), "storage"],
  [Object.assign(new Error("no such file"), { code: "ENOENT" }), "storage"],
  [undefined, "storage"],
] as const) {
  test(`the failure ${JSON.stringify(error?.message)} is answered as "${code}"`, () => {
    assert.deepEqual(memoryBrowserFailure(error), { action: "error", code });
  });
}

test("what writing a memory fails with is answered by what its owner can do", (context) => {
  const assistant = new TestAssistant(context);
  const runner = new TestRunner(loadProfile(assistant.profile));
  context.after(() => runner.close());
  const { root, owner } = assistant.openStore();
  // Tries the same write each time, so a different answer comes from the state of the store and
  // not from the fact.
  const failure = (beforePrepare?: () => void) => {
    try {
      runner.write(() => [newFact("tea", "Likes tea")], beforePrepare);
    } catch (error) {
      return memoryBrowserFailure(error).code;
    }
  };
  const lock = new RootLock(root);
  lock.acquire();
  assert.equal(failure(), "busy");
  // Without the release, the next write would again be answered with "busy".
  lock.release();
  // The callback changes the file while the write is already under way.
  const edited = failure(() => assistant.write("memory/profile.md", "Mine"));
  assert.equal(edited, "snapshot_changed");
  // Neither text is the "Mine" that the file got in the step before, so the journal doesn't fit
  // what is on disk.
  const changes = [{ path: "memory/profile.md", before: "old", after: "new" }];
  const journal = { agentId: "bot-1", changes, id: "1", owner, profile: root, root };
  assistant.write(".transactions/pending.json", JSON.stringify(journal));
  assert.equal(failure(), "snapshot_changed");
  assistant.write(".write-lock/file", "");
  assert.equal(failure(), "storage");
});
