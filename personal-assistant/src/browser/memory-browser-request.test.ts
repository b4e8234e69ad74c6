/*
 * Holds the validator against requests at the edges of its rules. Those of the first list must
 * come back with the same members, and those of the second must raise "invalid".
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { validateMemoryBrowser } from "./memory-browser-request.ts";

/**
 * Spread into the requests that change a fact, so a row shows just the member that it adds or
 * breaks.
 */
const change = { key: "@agent/tea", expectedRevision: 1, requestId: "request-1" };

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

// Several rows lie one past a limit: 201 characters of query, 513 of cursor, 161 of key and 501 of
// value. "constructor" would be found in a plain object used as a table, and a `kind` of null
// isn't the same as none.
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
    assert.throws(() => validateMemoryBrowser(request), { code: "invalid", message: "invalid" });
  });
}
