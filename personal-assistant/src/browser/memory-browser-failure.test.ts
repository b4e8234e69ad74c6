/*
 * Checks how errors become the codes of a failure answer, first with errors made by hand and then
 * with those that a real write raises. The second test puts one store into one obstructed state
 * after another, and a state that isn't undone stays for the steps after it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { RootLock } from "../memory/root-lock.ts";
import { loadProfile } from "../profile/profile.ts";
import { TestAssistant } from "../testing/test-assistant.ts";
import { newFact, TestRunner } from "../testing/test-runner.ts";
import { MemoryBrowserError, memoryBrowserFailure } from "./memory-browser-failure.ts";

// The second row fits two rules, "Stale memory revision" and the looser pattern for a changed
// memory, and the first must win. The row with the line break ends as "storage" because `.` in
// that pattern doesn't match a newline.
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
  const failure = (beforePrepare?: () => void) => {
    try {
      runner.write(() => [newFact("tea", "Likes tea")], beforePrepare);
    } catch (error) {
      // A write that succeeds gives undefined, so each comparison below also proves that the write
      // failed.
      return memoryBrowserFailure(error).code;
    }
  };
  const lock = new RootLock(root);
  lock.acquire();
  assert.equal(failure(), "busy");
  lock.release();
  const edited = failure(() => assistant.write("memory/profile.md", "Mine"));
  assert.equal(edited, "snapshot_changed");
  const changes = [{ path: "memory/profile.md", before: "old", after: "new" }];
  const journal = { agentId: "bot-1", changes, id: "1", owner, profile: root, root };
  assistant.write(".transactions/pending.json", JSON.stringify(journal));
  assert.equal(failure(), "snapshot_changed");
  // The pending journal is still there, yet the answer is no longer the one it led to.
  assistant.write(".write-lock/file", "");
  assert.equal(failure(), "storage");
});
