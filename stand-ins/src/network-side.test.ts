/*
 * Checks the network side against a running server-core worker: rights are judged when a write
 * commits and not when it is sent, a private conversation refuses others, and a directory in use
 * is refused before its journal is touched. Each test has a directory of its own.
 */
import assert from "node:assert/strict";
import { appendFileSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { recordPolicy } from "@quillmoor/access-control/identity/permissions/thread-access";
import { parsePrincipal } from "@quillmoor/identity-core/principal";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { gatherCrowd } from "./testing/crowd.ts";
import { createDirectory, TestServer } from "./testing/test-server.ts";

test("an administrator who was just disabled or signed out changes nothing any more", async (t) => {
  const { network } = await TestServer.start(createDirectory(t));
  t.after(() => network.close());
  // Goes through `issueLogin` because `revokeLogin` needs the token. The login lasts 1e6 ms,
  // almost 17 minutes.
  const signIn = (subject: string) =>
    network.issueLogin(
      parsePrincipal({ provider: "directory", subject, displayName: subject, expiresAt: Date.now() + 1e6 }),
    );
  const { login: ann } = await signIn("ann");
  const switchActor = (actorId: string, enabled: boolean) =>
    network.administer(ann, (core, fence) => core.setEnabled(fence, actorId, enabled, ann.context.actorId));
  for (let round = 0; round < 20; round += 1) {
    const { token, login: ben } = await signIn("ben");
    const { actorId } = ben.context;
    // Even rounds disable Ben, odd ones sign him out. This isn't awaited yet, so his own write is
    // sent while it is still under way.
    const ended = round % 2 === 0 ? switchActor(actorId, false) : network.revokeLogin(token);
    // It waits in the worker while the other one commits.
    const late = network.administer(ben, (core, fence) => core.createSession(fence, `Bot ${round}`, actorId));
    // Awaited before `ended`, or `late` could reject while nobody handles it.
    await assert.rejects(late, { message: "Authorization changed before the write committed" });
    await ended;
    // Ben signs in again in the next round, so he has to be enabled.
    await switchActor(actorId, true);
  }
});

test("only who began a private conversation writes into it", async (t) => {
  const { network, host } = await TestServer.start(createDirectory(t));
  t.after(() => network.close());
  const { collaboration } = network;
  const [ann, ben] = (await gatherCrowd(network, 2)).humans;
  recordPolicy(collaboration.database, host.serverId, "thread", ann!.actorId, "private", Date.now());
  const reference = collaboration.reference(ann!, "thread").reference;
  const write = (context: ActorContext) =>
    collaboration.command(context, { action: "send", reference, content: "Hello", idempotencyKey: "k1" });
  // Ben holds the same reference as Ann, which doesn't suffice.
  await assert.rejects(write(ben!), { code: "conversation_action_denied" });
  // Shows that the reference works and that Ben was refused for who he is.
  await write(ann!);
});

test("whoever finds the server in use leaves the journal of its engine host alone", async (t) => {
  const directory = createDirectory(t);
  const { network } = await TestServer.start(directory);
  t.after(() => network.close());
  const journal = join(directory, "engine-host.jsonl");
  // The host is just writing a line.
  appendFileSync(journal, '{"kind":"forg');
  await assert.rejects(TestServer.start(directory), { code: "ELOCKED" });
  // A host that restored this journal would have cut the unfinished line and left the file empty.
  // The lock fails the start before `serve` is reached.
  assert.equal(readFileSync(journal, "utf8"), '{"kind":"forg');
});
