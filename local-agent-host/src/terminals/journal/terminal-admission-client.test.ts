/*
 * Tests the terminal admission worker through its client: who has the journal, what becomes of
 * calls still pending at a close, and whether the lock is free after a failed open or write.
 * Opening the same directory once more is the proof of a free lock, since that fails with
 * `ELOCKED` while another worker has it.
 */
import assert from "node:assert/strict";
import { mkdirSync, rmdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { TerminalCapacityError } from "../terminal-limits.ts";
import { openTerminalAdmission } from "./terminal-admission-client.ts";

function makeDirectory(t: TestContext) {
  const directory = temporaryDirectory(t);
  return { directory, journal: join(directory, "terminal-admission.json") };
}

test("one worker at a time has the journal, and finishes what it was asked before it closes", async (t) => {
  const { directory } = makeDirectory(t);
  const admission = await openTerminalAdmission(directory);
  await assert.rejects(openTerminalAdmission(directory), { code: "ELOCKED" });
  // Seventeen are one more than a quota owner may have, so the last is refused and the other
  // sixteen succeed.
  const reservations = Array.from({ length: 17 }, (_, index) => admission.reserve("local", "ada", "run", `${index}`));
  // Nothing has been awaited yet: the reservations asked for before this call are still answered,
  // the probe after it is not.
  const closing = admission.close();
  await assert.rejects(admission.probe(), { message: "Dodod terminal admission is closed" });
  const last = reservations.pop()!;
  await assert.rejects(last, TerminalCapacityError);
  await Promise.all(reservations);
  await closing;
  await (await openTerminalAdmission(directory)).close();
});

test("every peer may ask for all that it may at once, while terminals end", async (t) => {
  const admission = await openTerminalAdmission(makeDirectory(t).directory);
  const token = await admission.reserve("local", "ada", "run", "one");
  // These are 4096 calls, and the release makes one more, which stays below the client's
  // `maxPending` of 8192.
  const requests = Array.from({ length: 32 * 128 }, () => admission.probe());
  await Promise.all([...requests, admission.release(token)]);
  await admission.close();
});

test("a journal that can't be opened leaves the lock free", async (t) => {
  const { directory, journal } = makeDirectory(t);
  writeFileSync(journal, "{}", { mode: 0o600 });
  await assert.rejects(openTerminalAdmission(directory), { message: "Invalid terminal admission journal" });
  rmSync(journal);
  await (await openTerminalAdmission(directory)).close();
});

test("a journal that couldn't be written leaves the lock free too", async (t) => {
  const { directory, journal } = makeDirectory(t);
  const admission = await openTerminalAdmission(directory);
  // A directory in the file's place makes the write fail.
  mkdirSync(journal);
  await assert.rejects(admission.reserve("local", "ada", "run", "one"), { code: "EISDIR" });
  rmdirSync(journal);
  await assert.rejects(admission.close(), { message: "Terminal admission journal cleanup unconfirmed" });
  await (await openTerminalAdmission(directory)).close();
});
