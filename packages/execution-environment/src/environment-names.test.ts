/*
 * Pins which names `validateEnvironmentName` refuses, with which code, and which near misses it
 * lets through.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { validateEnvironmentName } from "./environment-names.ts";

// Case doesn't matter, and a bare prefix such as `PI_` is reserved already; `PI` passes below.
for (const [code, names] of [
  ["reserved", ["path", "Path", "PATH", "ENV", "quillmoor_x", "Git_dir", "ssh_agent", "PI_X", "node_options", "PI_"]],
  ["invalid", ["", "1A", "A-B", "A\n", "Ä", "x".repeat(129), 7, null, ["A"]]],
] as const) {
  test(`these names are ${code}`, () => {
    for (const name of names) {
      assert.throws(() => validateEnvironmentName(name), { name: "EnvironmentError", code, status: 400 }, String(name));
    }
  });
}

test("other names are an account's own, also those that every object has", () => {
  // 128 characters are the longest name allowed.
  for (const name of ["_", "x".repeat(128), "PI", "ENV_X", "GITHUB_TOKEN", "constructor", "__proto__"]) {
    validateEnvironmentName(name);
  }
});
