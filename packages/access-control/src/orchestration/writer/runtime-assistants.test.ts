/*
 * Checks which waiting inputs the storage reports as admissions, and how a revoked profile and a
 * failing database change the answer. Ann claims and provisions an assistant and saves a thread
 * profile. Five inputs are then written straight to the ledger's tables, differing in state or
 * grant, and two of them qualify. The last steps reuse those rows, so their order matters: the
 * profile is revoked before its table is dropped.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext, IssuedCredential } from "@quillmoor/identity-core/types";
import type { AssistantModelAuthority, ProvisionedAssistant } from "../../assistants/assistant-records.ts";
import { type AssistantGrant, type InputOrigin, inputIdOf, recordInputOrigin } from "../../ledger/input-origins.ts";
import { insertExecutionRequest } from "../../ledger/ledger-writes.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";

test("the host hears of the waiting inputs whose grant still holds, and of the assistants to run", async (t) => {
  const sides = openTwoSides(t);
  const { storage, database, clock } = sides;
  // The storage reads the wall clock.
  clock.time = Date.now();
  const ann = sides.human("Ann");
  const source = sides.ownThread(ann, "source");
  const executionScope = { serverId: source.serverId, hostId: sides.host.hostId };
  const run = async <Result>(context: ActorContext, method: string, params = {}): Promise<Result> => {
    const { result } = await storage.communicate({ context, method, params, executionScope });
    return result as Result;
  };

  await run(ann, "quillmoor/personal-assistant/claim");
  const { assistant, credential } = await run<ProvisionedAssistant>(ann, "personal-assistant/provision");
  const { epoch } = await run<AssistantModelAuthority>(ann, "personal-assistant/model-authority");
  const profile = { id: "profile", epoch, reference: encodeConversationRef(source), settings: {} };
  // Saving over expected revision 0 gives revision 1, which the grant below names and the
  // revocation at the end expects.
  await run(ann, "assistant-thread/profile-save", { ...profile, expectedRevision: 0 });
  const assignments = await storage.personalAssistantAssignments("");
  assert.deepEqual(
    assignments.items.map((item) => item.epoch),
    [epoch],
  );

  const bot = botContext(assistant.actorId, credential);
  const grant = { actor: bot, profile: "profile", revision: 1, epoch };
  // Stores a request and its origin under matching input ids, because the query for waiting inputs
  // joins the two by thread and input id.
  const send = (threadId: string, state: string, assistantGrant?: AssistantGrant) => {
    const id = insertExecutionRequest(
      database,
      { ...REQUEST, threadId, targetId: threadId, requesterId: bot.actorId },
      [],
    );
    database.prepare("UPDATE actor_execution_requests SET state = ? WHERE id = ?").run(state, id);
    // The rest of an origin is of no interest here.
    recordInputOrigin(database, threadId, inputIdOf(id), { ...(assistantGrant && { assistantGrant }) } as InputOrigin);
  };
  send("waiting", "accepted", grant);
  send("unsure", "unknown", grant);
  // This and the next two must stay out: one is already injected, one names revision 2 while the
  // profile stands at 1, and one carries no grant.
  send("settled", "injected", grant);
  send("outdated", "queued", { ...grant, revision: 2 });
  send("ordinary", "queued");
  // The relation with direct user input is what turns takenOver to true; "waiting" is given none
  // and stays false.
  sides.ownThread(ann, "unsure", { hasDirectUserInput: true });
  const admissions = await storage.assistantAdmissions();
  const found = admissions.map(({ threadId, takenOver, authority }) => [
    threadId,
    takenOver,
    authority.context.actorId,
  ]);
  // Sorted because the query sets no order. The authority's context is Ann's, although the grant
  // names the bot as its actor.
  assert.deepEqual(found.toSorted(), [
    ["unsure", true, ann.actorId],
    ["waiting", false, ann.actorId],
  ]);

  await run(ann, "assistant-thread/profile-revoke", { ...profile, expectedRevision: 1 });
  assert.deepEqual(await storage.assistantAdmissions(), []);
  // Both inputs still wait, so their grant is judged again, and the database's error must come
  // through instead of an empty list.
  database.exec("DROP TABLE assistant_thread_profiles");
  await assert.rejects(storage.assistantAdmissions(), { message: /no such table/ }, "that says nothing of the grants");
});

const REQUEST = {
  requesterGeneration: 1,
  targetGeneration: 0,
  bindingEpoch: 0,
  mode: "queue",
  expectedTurnId: null,
  createdAt: 0,
  targetKind: "conversation",
  hostId: null,
} as const;

function botContext(actorId: string, { credentialId, expiresAt }: IssuedCredential): ActorContext {
  return { actorId, generation: 1, credentialId, expiresAt };
}
