/*
 * Drives the bindings through a fresh test database in each test, both by direct calls and by
 * writes given as data. The checks cover what lookups and snapshots return, how a reserved
 * execution binding takes its session, and that a conversation can't be bound twice in the same
 * way.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { CapabilityBindings, type CapabilityBindingWrite } from "./capability-bindings.ts";

/**
 * "model" belongs to the session and not to the conversation, so it shows up only where the whole
 * session is kept.
 */
const SESSION = { serverId: "server", threadId: "thread", model: "m" };
const SCOPE = { serverId: "server", threadId: "thread" };
const openBindings = () => new CapabilityBindings(openTestServerDatabase());

test("a snapshot holds what single writes have bound", () => {
  const bindings = openBindings();
  assert.deepEqual(bindings.snapshot(), { bindings: [], executions: [] });
  const other = { ...SESSION, threadId: "other" };
  // Order counts: an execution is prepared before it is filled or removed. "plain" and "filled"
  // share a conversation, which is allowed because they are of different kinds. Removing an
  // unknown id does nothing.
  const writes: CapabilityBindingWrite[] = [
    ["bind", "plain", SESSION],
    ["prepareExecution", "filled", SESSION],
    ["bindExecution", "filled", SESSION],
    ["prepareExecution", "reserved", other],
    ["prepareExecution", "removed", { ...SESSION, threadId: "third" }],
    ["removeExecution", "removed"],
    ["removeExecution", "unknown"],
  ];
  for (const write of writes) bindings.apply(write);
  assert.deepEqual(bindings.snapshot(), {
    bindings: [["plain", "server", "thread"]],
    executions: [
      ["filled", "server", "thread", JSON.stringify(SESSION)],
      ["reserved", "server", "other", null],
    ],
  });
  // Strict `deepEqual` compares prototypes as well; the spread gives the row that of a plain
  // object.
  assert.deepEqual({ ...bindings.get("plain") }, SCOPE);
  assert.deepEqual([bindings.id(SESSION), bindings.id(other)], ["plain", null]);
  assert.deepEqual([bindings.executionId(other), bindings.executionId(SCOPE)], ["reserved", "filled"]);
  assert.deepEqual(bindings.execution("filled"), { scope: SCOPE, session: SESSION });
  assert.equal(bindings.execution("reserved")?.session, null);
  assert.deepEqual([bindings.get("filled"), bindings.execution("plain")], [null, null]);
});

test("an execution binding keeps its first session", () => {
  const bindings = openBindings();
  const refused = { message: "Execution capability binding changed" };
  assert.throws(() => bindings.bindExecution("run", SESSION), refused);
  bindings.prepareExecution("run", SCOPE);
  // A reserved binding without a session still refuses one from another conversation.
  assert.throws(() => bindings.bindExecution("run", { ...SESSION, threadId: "other" }), refused);
  bindings.bindExecution("run", SESSION);
  // A copy with the same members in the same order has the same JSON text, so filling again is
  // accepted.
  bindings.bindExecution("run", { ...SESSION });
  assert.throws(() => bindings.bindExecution("run", { ...SESSION, model: "other" }), refused);
  assert.deepEqual(bindings.execution("run")?.session, SESSION);
});

test("a conversation has one binding of either kind, and can be prepared again once that is removed", () => {
  const bindings = openBindings();
  bindings.bind("a", SESSION);
  bindings.prepareExecution("a", SESSION);
  // The id "b" is new; it is the conversation that is already taken.
  assert.throws(() => bindings.bind("b", SESSION), /UNIQUE constraint failed/);
  assert.throws(() => bindings.prepareExecution("b", SESSION), /UNIQUE constraint failed/);
  // This frees only the execution side. The plain binding "a" stays, though it has the same id.
  bindings.removeExecution("a");
  bindings.prepareExecution("b", SESSION);
  assert.equal(bindings.executionId(SESSION), "b");
});

test("an unknown write is refused", () => {
  // The cast gets past the compiler to reach the refusal at run time.
  const write = ["unbind", "a"] as unknown as CapabilityBindingWrite;
  assert.throws(() => openBindings().apply(write), { message: "Unknown capability binding write" });
});
