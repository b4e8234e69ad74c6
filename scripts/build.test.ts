/*
 * Bundles programs and page scripts into a temporary directory and then uses the results from
 * there, to show that they work away from the source tree. Workers are opened through
 * `WorkerOwner` and answer calls over its port, the owner of the terminals runs as a process of
 * its own, and a page script is evaluated in a fresh context. Each test bundles what it needs into
 * its own directory, so none depends on another having run.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath, pathToFileURL } from "node:url";
import { runInNewContext } from "node:vm";
import type { ServerCoreMethods } from "../headless-server/src/server-core.worker.ts";
import { TerminalPeer } from "../local-agent-host/src/testing/terminal-peer.ts";
import { pageScript } from "../packages/desktop-runtime/src/page-script.ts";
import { temporaryDirectory } from "../packages/encoding/src/testing/temporary-directory.ts";
import type { LockMethods } from "../packages/sqlite-node/src/lock.worker.ts";
import { ownerEntry, WorkerOwner } from "../packages/worker-owner/src/client.ts";
import { bundleLocalAgentHost, bundlePageScripts, bundleWorkers } from "./bundle.ts";

test("a bundled worker is found beside its caller and runs on its own", async (t) => {
  const directory = temporaryDirectory(t);
  const source = fileURLToPath(new URL("../packages/sqlite-node/src/lock.worker.ts", import.meta.url));
  await bundleWorkers([source], directory);

  // No such file is written: only its location counts, since the worker is looked up beside it.
  // Bundling has turned "lock.worker.ts" into "lock-worker.mjs" there.
  const caller = pathToFileURL(join(directory, "program.mjs"));
  const { owner } = await WorkerOwner.open<LockMethods>(ownerEntry(caller, "lock"), { name: "Lock files" });
  const path = join(directory, "document.lock");
  // The first call takes the lock and answers 1. Nothing has released it when the second asks for
  // the same path, which therefore gets null.
  assert.equal(await owner.call.exclusive(path), 1);
  assert.equal(await owner.call.exclusive(path), null);
  await owner.close();
});

test("the bundled server core opens a directory", async (t) => {
  const directory = temporaryDirectory(t);
  const source = fileURLToPath(new URL("../headless-server/src/server-core.worker.ts", import.meta.url));
  await bundleWorkers([source], directory);

  const entry = pathToFileURL(join(directory, "server-core-worker.mjs"));
  const workerData = { directory: join(directory, "server") };
  const { owner } = await WorkerOwner.open<ServerCoreMethods>(entry, { name: "Server core", workerData });
  assert.deepEqual(await owner.call.listInstanceMemberships(), { members: [], actors: [] });
  await owner.close();
});

test("the bundled owner of the terminals opens one", { skip: process.platform === "win32" }, async (t) => {
  const directory = temporaryDirectory(t);
  const worker = new URL("../local-agent-host/src/terminals/journal/terminal-admission.worker.ts", import.meta.url);
  await bundleWorkers([fileURLToPath(worker)], directory);
  await bundleLocalAgentHost(directory);
  // The bundle still imports node-pty by name, and Node looks for it in the node_modules of the
  // directories around the bundle. Without this link the program would find none.
  symlinkSync(fileURLToPath(new URL("../node_modules", import.meta.url)), join(directory, "node_modules"));

  const home = join(directory, "home");
  mkdirSync(home, { mode: 0o700 });
  const endpoint = join(directory, "socket");
  const program = join(directory, "local-agent-host.mjs");
  const owner = spawn(process.execPath, [program, "--terminal-pty-owner", home, endpoint], { stdio: "inherit" });
  const peer = await TerminalPeer.attachTo(owner, endpoint);
  await peer.run("one", "echo started");
  assert.equal(await peer.log.exited("one"), 0);
  owner.kill();
  // Code 0 without a signal means that the program caught SIGTERM and ended by itself. Had the
  // signal ended it, this would be [null, "SIGTERM"].
  assert.deepEqual(await once(owner, "exit"), [0, null]);
});

test("a page script is the same text from its source and from a built tree", async (t) => {
  const directory = temporaryDirectory(t);
  writeFileSync(join(directory, "greeting.ts"), "export const greeting = (name: string): string => 'Grüße, ' + name;");
  const source = join(directory, "welcome.page.ts");
  writeFileSync(source, `import { greeting } from "./greeting.ts"; (globalThis as any).text = greeting("all");`);

  // Taken before the bundling, while the directory holds nothing but sources, so this text can't
  // come from the built file.
  const script = pageScript(pathToFileURL(join(directory, "caller.ts")), "welcome");
  await bundlePageScripts([source], directory);
  assert.equal(pageScript(pathToFileURL(join(directory, "program.mjs")), "welcome"), script);

  const page: { text?: string } = {};
  // The script's `globalThis` is `page` here, which is how its assignment to `text` can be read
  // afterwards.
  runInNewContext(script, page);
  assert.equal(page.text, "Grüße, all");
});
