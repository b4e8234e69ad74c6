import assert from "node:assert/strict";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath, pathToFileURL } from "node:url";
import { runInNewContext } from "node:vm";
import type { ServerCoreMethods } from "../headless-server/src/server-core.worker.ts";
import { pageScript } from "../packages/desktop-runtime/src/page-script.ts";
import type { LockMethods } from "../packages/sqlite-node/src/lock.worker.ts";
import { ownerEntry, WorkerOwner } from "../packages/worker-owner/src/client.ts";
import { bundlePageScripts, bundleWorkers } from "./bundle.ts";

test("a bundled worker is found beside its caller and runs on its own", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "build-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const source = fileURLToPath(new URL("../packages/sqlite-node/src/lock.worker.ts", import.meta.url));
  await bundleWorkers([source], directory);

  const caller = pathToFileURL(join(directory, "program.mjs"));
  const { owner } = await WorkerOwner.open<LockMethods>(ownerEntry(caller, "lock"), { name: "Lock files" });
  const path = join(directory, "document.lock");
  assert.equal(await owner.call.exclusive(path), 1);
  assert.equal(await owner.call.exclusive(path), null);
  await owner.close();
});

test("the bundled server core opens a directory", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "build-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const source = fileURLToPath(new URL("../headless-server/src/server-core.worker.ts", import.meta.url));
  await bundleWorkers([source], directory);

  const entry = pathToFileURL(join(directory, "server-core-worker.mjs"));
  const workerData = { directory: join(directory, "server") };
  const { owner } = await WorkerOwner.open<ServerCoreMethods>(entry, { name: "Server core", workerData });
  assert.deepEqual(await owner.call.listInstanceMemberships(), { members: [], actors: [] });
  await owner.close();
});

test("a page script is the same text from its source and from a built tree", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "build-"));
  t.after(() => rmSync(directory, { recursive: true }));
  writeFileSync(join(directory, "greeting.ts"), "export const greeting = (name: string): string => 'Grüße, ' + name;");
  const source = join(directory, "welcome.page.ts");
  writeFileSync(source, `import { greeting } from "./greeting.ts"; (globalThis as any).text = greeting("all");`);

  const script = pageScript(pathToFileURL(join(directory, "caller.ts")), "welcome");
  await bundlePageScripts([source], directory);
  assert.equal(pageScript(pathToFileURL(join(directory, "program.mjs")), "welcome"), script);

  const page: { text?: string } = {};
  runInNewContext(script, page);
  assert.equal(page.text, "Grüße, all");
});
