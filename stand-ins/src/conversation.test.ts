import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { StandInAgent } from "./agent.ts";
import { Conversation, thePerson } from "./conversation.ts";
import { NetworkSide } from "./network-side.ts";
import { createDirectory } from "./testing/test-server.ts";

test("a bot whose login has ended signs in again, and answers", async (t) => {
  const directory = createDirectory(t);
  const agent = new StandInAgent(join(directory, "engine-host.jsonl"), undefined, 0);
  const network = await NetworkSide.open(directory, agent.host);
  t.after(() => network.close());
  const conversation = await Conversation.open(network);
  const { credentialId } = await conversation.signedInBot();
  const person = await network.signIn(thePerson());
  await network.administer(person, (core, fence) =>
    core.revokeCredential(fence, credentialId!, person.context.actorId),
  );

  const stop = new AbortController();
  const working = agent.work(network.collaboration, () => conversation.signedInBot(), stop.signal);
  const message = await conversation.send("Good morning");
  assert.ok(await Promise.race([conversation.follow(message, () => {}, stop.signal), working]));
  stop.abort();
  await working;
});
