/*
 * Puts the identity write path under load from both sides: a worker commits the identity changes,
 * while this thread approves them, writes to the same database and withdraws logins that are in
 * use. Each administrative write gets a token that leads the check back to the login behind it.
 * The write must commit exactly when that check approved it, and a withdrawn login must not become
 * current again. The loops run side by side until the time is up, so how many writes are denied
 * depends on timing.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import { SERVER_DATABASE } from "@quillmoor/storage-node/server-directory";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import { ActorStore } from "../actors/actor-store.ts";
import { ThreadAccessStore } from "../permissions/thread-access.ts";
import { answerPending, CommitFenceDenied, serveCommitFence } from "./commit-fence.ts";
import type { IdentityWriteMethods } from "./identity-write-owner.ts";

const SECONDS = Number(process.env.QUILLMOOR_LOAD_SECONDS ?? 2);

test("while both threads write, what is approved commits, what isn't doesn't, and retired logins stay out", async (t) => {
  const { actors, access, administer, writes } = await startServer(t);
  const signIn = (name: string) =>
    actors.resolveHuman({ provider: "corp", subject: name, displayName: name, expiresAt: Date.now() + 86_400_000 })!;
  const root = signIn("Root");
  // The login in each entry is replaced during the run, so it has to be read anew for every write.
  const administrators = ["Ann", "Ben", "Cid"].map((name) => ({ name, login: signIn(name) }));
  const retired: ActorContext[] = [];
  const counts = { committed: 0, denied: 0, requests: 0 };
  const end = Date.now() + SECONDS * 1000;
  const running = () => Date.now() < end;

  const manageBot = async (administrator: (typeof administrators)[number]) => {
    const { id } = actors.createSession(`Bot of ${administrator.name}`);
    for (let enabled = false; running(); enabled = !enabled) {
      // The login may be withdrawn between this call and the check in the worker's transaction.
      // The write is then denied, which is a regular outcome here.
      const committed = await administer(administrator.login, (token) => writes.setEnabled(token, id, enabled, "test"));
      counts[committed ? "committed" : "denied"] += 1;
    }
  };
  /** Every login is withdrawn and given anew while its holder goes on writing. */
  const withdrawLogins = async () => {
    for (let turn = 0; running(); turn += 1) {
      // Takes the administrators in turn: Ann, Ben, Cid, then Ann again.
      const administrator = administrators[turn % administrators.length]!;
      const { login, name } = administrator;
      for (const enabled of [false, true]) {
        // Root's login isn't withdrawn during the run, so a denial here would be an error.
        assert.ok(await administer(root, (token) => writes.setEnabled(token, login.actorId, enabled, "test")));
        // The worker made the commit, so this store's projection learns of it only through this
        // call.
        actors.ownerCommitted();
        // Checked after disabling and again after enabling, since enabling must not bring the old
        // login back.
        assert.equal(actors.isCurrent(login), false);
      }
      retired.push(login);
      administrator.login = signIn(name);
    }
  };
  const serveRequests = async () => {
    let nextWrite = 0;
    while (running()) {
      if (performance.now() >= nextWrite) {
        access.created("engine", randomUUID(), root, "private");
        // SQLite is not fair: a thread that wrote without a pause could keep the worker from its turn for seconds.
        nextWrite = performance.now() + 5;
      }
      // Looking at the last ten keeps the cost of a turn level while the list of retired logins
      // grows.
      for (const login of retired.slice(-10)) assert.equal(actors.isCurrent(login), false);
      counts.requests += 1;
      // Returns to the event loop, which the fence's serving loop and the worker's replies need in
      // order to get on.
      await nextTurn();
    }
  };
  await Promise.all([...administrators.map(manageBot), withdrawLogins(), serveRequests()]);
  t.diagnostic(JSON.stringify({ ...counts, withdrawn: retired.length }));
  // Denials are reported but not required, because a short run may happen to have none.
  assert.ok(counts.committed > 0 && counts.requests > 0 && retired.length > 0);
});

/** This thread serves; a worker owns the database and commits what this thread approves. */
async function startServer(context: TestContext) {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-fence-"));
  const identityFence = new SharedArrayBuffer(16);
  const { owner } = await WorkerOwner.open<IdentityWriteMethods>(
    new URL("./identity-write-owner.fixture.ts", import.meta.url),
    { name: "Server owner", workerData: { directory, data: { identityFence } }, errors: [CommitFenceDenied] },
  );
  const authorizations = new Map<number, ActorContext>();
  const approved = new Set<number>();
  // Uses a store that is created further down. That works because no write is sent before
  // startServer has returned.
  const check = (token: number) => {
    const holds = stored.isCurrent(authorizations.get(token)!);
    if (holds) approved.add(token);
    return holds;
  };
  // This thread can be waiting for the database while the worker holds it and waits for the fence.
  // The callback lets the request be answered from within that wait; otherwise each would wait for
  // the other until a timeout.
  const network = attachServerDatabase(join(directory, SERVER_DATABASE), () => answerPending(identityFence, check));
  const actors = new ActorStore(network);
  const stored = new ActorStore(network, Date.now, { permissionProjection: false });
  const stopServing = serveCommitFence(identityFence, check);
  // The worker closes first, while its requests can still be answered. The directory goes last,
  // when both sides have let go of the database.
  context.after(async () => {
    await owner.close();
    stopServing();
    network.close();
    rmSync(directory, { recursive: true });
  });

  let lastToken = 0;
  /** Returns whether the write has committed, which must be what the check said. */
  const administer = async (login: ActorContext, write: (token: number) => Promise<unknown>): Promise<boolean> => {
    lastToken += 1;
    const token = lastToken;
    // Has to be stored before the write starts, as the check looks the login up by its token.
    authorizations.set(token, login);
    const committed = await write(token).then(
      () => true,
      (error: unknown) => {
        if (error instanceof CommitFenceDenied) return false;
        throw error;
      },
    );
    // Holds in both directions: a denied write that committed fails here, and so does an approved
    // one that was refused.
    assert.equal(committed, approved.has(token), "the write kept to what its check said");
    authorizations.delete(token);
    approved.delete(token);
    return committed;
  };
  const access = new ThreadAccessStore(network, actors, { projection: false });
  return { actors, access, administer, writes: owner.call };
}
