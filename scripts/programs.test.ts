import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { linesUntilKilled } from "../packages/encoding/src/testing/killed-process.ts";
import { TestAssistant } from "../personal-assistant/src/testing/test-assistant.ts";
import { createDirectory } from "../stand-ins/src/testing/test-server.ts";
import { bundleWorkers, workerPrograms } from "./bundle.ts";

test("every built worker program keeps what it has written when it is killed", async (context) => {
  const directory = createDirectory(context);
  const built = join(directory, "built");
  await bundleWorkers(workerPrograms(), built);
  const assistant = new TestAssistant(context);
  assistant.write("memory/profile.md", "- (2026-03-05) Likes tea\n");
  const fixture = new URL("./programs.fixture.ts", import.meta.url);
  const run = async () => {
    const [line = "{}"] = await linesUntilKilled(fixture, [built, join(directory, "files"), assistant.directory], 1);
    return JSON.parse(line);
  };

  const written = await run();
  const names = readdirSync(built).flatMap((name) => /^(.*)-worker\.mjs$/.exec(name)?.[1] ?? []);
  assert.deepEqual(Object.keys(written).sort(), names.sort());
  assert.equal(written["memory-browser-offline"].total, 1);
  assert.deepEqual(await run(), written);
});
