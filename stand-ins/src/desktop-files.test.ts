import assert from "node:assert/strict";
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { writeDesktopFiles } from "./desktop-files.ts";

test("the daemon's file stays the same one for as long as no source changes", (context) => {
  const directory = temporaryDirectory(context);
  const { daemonEntry, rendererRoot } = writeDesktopFiles(directory);
  const { ino } = statSync(daemonEntry);
  writeDesktopFiles(directory);
  assert.equal(statSync(daemonEntry).ino, ino);
  assert.match(readFileSync(join(rendererRoot, "index.html"), "utf8"), /<script src="workbench.js">/);
});
