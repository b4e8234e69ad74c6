/*
 * Runs the stored hub state against real files and locks, partly through the worker that owns it
 * and partly through HubStateFile directly. Each test takes a path of its own under one temporary
 * root, so no two share a state file or a lock. Opening makes the hub or reads it back; the tests
 * then save, close and open again to see what reached the disk. Two of them start the fixture as a
 * separate process: one kills it amid its saves, the other reads what it prints when it can't
 * open.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { fileURLToPath } from "node:url";
import { linesUntilKilled } from "@quillmoor/encoding/testing/killed-process";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import { type HubStateDocument, initialState } from "./hub-state.ts";
import { HubStateFile, type HubStateMethods } from "./hub-state-file.ts";

const root = temporaryDirectory({ after });
const FIXTURE = new URL("./saving-hub.fixture.ts", import.meta.url);

/** Starts the worker as the daemon does. */
function openWorker(path: string) {
  return WorkerOwner.open<HubStateMethods, { state: HubStateDocument }>(ownerEntry(import.meta.url, "hub-state"), {
    name: "Hub state",
    workerData: { path },
  });
}

/**
 * The `state` directory doesn't exist yet, so opening has to make it too.
 */
function newPath(): string {
  return join(mkdtempSync(join(root, "hub-")), "state", "hub.json");
}

test("a hub is made once, and keeps what was saved", async () => {
  const path = newPath();
  const first = await openWorker(path);
  const { state } = first.ready;
  // The file holds the private key as plain text, so nobody but its user may read it. The mask
  // drops the bits for the file type.
  assert.equal(statSync(path).mode & 0o777, 0o600);
  // The first worker holds the lock beside the file, so this open fails before it reads the state.
  await assert.rejects(openWorker(path), { code: "ELOCKED" });
  await first.owner.call.save({ ...state, revision: 1, later: "kept" } as HubStateDocument);
  const stored = readFileSync(path, "utf8");
  // A fresh state has another key pair, hence another id: HubStateFile refuses it before the store
  // is asked.
  await assert.rejects(first.owner.call.save(initialState()), {
    message: "Hub state belongs to another Hub identity",
  });
  // 33 is one over the limit, and sizes are judged before entries, so the nulls aren't what is
  // reported.
  await assert.rejects(first.owner.call.save({ ...state, peers: Array(33).fill(null) }), {
    message: "Invalid Hub state size",
  });
  assert.equal(readFileSync(path, "utf8"), stored);
  await first.owner.close();

  const second = await openWorker(path);
  assert.deepEqual(second.ready.state, { ...state, revision: 1, later: "kept" });
  // Replaces the file behind the owner's back. The state to be saved still has the right id, so it
  // passes the check in HubStateFile; the comparison with the stored key, inside the update,
  // refuses it.
  writeFileSync(path, JSON.stringify(initialState()));
  await assert.rejects(second.owner.call.save(state), { message: "Hub state belongs to another Hub identity" });
  // Only opening makes a hub. A save that finds no file fails instead of writing one.
  rmSync(path);
  await assert.rejects(second.owner.call.save(state), { message: "Hub state disappeared" });
  await second.owner.close();
});

test("a state that couldn't be read again isn't saved", async () => {
  const file = await HubStateFile.open(newPath());
  const withAudit = (length: number) => ({ ...file.state, audit: ["a".repeat(length)] });
  // The stored form: indented by two spaces, with one more character at the end. The text is
  // ASCII, so its length is its size in bytes.
  const fileSize = (state: object) => JSON.stringify(state, null, 2).length + 1;
  // If the file took 1,000 bytes with an empty entry, 1,047,576 letters would fill it to the
  // limit. That many are saved; one more is refused.
  const longest = 1_048_576 - fileSize(withAudit(0));
  await file.save(withAudit(longest));
  await assert.rejects(file.save(withAudit(longest + 1)), new TypeError("State document is too large"));
  // In JSON a gap is null.
  await assert.rejects(file.save({ ...file.state, peers: Array(1) }), { message: "Invalid stored peer" });
  await file.close();
});

test("closing waits for the saves that have begun, and lets no other begin", async () => {
  const path = newPath();
  const file = await HubStateFile.open(path);
  const state = { ...file.state, revision: 7 };
  // Not awaited. The call runs up to its first `await` at once, so by the next line the state is
  // copied and the save is among those that `close` waits for. That is why 7 is stored and not 8.
  const save = file.save(state);
  state.revision = 8;
  // The second call gets the promise of the first, so the lock is released once.
  const closes = [file.close(), file.close()];
  await assert.rejects(file.save(file.state), { message: "Hub store is closed" });
  // A close that has begun still holds the lock, until the saves have settled.
  await assert.rejects(HubStateFile.open(path), { code: "ELOCKED" });
  await Promise.all(closes);
  const next = await HubStateFile.open(path);
  assert.equal(next.state.revision, 7);
  await Promise.all([save, next.close()]);
});

test("a hub that is killed while it saves has its old state or the new one, and is still itself", async () => {
  const path = newPath();
  const made = await HubStateFile.open(path);
  await made.close();
  let revision = 0;
  for (let run = 0; run < 2; run += 1) {
    // The random number, from 1 to 10, lets the kill come at different points of the saves.
    const told = await linesUntilKilled(FIXTURE, [path], 1 + Math.floor(Math.random() * 10));
    // The number in the last line of that kind, or the revision of the run before if there is
    // none. After "saving 4", "saved 4", "saving 5", `saved` is 4 and `saving` is 5.
    const last = (what: string) =>
      Number(told.findLast((line) => line.startsWith(what))?.slice(what.length) ?? revision);
    const [saved, saving] = [last("saved "), last("saving ")];
    const file = await HubStateFile.open(path);
    await file.close();
    assert.equal(file.id, made.id);
    ({ revision } = file.state);
    // What was told as saved must be there, and nothing beyond what was announced: in that example
    // 4 or 5.
    assert.ok(saved <= revision && revision <= saving, `${revision} after ${told.join()}`);
  }
});

test("a copy of the private key that a killed hub has left is removed, once the hub is nobody else's", async () => {
  const path = newPath();
  const file = await HubStateFile.open(path);
  const copy = `${path}.${crypto.randomUUID()}.tmp`;
  writeFileSync(copy, file.state.privateKey, { mode: 0o600 });
  // An open that fails on the lock must leave the copy alone, as it could belong to a save that
  // the running hub is still making.
  await assert.rejects(HubStateFile.open(path), { code: "ELOCKED" });
  assert.equal(existsSync(copy), true);
  await file.close();
  await (await HubStateFile.open(path)).close();
  assert.equal(existsSync(copy), false);
});

test("when a state file was cut short, nothing shows what is left of the private key", async () => {
  const path = newPath();
  const file = await HubStateFile.open(path);
  await file.close();
  // The line after the PEM header, which is the key itself in base64.
  const key = file.state.privateKey.split("\n")[1]!;
  // Cuts right behind the key, inside its JSON string, so the key is the last text that a parser's
  // message could quote.
  truncateSync(path, readFileSync(path).indexOf(key) + key.length);
  const hub = spawn(process.execPath, [fileURLToPath(FIXTURE), path], { stdio: ["ignore", "inherit", "pipe"] });
  const [printed] = await Promise.all([hub.stderr.toArray(), once(hub, "close")]);
  const text = Buffer.concat(printed).toString();
  assert.match(text, /State document hub.json is not valid JSON; the original was retained/);
  // A message may quote just a piece, so 20 characters from either end are looked for.
  assert.ok(!text.includes(key.slice(0, 20)) && !text.includes(key.slice(-20)));
});
