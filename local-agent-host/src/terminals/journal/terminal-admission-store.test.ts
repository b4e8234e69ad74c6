/*
 * Tests the admission store on a real journal in a temporary directory. Some tests take
 * reservations through holding, launching, abandoning and release, and read the file back to see
 * what was written. Others give the store journals, permissions or names that it must refuse, or
 * make a write fail and check that the store stays shut until a new one is opened.
 */
import assert from "node:assert/strict";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { TerminalCapacityError } from "../terminal-limits.ts";
import { TerminalAdmissionStore } from "./terminal-admission-store.ts";

/**
 * Reservations for the resource `run` can carry this launch; with `another run` it is refused, as
 * a later test shows.
 */
const launch = {
  account: "actor:human://local/ada",
  actorGeneration: 1,
  membershipRevision: 0,
  hostId: "local-codex",
  threadId: null,
  incarnation: "run",
} as const;

/**
 * Without `content` there is no journal, as on a first start. `open` is left to the test, which
 * can change the files first or pass it to `assert.throws`.
 */
function makeJournal(t: TestContext, content?: object) {
  const directory = temporaryDirectory(t);
  const path = join(directory, "terminal-admission.json");
  // The store refuses a journal that others may read, so the mode matters even for content that is
  // meant to be valid.
  if (content !== undefined) writeFileSync(path, JSON.stringify(content), { mode: 0o600 });
  const open = () => TerminalAdmissionStore.open(directory);
  return { directory, path, open, read: () => JSON.parse(readFileSync(path, "utf8")) };
}

/**
 * A valid row whose token is one hex digit repeated 64 times. `members` is spread last, so it can
 * replace any of the defaults or add a launch.
 */
function row(token: string, members: object = {}) {
  return { token: token.repeat(64), kind: "remote", quotaOwner: "ada", resource: "run", operation: token, ...members };
}

test("a reservation lasts until it is released, and a hold until it is launched or abandoned", (t) => {
  const { path, open, read } = makeJournal(t);
  const store = open();
  assert.equal(existsSync(path), false);
  const token = store.reserve("local", "ada", "run", "one", launch);
  // The version follows the content: 2 while there is a hold, and 1 again below once it has been
  // launched.
  assert.equal(read().version, 2);
  assert.deepEqual(store.held("run", "one"), { quotaOwner: "ada", launch });
  const notAdmissible = { message: "Terminal launch not admissible" };
  assert.throws(() => store.launch("run", "one", "ben"), notAdmissible);
  assert.equal(store.launch("run", "one", "ada"), token);
  assert.deepEqual(read(), { version: 1, reservations: [{ ...row("1"), token, kind: "local", operation: "one" }] });

  // The first launch took the hold away, so a second finds none. `abandon` finds none either and
  // leaves the launched terminal its reservation, which is why the same operation can't be
  // reserved again before the release.
  assert.throws(() => store.launch("run", "one", "ada"), notAdmissible);
  assert.equal(store.held("run", "one"), null);
  assert.equal(store.abandon("run", "one"), false);
  assert.throws(() => store.reserve("local", "ada", "run", "one"), {
    message: "Terminal operation already reserved; do not replay",
  });
  store.release(token);
  store.reserve("local", "ada", "run", "one", launch);
  assert.equal(store.abandon("run", "one"), true);
  assert.deepEqual(read(), { version: 1, reservations: [] });
});

test("remote and held terminals count alike, sixteen for one quota owner and 64 in all", (t) => {
  const store = makeJournal(t).open();
  // Four owners take turns, with remote terminals at even numbers and holds at odd ones. `owner 0`
  // gets 0, 4 and so on up to 60, which makes sixteen. It is refused at that point with 61 places
  // taken in all, so its own limit is the cause.
  for (let terminal = 0; terminal < 64; terminal += 1) {
    const quotaOwner = `owner ${terminal % 4}`;
    if (terminal % 2 === 0) store.reserve("remote", quotaOwner, "box", `${terminal}`);
    else store.reserve("local", quotaOwner, "run", `${terminal}`, launch);
    if (terminal === 60) assert.throws(() => store.reserve("local", "owner 0", "run", "more"), TerminalCapacityError);
  }
  // This owner has no terminal yet, so only the total of 64 can refuse it.
  assert.throws(() => store.reserve("local", "somebody else", "run", "more"), TerminalCapacityError);
  // Gives back the sixteen remote places of `owner 0` in one call.
  store.destroyRemoteResource("owner 0", "box");
  store.reserve("local", "somebody else", "run", "more");
});

test("a new run of the owner keeps the remote terminals, and none of an earlier run's", (t) => {
  const local = [row("a", { kind: "local" }), row("b", { kind: "local", launch })];
  const { directory, path, open, read } = makeJournal(t, { version: 2, reservations: [...local, row("c")] });
  // Opening has to remove this leftover too, as the directory listing below shows.
  writeFileSync(`${path}.${crypto.randomUUID()}.tmp`, "left by a killed owner");
  open();
  assert.deepEqual(read(), { version: 1, reservations: [row("c")] });
  assert.deepEqual(readdirSync(directory), ["terminal-admission.json"]);
});

/**
 * One more than the machine's limit of 64. The padded numbers are distinct tokens, so the count is
 * the only thing wrong.
 */
const tooMany = Array.from({ length: 65 }, (_, index) => ({ ...row("a"), token: `${index}`.padStart(64, "0") }));

for (const [why, content] of [
  ["two reservations with one token", { version: 1, reservations: [row("a"), row("a")] }],
  ["a hold in version 1", { version: 1, reservations: [row("a", { kind: "local", launch })] }],
  ["a hold without its launch", { version: 2, reservations: [row("a", { kind: "local", launch: null })] }],
  ["a remote hold", { version: 2, reservations: [row("a", { launch })] }],
  ["a member that it doesn't know", { version: 1, reservations: [], next: 1 }],
  ["a later version", { version: 3, reservations: [] }],
  ["too many reservations", { version: 1, reservations: tooMany }],
] as const) {
  test(`a journal with ${why} isn't opened`, (t) => {
    assert.throws(makeJournal(t, content).open, { message: "Invalid terminal admission journal" });
  });
}

test("a journal that others may read isn't opened", { skip: process.platform === "win32" }, (t) => {
  const { directory, path, open } = makeJournal(t, { version: 1, reservations: [] });
  chmodSync(path, 0o640);
  assert.throws(open, { message: "Invalid terminal admission journal" });
  // The directory is checked before the file in it, so this message replaces the other although
  // the file's mode is still wrong.
  chmodSync(directory, 0o750);
  assert.throws(open, { message: "Terminal admission directory must be private" });
});

test("what names no reservation changes nothing, and is refused when it can't be a name", (t) => {
  const { path, open } = makeJournal(t);
  const store = open();
  // A well-formed token that names nothing passes without a write, while the capitals below are
  // refused as no token at all.
  store.release("a".repeat(64));
  store.destroyRemoteResource("ada", "box");
  assert.equal(existsSync(path), false);
  assert.throws(() => store.release("A".repeat(64)), { message: "Invalid terminal receipt" });
  assert.throws(() => store.held("run", ""), { message: "Invalid terminal admission" });
  const invalid = { message: "Invalid terminal admission" };
  assert.throws(() => store.reserve("local", "ada", "run", "a\tb"), invalid);
  assert.throws(() => store.reserve("remote", "ada", "run", "one", launch), invalid);
  assert.throws(() => store.reserve("local", "ada", "another run", "one", launch), invalid);
});

test("after a failed write the store says so, takes no change, and the next one opens", (t) => {
  const log = t.mock.method(console, "error", () => {});
  const { path, open } = makeJournal(t);
  const store = open();
  mkdirSync(path);
  assert.throws(() => store.reserve("local", "ada", "run", "one"), { code: "EISDIR" });
  // Taking the obstacle away doesn't help this store: it remembers the failure, and later calls
  // are refused without trying to write.
  rmdirSync(path);
  assert.throws(() => store.reserve("local", "ada", "run", "one"), { message: "Terminal admission journal fenced" });
  assert.throws(() => store.probe(), { message: "Terminal admission unavailable" });
  assert.throws(() => store.close(), { message: "Terminal admission journal cleanup unconfirmed" });
  // Only the failed write itself is logged, not the refusals that follow it.
  assert.deepEqual(
    log.mock.calls.map(({ arguments: [said, cause] }) => [said, cause.code]),
    [["[quillmoor terminals] No new terminal starts until their owner is started again:", "EISDIR"]],
  );
  open().reserve("local", "ada", "run", "one");
});
