/*
 * Loads real profile files from temporary folders and checks the result, the folders made beside
 * them and the refusals. Binding checks are also tested directly, without a file. Two valid
 * profiles serve as the starting point, one for the classic layout and one for "bot-v1", and most
 * refusals change one member of either.
 */
import assert from "node:assert/strict";
import { chmodSync, mkdirSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { BINDING } from "../testing/test-assistant.ts";
import { assertBotBinding, botBinding } from "./bot-binding.ts";
import { loadProfile } from "./profile.ts";

/**
 * The least a classic profile needs; concurrency, policies, scope and time zone are left to their
 * defaults.
 */
const CLASSIC = { schema: 1, assistantId: "ann-1", owner: "ann", mode: "fixture", fixtureDelayMs: 0 };
/**
 * The owner has to be the exact canonical JSON of the binding's owner kind and id, and the
 * assistantId its botId.
 */
const BOT = {
  ...CLASSIC,
  layout: "bot-v1",
  botBinding: BINDING,
  assistantId: BINDING.botId,
  owner: '["human","ann"]',
  memoryDefaultScope: "agent",
};

function writeProfile(test: TestContext, profile: object): string {
  const directory = temporaryDirectory(test);
  // JSON.stringify drops members that are undefined, so a row that sets one to undefined writes a
  // profile without it.
  writeFileSync(join(directory, "profile.json"), JSON.stringify(profile));
  return directory;
}

test("a profile gets the defaults and the folders that it lacks", (context) => {
  const directory = writeProfile(context, { ...CLASSIC, note: "kept" });
  // Opened up on purpose, so that the mode check below proves that loading closes the folder to
  // others again.
  chmodSync(directory, 0o755);
  const { path, config, socket } = loadProfile(directory);
  const { concurrency, memoryDefaultScope, timeZone, runPolicy, memoryPolicy } = config;
  assert.deepEqual([concurrency, memoryDefaultScope, timeZone], [8, "user", "UTC"]);
  // A member that the profile does not know is kept; the cast is needed because the type does not
  // list it.
  assert.deepEqual([runPolicy.maxSteps, memoryPolicy.enabled, (config as { note?: string }).note], [128, true, "kept"]);
  assert.equal(socket, join(path, "runner.sock"));
  assert.equal(statSync(directory).mode & 0o777, 0o700);
  assert.ok(statSync(join(directory, "mailbox")).isDirectory());
  // A second load finds its folders already there and must give the same result.
  assert.deepEqual(loadProfile(directory), { path, config, socket });
});

test("a bot's profile has its own folders, none of them a link or a file", (context) => {
  const directory = writeProfile(context, BOT);
  loadProfile(directory);
  assert.ok(statSync(join(directory, "engines/codex")).isDirectory());
  // The link points to a file that exists; it is refused for being a link, whatever its target.
  symlinkSync("profile.json", join(directory, "assistant.sqlite-wal"));
  assert.throws(() => loadProfile(directory), { message: "Bot database cannot be a symlink" });
  // The link from before is still in place, yet the folder error is expected, because folders are
  // handled ahead of the database files.
  rmSync(join(directory, "memory"), { recursive: true });
  writeFileSync(join(directory, "memory"), "");
  assert.throws(() => loadProfile(directory), { message: "Profile directory cannot be a symlink or file" });
});

test("a workspace is known by its real path", (context) => {
  // Never loaded itself: this folder only holds the directory and the link that serve as
  // workspaces.
  const directory = writeProfile(context, {});
  mkdirSync(join(directory, "code"));
  symlinkSync("code", join(directory, "link"));
  // Each call writes a fresh profile, so the cases do not affect one another.
  const load = (workspace: string) => loadProfile(writeProfile(context, { ...CLASSIC, workspace })).config.workspace;
  assert.equal(load(join(directory, "link")), join(directory, "code"));
  assert.throws(() => load("code"), {
    message: "Persisted workspace must be absolute; init resolves relative bindings",
  });
  // The path is absolute and exists, but it is a file.
  assert.throws(() => load(join(directory, "profile.json")), {
    message: "workspace must be an explicit existing directory",
  });
});

const DIFFERS = "Bot profile binding or memory scope differs";
// Each row gives the reason for the test name, the profile and the message. The owner with a space
// is equal as JSON but not as text, and text is what is compared. A bot's scope must be written
// out: its absence is refused, although a classic profile would get a default.
for (const [why, profile, message] of [
  ["an unknown layout", { ...CLASSIC, layout: "bot-v2" }, "Unsupported profile layout"],
  ["a binding in the classic layout", { ...CLASSIC, botBinding: BINDING }, "Bot binding requires bot-v1 layout"],
  ["no binding", { ...BOT, botBinding: undefined }, "Invalid Bot binding"],
  ["another bot's id", { ...BOT, assistantId: "bot-2" }, DIFFERS],
  ["an owner that is written with a space", { ...BOT, owner: '["human", "ann"]' }, DIFFERS],
  ["no scope for its memory", { ...BOT, memoryDefaultScope: undefined }, DIFFERS],
  ["a memory elsewhere", { ...BOT, memoryRoot: "/tmp" }, DIFFERS],
  ["no owner", { ...CLASSIC, owner: "" }, "Unsupported or incomplete profile"],
  ["no telemetry choice", { ...CLASSIC, telemetry: {} }, "telemetry accepts only an explicit enabled boolean"],
  ["too much about telemetry", { ...CLASSIC, telemetry: { enabled: true, level: 1 } }, /^telemetry accepts only/],
  ["an unknown mode", { ...CLASSIC, mode: "real" }, "mode must be fixture or model"],
  ["too much at once", { ...CLASSIC, concurrency: 9 }, "concurrency must be 1..8"],
  ["no delay", { ...CLASSIC, fixtureDelayMs: undefined }, "fixtureDelayMs must be 0..60000"],
  ["an unknown scope", { ...CLASSIC, memoryDefaultScope: "all" }, "memoryDefaultScope must be agent or user"],
  ["a relative memory", { ...CLASSIC, memoryRoot: "memory" }, "memoryRoot must be an explicit absolute path"],
  ["an unknown time zone", { ...CLASSIC, timeZone: "Mars/Olympus" }, "Unknown calendar timezone"],
] as const) {
  test(`a profile with ${why} is refused`, (context) => {
    assert.throws(() => loadProfile(writeProfile(context, profile)), { message });
  });
}

test("a binding is the same in whatever order it is written, and for one assignment only", () => {
  const { owner, assignmentId, botId, serverId } = BINDING;
  // Members are in another order here, inside the owner too; the call passes by not throwing.
  assertBotBinding({ owner: { id: owner.id, kind: owner.kind }, assignmentId, botId, serverId }, BINDING);
  // Both bindings are valid by themselves, so the error comes from the comparison.
  assert.throws(() => assertBotBinding({ ...BINDING, assignmentId: "assignment-2" }, BINDING), {
    message: "Bot binding changed; explicit reassignment required",
  });
});

// Each change is laid over a valid binding, so only the changed part can cause the error. An ID of
// 81 characters is too long for an assignment.
for (const [change, message] of [
  [{ extra: 1 }, "Invalid Bot binding"],
  [{ owner: { kind: "crew", id: "a" } }, "Invalid Bot owner binding"],
  [{ serverId: "a b" }, "Invalid Server ID"],
  [{ botId: "../bot" }, "Invalid Bot ID"],
  [{ assignmentId: "x".repeat(81) }, "Invalid assignment ID"],
  [{ owner: { kind: "human", id: "\u0000" } }, "Invalid owner ID"],
] as const) {
  // Cut to 60 characters to keep the long ID out of the test name.
  test(`a binding with ${JSON.stringify(change).slice(0, 60)} is refused`, () => {
    assert.throws(() => botBinding({ ...BINDING, ...change }), { message });
  });
}
