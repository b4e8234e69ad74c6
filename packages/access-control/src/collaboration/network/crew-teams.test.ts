/*
 * Plays one team's life through the collaboration service and a spaces ledger on the same test
 * database: Ann founds the team, Ben joins by code, and a bot comes and goes. The steps build on
 * each other, as the space id and the invitation code come from earlier answers, so their order
 * matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CrewTeam } from "../../crews/crew-records.ts";
import { ServerSpacesLedger } from "../../spaces/server-spaces-ledger.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";

const invalid = { status: 400, code: "invalid_input" };

test("people found teams, let others and their bots in, and look after who is there", async (context) => {
  const sides = openTwoSides(context);
  const [ann, ben] = [sides.human("Ann"), sides.human("Ben")];
  const scout = sides.actors.createSession("Scout", ann.actorId);
  // No spaces are attached yet, so the command stops with 503 before the caller or the name is
  // looked at.
  await assert.rejects(sides.service.crewTeam(ann, { action: "create", name: "Office" }), {
    status: 503,
    code: "crew_teams_unavailable",
  });
  const ledger = new ServerSpacesLedger(sides.database, sides.clock.now);
  ledger.bootstrap(ann.actorId);
  sides.service.attachSpaces({ command: (caller, command) => ledger.command(caller, command) });
  const run = <Result = { teams: CrewTeam[] }>(caller: ActorContext, params: object) =>
    sides.service.crewTeam(caller, params) as Promise<Result>;

  const founded = await run(ann, { action: "create", name: "Office" });
  const [{ id: spaceId }] = founded.teams as [CrewTeam];
  assert.deepEqual([founded.teams.length, founded.teams[0]!.name, founded.teams[0]!.openContact], [1, "Office", true]);
  const { code } = await run<{ code: string }>(ann, { action: "invite", spaceId });
  // The service turns Ben away before the join reaches the spaces, so he gets no role, and the
  // same code still works once he is admitted again.
  sides.refused.add(ben.actorId);
  await assert.rejects(run(ben, { action: "join", code }), { status: 403, code: "actor_action_denied" });
  assert.equal(ledger.role(spaceId, ben.actorId), null);
  sides.refused.delete(ben.actorId);
  assert.equal((await run(ben, { action: "join", code })).teams[0]!.role, "member");
  const grown = await run(ann, { action: "addAgent", spaceId, actorId: scout.id });
  assert.deepEqual(
    grown.teams[0]!.members.map(({ displayName }) => displayName),
    ["Ann", "Ben", "Scout"],
  );
  assert.deepEqual(await run(ann, { action: "candidates", spaceId }), { bots: [] });
  assert.equal((await run(ann, { action: "contact", spaceId, open: false })).teams[0]!.openContact, false);

  await assert.rejects(run(ann, { action: "contact", spaceId, open: "no" }), invalid);
  // Ben is in the team, but as a person: only members of kind `session` can be taken out this way.
  await assert.rejects(run(ann, { action: "removeAgent", spaceId, actorId: ben.actorId }), invalid);
  // No owner action has this name, so Ann gets 400. Ben fails the role check, which comes first,
  // and gets 403 for the same input.
  await assert.rejects(run(ann, { action: "rename", spaceId }), invalid);
  await assert.rejects(run(ben, { action: "rename", spaceId }), { status: 403, code: "crew_work_denied" });
  const shrunk = await run(ann, { action: "removeAgent", spaceId, actorId: scout.id });
  assert.equal(shrunk.teams[0]!.members.length, 2);
});
