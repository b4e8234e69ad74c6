import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { replaceFile } from "./replace-file.ts";

test("a file gets its new text, privately, or stays as it was, and nothing is left beside it", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "replace-file-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const path = join(directory, "state");
  const temporary = join(directory, "state.tmp");
  writeFileSync(temporary, "left by a killed process", { mode: 0o644 });
  await replaceFile(path, "new", { temporary, flush: true });
  assert.equal(readFileSync(path, "utf8"), "new");
  assert.equal(statSync(path).mode & 0o777, 0o600);

  mkdirSync(join(directory, "occupied"));
  await assert.rejects(replaceFile(join(directory, "occupied"), "text", { temporary, flush: false }));
  assert.deepEqual(readdirSync(directory), ["occupied", "state"]);
});
