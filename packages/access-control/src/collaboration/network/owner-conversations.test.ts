/*
 * Takes one assistant through reading as its owner: it is claimed, provisioned and signed in with
 * its token, then lists and reads conversations while another person's thread exists beside the
 * owner's. The first reads must succeed and leave audit rows. The later ones must fail, for a
 * foreign thread, an overlong query, an authority that runs out and one that is revoked midway.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ProvisionedAssistant } from "../../assistants/assistant-records.ts";
import type { ConversationListing } from "../../ledger/execution-port.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";

test("an assistant reads its owner's conversations, and each read is recorded before it is answered", async (context) => {
  const sides = openTwoSides(context);
  sides.clock.time = Date.now();
  const [ann, ben] = [sides.human("Ann"), sides.human("Ben")];
  const run = (method: string, params: object = {}, caller = ann) =>
    sides.service.personalAssistant(caller, `quillmoor/personal-assistant/${method}`, params);
  await run("claim");
  const { credential } = (await sides.service.provisionPersonalAssistant(ann)) as ProvisionedAssistant;
  const bot = sides.actors.authenticateSession(credential.token)!;
  const [own, foreign] = [sides.ownThread(ann, "own"), sides.ownThread(ben, "foreign")];
  // The host offers both threads, so the listing below is right only if the foreign one is
  // filtered out.
  sides.host.conversations = [{ ref: own }, { ref: foreign }];
  const reference = encodeConversationRef(own);

  const listing = (await run("conversations/list", { query: "tea" }, bot)) as ConversationListing;
  assert.deepEqual(listing.conversations, [{ ref: own }]);
  const read = await run("conversations/history", { reference }, bot);
  assert.deepEqual(read, { ref: own, externalContext: true, history: { turns: ["A page of own"] } });
  // Rowid order is the order of recording. A listing names no source, hence the null.
  const audit = sides.database
    .prepare("SELECT action, detail FROM actor_collaboration_audit WHERE action LIKE '%conversations%' ORDER BY rowid")
    .all();
  assert.deepEqual(
    audit.map(({ action, detail }) => [action, JSON.parse(detail as string).source]),
    [
      ["personal-assistant.conversations.list", null],
      ["personal-assistant.conversations.history", reference],
    ],
  );

  const unseen = { reference: encodeConversationRef(foreign) };
  await assert.rejects(run("conversations/history", unseen, bot), { code: "conversation_action_denied" });
  // One character more than the 256 that a query may have.
  await assert.rejects(run("conversations/list", { query: "x".repeat(257) }, bot), { code: "invalid_field" });

  const { storage, clock } = sides;
  const communicate = storage.communicate.bind(storage);
  // Moves the clock on just before the read is recorded, so the authority is valid when the
  // listing is fetched and has run out when it is checked again. The call must then be denied, not
  // answered with an empty list.
  storage.communicate = (request) => {
    // The owner's authority lasts for a quarter of this.
    if (request.method === "personal-assistant/finish") clock.time += 60_000;
    return communicate(request);
  };
  await assert.rejects(run("conversations/list", {}, bot), { code: "conversation_action_denied" });
  storage.communicate = communicate;
  // Undoes the jump of the clock, so that only the revocation can make the next read fail.
  clock.time = Date.now();
  sides.host.during("readBounded", () => run("revoke"));
  await assert.rejects(run("conversations/history", { reference }, bot), { code: "personal_assistant_denied" });
});
