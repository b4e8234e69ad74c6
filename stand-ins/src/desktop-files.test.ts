import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { writeDesktopFiles } from "./desktop-files.ts";

test("the daemon's file stays the same one for as long as no source changes", (context) => {
  const directory = mkdtempSync(join(tmpdir(), "qm-files-"));
  context.after(() => rmSync(directory, { recursive: true }));
  const { daemonEntry, rendererRoot } = writeDesktopFiles(directory);
  const { ino } = statSync(daemonEntry);
  writeDesktopFiles(directory);
  assert.equal(statSync(daemonEntry).ino, ino);
  assert.match(readFileSync(join(rendererRoot, "index.html"), "utf8"), /<script src="workbench.js">/);
});
