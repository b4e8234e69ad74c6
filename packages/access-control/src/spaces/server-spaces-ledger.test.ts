/*
 * Checks the rules of the spaces directly on the ledger: who counts as a current caller, what each
 * role may do, and how humans, bots and conversations get into a space. Tests start from
 * `openServer`, which has no spaces yet, or from `openTeam`, where ada owns the root space and a
 * team that ben has joined, while cleo is in neither. The ledger and the sign-ins share one clock
 * that moves only when a test moves it, so limits in time can be tested to the millisecond.
 * Refusals are compared by reason and code, as their message is the same throughout.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { openTestServerDatabase } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "../identity/actors/actor-store.ts";
import { ThreadAccessStore } from "../identity/permissions/thread-access.ts";
import { createBot, signInHuman } from "../testing/test-actors.ts";
import type {
  ManagedBotView,
  SpaceCommand,
  SpaceDirectory,
  SpaceMemberView,
  SpaceRefusal,
} from "./server-spaces-contract.ts";
import { ServerSpacesLedger } from "./server-spaces-ledger.ts";
import { spaceOfBot, spaceOfThread } from "./space-queries.ts";

const INVALID = { name: "ServerSpaceError", message: "Server action unavailable", reason: "invalid", rpcCode: -32602 };
/**
 * The reasons "unavailable", "owner" and "invitation" share one code, so only the reason tells
 * them apart.
 */
const refused = (reason: SpaceRefusal) => ({ ...INVALID, reason, rpcCode: -32004 });
const EXPIRED = { ...INVALID, reason: "authentication", rpcCode: -32001 };

/** What a command may answer. The test knows which of it its own does. */
type AnyResult = SpaceDirectory & {
  readonly spaceId: string;
  readonly directory: SpaceDirectory;
  readonly members: readonly SpaceMemberView[];
  readonly code: string;
  readonly bots: readonly ManagedBotView[];
};

/** A server without spaces, and three humans who have signed in. */
function openServer() {
  const server = openTestServerDatabase();
  const { database, clock } = server;
  const actors = new ActorStore(server, clock.now);
  const [ada, ben, cleo] = ["ada", "ben", "cleo"].map((name) => signInHuman(actors, clock, name));
  // With the test clock instead of the default `Date.now`, the expiry of contexts and invitations
  // follows `clock.time`.
  const ledger = new ServerSpacesLedger(database, clock.now);
  const run = (caller: ActorContext, command: SpaceCommand) => ledger.command(caller, command) as AnyResult;
  const invite = (spaceId: string): string => run(ada!, { action: "invite", spaceId }).code;
  return { server, database, clock, actors, ledger, run, invite, ada: ada!, ben: ben!, cleo: cleo! };
}

/** The same with the root space of ada, and a space of hers that ben has joined. */
function openTeam() {
  const server = openServer();
  const { clock, ledger, run, invite, ada, ben } = server;
  // The adoption test needs a root space created within a second, not at its very start: there,
  // one millisecond earlier would already fall into the second before.
  clock.time += 500;
  ledger.bootstrap(ada.actorId);
  clock.time += 1;
  const team = run(ada, { action: "create", name: "team" }).spaceId;
  clock.time += 1;
  // The invitation is issued by ada while the arguments are evaluated, before ben's command runs.
  // It is used up from then on.
  run(ben, { action: "join", code: invite(team) });
  return { ...server, team };
}

const namesOf = (directory: SpaceDirectory) => directory.spaces.map(({ name }) => name);

test("the root space takes in all conversations and the enabled humans named, once and for good", () => {
  const { server, database, clock, actors, ledger, run, ada, ben, cleo } = openServer();
  new ThreadAccessStore(server, actors).created("engine", "thread", ada);
  const bot = createBot(actors, clock, "bot");
  actors.setEnabled(cleo.actorId, false, "test");
  // Refused because cleo is disabled. The attempt leaves no root space behind, and without one ada
  // can't create a space either.
  assert.throws(() => ledger.bootstrap(cleo.actorId), refused("unavailable"));
  assert.throws(() => run(ada, { action: "create", name: "team" }), refused("owner"));
  assert.deepEqual(ledger.projection(), { spaces: [], members: [], assignments: [] });

  // Only ben is added from this list: the bot, the disabled human and the unknown id are skipped
  // without an error, and ada stays the owner although she is named as a member too.
  ledger.bootstrap(ada.actorId, [bot.actorId, cleo.actorId, "nobody", ada.actorId, ben.actorId]);
  ledger.bootstrap(ben.actorId, [ben.actorId]);
  // Bootstrapping with a disabled human was refused above. Now it passes without effect, since the
  // root space is looked for before the owner is checked.
  ledger.bootstrap(cleo.actorId);
  const root = { id: "myself", name: "myself", ownerActorId: ada.actorId, createdAt: clock.time, openContact: false };
  // Strict `deepEqual` compares prototypes as well. The clone consists of plain objects, whatever
  // kind of rows the database returns.
  const projection = structuredClone(ledger.projection());
  assert.deepEqual(projection.spaces, [root]);
  assert.deepEqual(
    new Set(projection.members),
    new Set([
      { spaceId: "myself", actorId: ada.actorId, role: "owner" },
      { spaceId: "myself", actorId: ben.actorId, role: "member" },
    ]),
  );
  assert.equal(spaceOfThread(database, "engine", "thread"), "myself");
});

test("a human sees the spaces that they are in, with all members counted", () => {
  const { clock, actors, ledger, run, team, ada, ben } = openTeam();
  clock.time += 1;
  run(ada, { action: "addBot", spaceId: team, actorId: botOf(ada, actors) });
  // A disabled human stays a member: the team still counts three, namely ada, ben and the bot.
  actors.setEnabled(ben.actorId, false, "test");
  ledger.assign(ada, "engine", "thread", team);
  assert.deepEqual(structuredClone(run(ada, { action: "list" })), {
    actorId: ada.actorId,
    spaces: [
      { id: "myself", name: "myself", role: "owner", memberCount: 1, openContact: false },
      { id: team, name: "team", role: "owner", memberCount: 3, openContact: true },
    ],
    assignments: [{ engineServerId: "engine", threadId: "thread", spaceId: team }],
  });
  assert.deepEqual(
    run(ada, { action: "members", spaceId: team }).members.map(({ displayName }) => displayName),
    ["ada", "ben", "bot"],
  );
});

function botOf(owner: ActorContext, actors: ActorStore): string {
  // A session created under a human is that human's bot straight away. Bots made with `createBot`
  // need a row in `personal_assistants` before they can be added to a space.
  return actors.createSession("bot", owner.actorId).id;
}

test("a context counts only while its human is current", () => {
  const { clock, actors, ledger, team, ada, ben } = openTeam();
  // The empty list of threads and the null command would be harmless or invalid in themselves.
  // That they fail with "authentication" shows that the context is checked first.
  const operations = (context: ActorContext) => [
    () => ledger.directory(context),
    () => ledger.members(context, team),
    () => ledger.adoptLegacy(context, "engine", []),
    () => ledger.assign(context, "engine", "thread", team),
    () => ledger.command(context, null),
  ];
  const bot = createBot(actors, clock, "bot");
  // A context must expire later than now, so one that expires at exactly this time is refused. The
  // others fail because of their generation and because a bot is no human.
  for (const context of [{ ...ada, expiresAt: clock.time }, { ...ada, generation: 2 }, bot]) {
    for (const operation of operations(context)) assert.throws(operation, EXPIRED);
  }
  actors.setEnabled(ben.actorId, false, "test");
  assert.throws(() => ledger.directory({ ...ben, generation: 2 }), EXPIRED);
});

test("a command is refused for its shape, then for the caller's role, then for its arguments", () => {
  const { ledger, team, ada, ben, cleo } = openTeam();
  // Each row shows which check comes first. An empty space id is a fault of shape, so cleo gets
  // "invalid" although she is in no space. With a real space and a bad value for `open` she gets
  // "unavailable" because of her role, whereas ada, who owns the space, gets "invalid" for the
  // same value. An inherited name such as "constructor" is no action, and a field too many is
  // refused as well.
  for (const [caller, command, refusal] of [
    [ada, null, INVALID],
    [ada, [], INVALID],
    [ada, { action: "constructor" }, INVALID],
    [ada, { action: "list", spaceId: team }, INVALID],
    [cleo, { action: "remove", spaceId: "", actorId: ada.actorId }, INVALID],
    [cleo, { action: "select", spaceId: team }, refused("unavailable")],
    [cleo, { action: "contact", spaceId: team, open: "yes" }, refused("unavailable")],
    [ben, { action: "invite", spaceId: team }, refused("unavailable")],
    [ben, { action: "bots", spaceId: team }, refused("unavailable")],
    [ada, { action: "contact", spaceId: team, open: "yes" }, INVALID],
    [ada, { action: "remove", spaceId: team, actorId: ada.actorId }, refused("owner")],
  ] as const) {
    assert.throws(() => ledger.command(caller, command), refusal, JSON.stringify(command));
  }
});

test("a space's name is trimmed, holds 1 to 80 characters and no control characters", () => {
  const { run, ada } = openTeam();
  const name = "n".repeat(80);
  // The name has exactly 80 characters once its edges are trimmed. JavaScript's own `trim` would
  // leave U+0085 in place, so it alone isn't enough here.
  assert.ok(namesOf(run(ada, { action: "create", name: ` \u0085${name}\u3000` }).directory).includes(name));
  // The tab and the line feed are refused even at the edges, where a plain `trim` would drop them
  // and let the name through. The last two are a name of 81 characters and a value that is no
  // string.
  for (const bad of ["", " \u0085", "\tname", "name\n", "na\u007fme", `${name}n`, 1]) {
    assert.throws(() => run(ada, { action: "create", name: bad as string }), INVALID);
  }
});

test("a human owns at most 100 spaces, and a space has at most 100 open invitations", () => {
  const { clock, run, invite, team, ada, ben, cleo } = openTeam();
  // The root space and the team are the first two that ada owns, so the loop creates 98 more and
  // the next one is refused. Ben's own space shows that the limit holds for each human separately.
  for (let owned = 2; owned < 100; owned += 1) run(ada, { action: "create", name: "more" });
  assert.throws(() => run(ada, { action: "create", name: "more" }), INVALID);
  run(ben, { action: "create", name: "another's" });

  run(cleo, { action: "join", code: invite(team) });
  // Two invitations of the team have been used by now, by ben and by cleo. That 100 more can be
  // issued shows that used ones don't count.
  for (let open = 0; open < 100; open += 1) invite(team);
  assert.throws(() => invite(team), INVALID);
  invite("myself");
  clock.time += 24 * 3_600_000 - 1;
  // The clock has passed the end of ada's sign-in, so she gets a context that lasts through both
  // of the following steps. One millisecond before a full day the 100 invitations are still open;
  // at exactly 24 hours they have run out and make room.
  const current = { ...ada, expiresAt: clock.time + 2 };
  assert.throws(() => run(current, { action: "invite", spaceId: team }), INVALID);
  clock.time += 1;
  run(current, { action: "invite", spaceId: team });
});

test("an invitation admits one human, once", () => {
  const { run, invite, team, ada, ben, cleo } = openTeam();
  const code = invite(team);
  // Ben is a member already, so his joining doesn't use up the code and cleo can still be admitted
  // with it. After that it is refused to ben, member or not.
  run(ben, { action: "join", code });
  assert.ok(namesOf(run(cleo, { action: "join", code }).directory).includes("team"));
  assert.throws(() => run(ben, { action: "join", code }), refused("invitation"));

  run(ada, { action: "remove", spaceId: team, actorId: cleo.actorId });
  // The one who used a code may send it again and gets an answer instead of a refusal. It doesn't
  // readmit cleo after her removal: the reply names the team, but her directory is empty.
  const replay = run(cleo, { action: "join", code });
  assert.deepEqual([replay.spaceId, replay.directory.spaces], [team, []]);
});

test("an invitation admits nobody without its whole code, after a day, or once its issuer owns the space no more", () => {
  const { database, clock, run, invite, team, ada, ben, cleo } = openTeam();
  const code = invite(team);
  for (const bad of [code.slice(1), `${code}a`, `+${code.slice(1)}`, "a".repeat(43), null]) {
    assert.throws(() => run(cleo, { action: "join", code: bad as string }), refused("invitation"));
  }
  // No command passes on ownership, so the role is changed in the table. The code is refused while
  // ada is a mere member; she is then made owner again so that the last refusals can only come
  // from the elapsed day.
  const changeOwner = database.prepare(
    "UPDATE collaboration_space_members SET role = ? WHERE space_id = ? AND actor_id = ?",
  );
  changeOwner.run("member", team, ada.actorId);
  assert.throws(() => run(cleo, { action: "join", code }), refused("invitation"));
  changeOwner.run("owner", team, ada.actorId);
  clock.time += 24 * 3_600_000;
  // Ben's membership doesn't help him with an expired code. Both need a longer context, or they
  // would fail with "authentication" instead.
  for (const human of [ben, cleo]) {
    assert.throws(() => run({ ...human, expiresAt: clock.time + 1 }, { action: "join", code }), refused("invitation"));
  }
});

test("a bot joins one space at a time, and only through the human whose bot it is", () => {
  const { database, clock, actors, run, team, ada, ben, cleo } = openTeam();
  const created = botOf(ada, actors);
  const [managed, byDefault] = ["managed", "default"].map((name) => createBot(actors, clock, name).actorId);
  const assign = database.prepare(`
    INSERT INTO personal_assistants (bot_id, actor_id, owner_human_id, owner_generation, assignment_id, epoch, state,
      created_at, is_default)
    VALUES (?1, ?1, ?2, 1, ?1, 'epoch', 'claimed', 0, ?3)`);
  assign.run(managed!, ada.actorId, 0);
  assign.run(byDefault!, ada.actorId, 1);

  const add = (actorId: string, spaceId = team) => run(ada, { action: "addBot", spaceId, actorId });
  const bots = () => run(ada, { action: "bots", spaceId: team }).bots.map(({ actorId }) => actorId);
  // Only the managed bot is offered: neither the default one nor the session appears in the list,
  // though the session can be added by its id.
  assert.deepEqual(bots(), [managed]);
  // Adding the managed bot twice raises nothing. Once it is in the space, it is no longer offered.
  for (const actorId of [created, managed!, managed!]) add(actorId);
  assert.deepEqual(bots(), []);
  assert.equal(spaceOfBot(database, created), team);
  assert.equal(spaceOfBot(database, ben.actorId), null);

  assert.throws(() => add(created, "myself"), refused("unavailable"));
  // A human's default bot and another human's bot are refused as "unavailable", whereas an actor
  // that is no enabled bot at all is "invalid".
  for (const actorId of [byDefault!, botOf(cleo, actors)]) assert.throws(() => add(actorId), refused("unavailable"));
  const disabled = botOf(ada, actors);
  actors.setEnabled(disabled, false, "test");
  for (const actorId of [disabled, cleo.actorId, "nobody", ""]) assert.throws(() => add(actorId), INVALID);

  // Only leaving the team frees the bot for the root space, which was refused to it before.
  run(ada, { action: "remove", spaceId: team, actorId: created });
  add(created, "myself");
  assert.equal(spaceOfBot(database, created), "myself");
});

test("a conversation follows its parent into a space and never leaves it", () => {
  const { database, ledger, team, ada, cleo } = openTeam();
  ledger.assign(ada, "engine", "parent", team);
  // The second round shows that inheriting may be repeated. Parent and child may also be on
  // different engine servers.
  for (let time = 0; time < 2; time += 1) ledger.inherit("engine", "parent", "other engine", "child");
  assert.equal(spaceOfThread(database, "other engine", "child"), team);
  ledger.assign(ada, "other engine", "child", team);

  assert.throws(() => ledger.assign(ada, "other engine", "child", "myself"), refused("unavailable"));
  assert.throws(() => ledger.assign(cleo, "engine", "new", team), refused("unavailable"));
  assert.throws(() => ledger.assign(ada, "engine", "", team), INVALID);
  ledger.assign(ada, "engine", "root", "myself");
  // The child already belongs to the team, so it can't follow a parent from the root space. A
  // parent without a space has nothing to pass on, and a conversation that is its own parent is
  // "invalid" even though it has a space.
  assert.throws(() => ledger.inherit("engine", "root", "engine", "parent"), refused("unavailable"));
  assert.throws(() => ledger.inherit("engine", "unknown", "engine", "new"), refused("unavailable"));
  assert.throws(() => ledger.inherit("engine", "parent", "engine", "parent"), INVALID);
});

test("the root space adopts conversations that are older than it, whatever unit their time is in", () => {
  const { database, ledger, team, ada, cleo } = openTeam();
  const rootCreatedAt = ledger.projection().spaces[0]!.createdAt;
  const second = Math.floor(rootCreatedAt / 1000);
  // With a root space created at 1700000000500, the cutoff is 1700000000000. The value 1699999999
  // is taken as seconds and 1699999999999 as milliseconds, and both lie before it. One millisecond
  // before the creation is 1700000000499, which is past the cutoff and therefore not adopted. The
  // entries with time 1 are old enough, but one has a space already and the other has an empty id.
  const created = {
    seconds: second - 1,
    milliseconds: second * 1000 - 1,
    "same second": rootCreatedAt - 1,
    later: second + 1,
    never: Number.NaN,
    assigned: 1,
    "": 1,
  };
  const threads = Object.entries(created).map(([id, createdAt]) => ({ id, createdAt }));
  ledger.assign(ada, "engine", "assigned", team);

  // Cleo isn't in the root space, so the answer is false before any thread is looked at, and all
  // of them are left for ada.
  assert.equal(ledger.adoptLegacy(cleo, "engine", threads), false);
  // An entry that is null is skipped and doesn't spoil the rest of the list.
  assert.equal(ledger.adoptLegacy(ada, "engine", [null as never, ...threads]), true);
  const adopted = threads.filter(({ id }) => spaceOfThread(database, "engine", id) === "myself");
  assert.deepEqual(
    adopted.map(({ id }) => id),
    ["seconds", "milliseconds"],
  );
  assert.equal(ledger.adoptLegacy(ada, "engine", threads), false);
  // One thread above the limit of 1000 refuses the whole call, even though the entries are all the
  // same.
  assert.throws(() => ledger.adoptLegacy(ada, "engine", Array(1001).fill(threads[0])), INVALID);
});
