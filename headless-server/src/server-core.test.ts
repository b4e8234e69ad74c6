/*
 * Starts the server core as a worker on a temporary directory and checks it from the outside,
 * through the calls that its owner offers. `newServer` gives each test a directory of its own and
 * a `start` that can be called again, for a second owner on the same files or for a start that
 * must fail. The test's thread stands in for the network thread: it serves the commit fence, and
 * in one test writes to the database over its own connection.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { CommitFenceDenied, serveCommitFence } from "@quillmoor/access-control/identity/fenced-writes/commit-fence";
import { parsePrincipal } from "@quillmoor/identity-core/principal";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import type { ServerOwnerReady } from "@quillmoor/storage-node/owner-entry";
import { SERVER_DATABASE } from "@quillmoor/storage-node/server-directory";
import { conflictingLetters } from "@quillmoor/thread-summary/testing/conflicting-letters";
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import type { ServerCoreData, ServerCoreMethods } from "./server-core.worker.ts";

const METHODS = `
  issueLogin revokeLogin rememberLabel upgradeLocalPassword bindHuman unbindHuman createSession issueCredential
  revokeCredential setCheckedGrant setEnabled setMembership setActorMembership orchestrationRuntime serverSpacesOpen
  serverSpaces exchangeThreadNote capabilityBindings applyCapabilityBinding readConversationOwner
  listInstanceMemberships readInstanceAccessAudit projectModelCatalog filterGatewayModelCatalog
  claimConversationCreation readConversationCreation recordConversationAllocation recordConversationFirstInput
  rejectConversationAllocation openConversationResources putConversationResources readAccountModelDefaults
  compareAndSetAccountModelDefaults reserveEnvironmentCreation settleEnvironmentCreation actorSshKeysSnapshot
  addActorSshKey removeActorSshKey revokeActorSshKeys actorSshKeyHistory actorSshKeyAudit readThreadReadReceipts
  mergeThreadReadReceipts`
  .trim()
  .split(/\s+/) as (keyof ServerCoreMethods)[];

/**
 * The two tokens get their meaning from the predicate that the fence test serves, which approves a
 * token equal to this one and no other.
 */
const APPROVED = 7;
const DENIED = 8;
const ann = parsePrincipal({ provider: "corp", subject: "ann", displayName: "Ann", expiresAt: Date.now() + 3_600_000 });

/** A server directory and the means to start its owner. It goes when the test `t` ends. */
function newServer(t: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-server-core-"));
  const cores: WorkerOwner<ServerCoreMethods>[] = [];
  // The owners close before their directory is removed. A start that was refused isn't in `cores`,
  // since `open` throws before the push.
  t.after(async () => {
    for (const core of cores) await core.close();
    rmSync(directory, { recursive: true });
  });
  const start = async (data?: ServerCoreData) => {
    const { owner } = await WorkerOwner.open<ServerCoreMethods, ServerOwnerReady>(
      ownerEntry(import.meta.url, "server-core"),
      { name: "Server core", workerData: { directory, data }, errors: [CommitFenceDenied] },
    );
    cores.push(owner);
    return owner;
  };
  return { directory, start };
}

test("the server core has every method that the network thread calls, and no other", async (t) => {
  const core = await newServer(t).start();
  // The typed `call` knows no `close`, so it is widened to look up methods by any name.
  const call = core.call as object as Record<string, () => Promise<unknown>>;
  // Without arguments most of them refuse the call; that they are there is enough.
  const replies = await Promise.allSettled([...METHODS, "close"].map((name) => call[name]!()));
  const unknown = replies.flatMap((reply) =>
    reply.status === "rejected" && reply.reason.message.startsWith("Unknown owner method")
      ? [reply.reason.message]
      : [],
  );
  // `close` is asked for on purpose: its message shows that the check does notice an absent
  // method. The 43 guards the list itself against a name lost by accident.
  assert.deepEqual([METHODS.length, unknown], [43, ["Unknown owner method close"]]);
});

test("an administrative write commits once the network thread has approved it", async (t) => {
  const identityFence = new SharedArrayBuffer(16);
  // The predicate runs in this thread while the worker waits for its answer over the shared
  // memory. What `serveCommitFence` returns ends the serving.
  t.after(serveCommitFence(identityFence, (token) => token === APPROVED));
  const { call } = await newServer(t).start({ identityFence });
  const { login } = await call.issueLogin(ann, null);
  const { actorId } = login.context;
  // The refused write comes first, so the empty lists after it show that nothing of it was kept.
  await assert.rejects(call.setMembership(DENIED, ann, "admin", true, "operator", actorId), CommitFenceDenied);
  assert.deepEqual(await call.listInstanceMemberships(), { members: [], actors: [] });
  await call.setMembership(APPROVED, ann, "admin", true, "operator", actorId);
  await call.setActorMembership(APPROVED, actorId, "member", true, "operator");
  // A member is known by its provider and subject as a JSON array, an actor by its id.
  const binding = JSON.stringify(["corp", "ann"]);
  assert.deepEqual(await call.listInstanceMemberships(), {
    members: [{ binding, role: "admin", enabled: 1 }],
    actors: [{ actor_id: actorId, role: "member", enabled: 1 }],
  });
  const { events } = await call.readInstanceAccessAudit();
  // The newest event comes first. Two approved writes leave three events, and the ids run from 1
  // to 3 without a gap, so the denied write has left no trace.
  assert.deepEqual(
    events.map(({ id, binding }) => [id, binding]),
    [
      [3, actorId],
      [2, actorId],
      [1, binding],
    ],
  );
});

test("without a fence people sign in, and nobody administers actors", async (t) => {
  const { call } = await newServer(t).start();
  const { token } = await call.issueLogin(ann, null);
  await call.revokeLogin(token);
  // The same token as above doesn't help: no `identityFence` was passed, so the worker hands its
  // domains none.
  await assert.rejects(call.createSession(APPROVED, "Bot", "operator"), {
    message: "Actor administration requires a commit fence",
  });
  // Only the provider differs from the principal that could sign in above, so the refusal depends
  // on that.
  const local = { ...ann, provider: "local" };
  await assert.rejects(call.issueLogin(local), { message: "Local account verification unavailable or changed" });
});

test("notes, bindings, spaces and threads live in the one database of the server", async (t) => {
  const { directory, start } = newServer(t);
  const core = await start();
  const { call } = core;
  // A second connection to the database file, beside the owner's. The row it inserts is what
  // `readConversationOwner` must find, which shows that both work on one database.
  const network = attachServerDatabase(join(directory, SERVER_DATABASE));
  network.database.exec(`
    INSERT INTO quillmoor_thread_relations
      (thread_id, server_id, driver_kind, owner_actor_id, visibility, runtime_status, updated_at_ms)
    VALUES ('thread', 'server', 'engine', 'ann', 'visible', 'idle', 0)`);
  network.close();
  assert.deepEqual(await call.readConversationOwner("thread"), { serverId: "server", ownerActorId: "ann" });
  assert.equal(await call.readConversationOwner("unknown"), null);

  await assert.rejects(call.serverSpaces({}), { message: "Server spaces are not open" });
  const { context } = (await call.issueLogin(ann, null)).login;
  const { projection } = await call.serverSpacesOpen({ ownerActorId: context.actorId });
  assert.equal(projection.spaces[0]?.ownerActorId, context.actorId);
  // Opening again with another owner changes nothing: the spaces stay with the actor who opened
  // them first.
  assert.deepEqual(await call.serverSpacesOpen({ ownerActorId: "somebody else" }), { projection });

  await assert.rejects(call.orchestrationRuntime("close", {}), {
    message: "Unsupported orchestration storage operation",
  });
  // Observing this running turn is what makes "thread" appear among the targets below.
  const snapshot = { threadId: "thread", rootTurnId: "turn", turnId: "turn", state: "running" };
  await call.orchestrationRuntime("observe", { snapshot, now: 1 });

  // The update of an empty document: it brings no text, and the note has none.
  assert.deepEqual(await call.exchangeThreadNote("server", "thread", "AAA=", "AA=="), { update: "AAA=" });
  const binding = ["bind", "capability", { serverId: "server", threadId: "thread" }] as const;
  await call.applyCapabilityBinding(binding);
  // What was asked before the close is still answered.
  const [threads, bindings] = [
    call.orchestrationRuntime("targets", { includeTerminal: true, now: 1 }),
    call.capabilityBindings(),
  ];
  await core.close();
  assert.deepEqual(await threads, ["thread"]);
  assert.deepEqual(await bindings, { bindings: [["capability", "server", "thread"]], executions: [] });
  // A new owner on the same directory. Equal bindings must have come from the disk, since the
  // first owner is gone.
  const next = await start();
  assert.deepEqual(await next.call.capabilityBindings(), await bindings);
});

test("a note made to keep the server busy is refused, and soon the others are served again", async (t) => {
  const { call } = await newServer(t).start();
  // Processor time of the whole process, with the worker's thread included. Unlike elapsed time it
  // doesn't grow because other programs keep the machine busy.
  const before = process.cpuUsage();
  // The expectation is attached at once, so the rejection is handled even if it arrives while the
  // calls below are awaited.
  const refused = assert.rejects(call.exchangeThreadNote("server", "thread", conflictingLetters(24_000), "AA=="), {
    message: "Invalid note update",
  });
  await call.issueLogin(ann, null);
  // The thread whose note was just attacked with a costly update still takes a harmless one, and
  // its note is still empty.
  assert.deepEqual(await call.exchangeThreadNote("server", "thread", "", "AA=="), { update: "AAA=" });
  const { user, system } = process.cpuUsage(before);
  // `cpuUsage` counts microseconds, so dividing by 1000 gives milliseconds, and the limit is ten
  // seconds.
  assert.ok((user + system) / 1000 < 10_000, "to its end the merge takes the processor half a minute");
  await refused;
});

test("a server whose communication extension can't be used doesn't start, and leaves the directory free", async (t) => {
  const { directory, start } = newServer(t);
  // Makes a module out of its source text, so no file has to be written for it.
  const module = (text: string) => `data:text/javascript,${encodeURIComponent(text)}`;
  // The three fail at different steps: the module can't be found, it lacks the export, or the
  // export has options that are refused.
  for (const [communicationExtensionModule, cause] of [
    [join(directory, "missing.mjs"), /Cannot find module/],
    [module("export const other = {}"), /exports no extension/],
    [module("export const communicationExtension = { groupCreateOptions: [{}] }"), /Invalid group creation options/],
  ] as const) {
    // The start fails with an error that wraps the worker's own, so the reason is looked for in
    // `cause`.
    await assert.rejects(start({ communicationExtensionModule }), (error: Error) => {
      assert.match(String(error.cause), cause);
      return true;
    });
  }
  // This start succeeds on the directory of the three failed ones, so none of them kept its lock.
  // The next line shows that there is a lock: a second owner is refused while this one runs.
  await start({ communicationExtensionModule: module("export const communicationExtension = {}") });
  await assert.rejects(start(), { code: "ELOCKED" });
});
