/*
 * Checks how memoryKey and memoryProjectId accept or refuse their input. Two tables drive the key
 * tests: one lists keys with the whole key they become, the other lists refused keys with the
 * exact message, one test per row.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { memoryKey, memoryProjectId } from "./memory-keys.ts";

test("a key gets the place of its shard in front, once", () => {
  for (const [key, scope, projectId, whole] of [
    ["x", "agent", null, "@agent/x"],
    ["x", "user", null, "x"],
    ["x", "project", "p1", "@project/p1/x"],
    ["x", "project", "f".repeat(64), `@project/${"f".repeat(64)}/x`],
  ] as const) {
    assert.equal(memoryKey(key, scope, projectId), whole);
    // A whole key must come back unchanged. With a digest as the project's id, "x" grows to 9 + 64
    // + 1 + 1 = 75 characters, still within the limit of 160 that is checked first.
    assert.equal(memoryKey(whole, scope, projectId), whole);
  }
});

const SCOPED = "Project memory key requires its original project scope";
// Each overlong key exceeds its limit by one: 153 characters pass the general check of 160 and
// fail the agent's 152.
for (const [key, scope, projectId, message] of [
  ["x".repeat(161), "agent", null, "memory key must contain 1..160 characters"],
  ["x".repeat(153), "agent", null, "agent memory key must contain 1..152 characters"],
  ["x".repeat(81), "project", "p1", "project memory key must contain 1..80 characters"],
  ["@project/p1/x", "agent", null, "Memory key belongs to another shard"],
  ["@shared/bot/x", "agent", null, "Memory key belongs to another shard"],
  ["@shared/bot/x", "user", null, SCOPED],
  ["@agent/x", "user", null, SCOPED],
  ["@project/p2/x", "project", "p1", "Memory belongs to another project"],
  ["x", "project", null, "Project memory needs a current authorized material binding"],
  ["x", "crew", null, "Memory scope must be agent, user or project"],
] as const) {
  test(`the key ${key.slice(0, 20)} for ${scope} ${projectId ?? ""} is refused with "${message}"`, () => {
    // The cast lets "crew", which is no scope, reach the check at run time.
    assert.throws(() => memoryKey(key, scope as "agent", projectId), { message });
  });
}

test("a project's id is a digest or a slug", () => {
  for (const id of ["constructor", "a-1", "0".repeat(64)]) assert.equal(memoryProjectId(id), id);
  for (const id of ["A", "a--b", "-a", "a/b", "F".repeat(64), ""])
    assert.throws(() => memoryProjectId(id), /project slug/i);
});
