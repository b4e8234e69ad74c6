import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestCollaboration } from "../testing/test-collaboration.ts";
import { storageCollaboration } from "./storage-collaboration.ts";

test("a service of the storage keeps to its one server, private conversations and disabled members", async () => {
  const server = openTestCollaboration();
  const { actors, database } = server;
  const [ann, ben] = [server.human("Ann"), server.human("Ben")];
  const own = server.ownThread(ann, "own");
  const closed = server.ownThread(ann, "closed");
  database
    .prepare("INSERT INTO thread_access VALUES (?, ?, ?, 'private', 1, 0)")
    .run(closed.serverId, closed.threadId, ben.actorId);

  await using resources = new AsyncDisposableStack();
  const { outcome } = server.service;
  const build = (scope?: { serverId: string; hostId: string }) =>
    storageCollaboration({ database, outcome, location: "/server.sqlite" }, resources, {
      actors,
      now: server.clock.now,
      scope,
    });
  const service = build({ serverId: own.serverId, hostId: "host" });
  const read = "conversation.read";
  assert.equal(service.conversationAllowed(ann, own, read), true);
  assert.equal(service.conversationAllowed(ann, closed, read), false);
  assert.equal(build().conversationAllowed(ann, own, read), false);
  assert.equal(build({ serverId: "other", hostId: "host" }).conversationAllowed(ann, own, read), false);
  database.prepare("INSERT INTO actor_members VALUES (?, 'member', 0)").run(ann.actorId);
  assert.equal(service.conversationAllowed(ann, own, read), false);
  const noWriter = { message: "Execution polling requires file-backed Worker storage" };
  await assert.rejects(service.admittedExecution("own", "input"), noWriter, "it opens no second writer on the file");
});
