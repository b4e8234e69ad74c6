/*
 * Checks how an actor store issues bearer tokens, when it accepts them and what makes it stop. All
 * tests but one start from openBot, which gives each its own database with a single session actor.
 * The remaining one opens two stores on one database, an owner that writes and a second that
 * learns of new rows by publication. Refusals of invalid calls are matched by their message, while
 * a bad token yields null and no error.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CredentialRow } from "@quillmoor/identity-core/types";
import { openTestServerDatabase, openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { TOKEN_PREFIX } from "./actor-sessions.ts";
import { ActorStore } from "./actor-store.ts";

const DAY = 86_400_000;

function openBot() {
  const server = openTestServerDatabase();
  const actors = new ActorStore(server, server.clock.now);
  const { id } = actors.createSession("Bot", "test");
  return {
    server,
    clock: server.clock,
    actors,
    id,
    issue: () => actors.issueCredential(id, server.clock.time + DAY, "test"),
  };
}

test("a bot acts with its token until that expires, and the database cannot give the token away", () => {
  const { server, clock, actors, id, issue } = openBot();
  const { credentialId, token, expiresAt } = issue();
  // The prefix has 12 characters, the authority and the credential's id 36 each, the secret 43,
  // and two more dots separate them: 12 + 36 + 1 + 36 + 1 + 43 = 129.
  assert.equal(token.length, 129);
  assert.ok(token.startsWith(`${TOKEN_PREFIX}${actors.authority}.${credentialId}.`));
  assert.deepEqual(actors.authenticateSession(token), { actorId: id, generation: 1, credentialId, expiresAt });
  const secret = token.slice(-43);
  assert.ok(!JSON.stringify(server.database.prepare("SELECT * FROM actor_credentials").all()).includes(secret));
  clock.time = expiresAt;
  assert.equal(actors.authenticateSession(token), null);
  // A write while the token counts as expired must not cost the credential its row, or the token
  // couldn't work again one millisecond earlier.
  actors.createSession("Other", "test");
  clock.time -= 1;
  assert.ok(actors.authenticateSession(token), "it was only the clock that was ahead");
});

test("a bad token authenticates nobody", () => {
  const { actors, issue } = openBot();
  const { token } = issue();
  const foreign = openBot().issue().token;
  const changed = token.slice(0, -1) + (token.endsWith("A") ? "E" : "A");
  // The lookahead lets only the last dotted part follow the match, so the credential's id is
  // replaced and not the authority, which is just as long. The result has the right form but finds
  // no row.
  const unknown = token.replace(/\.[0-9a-f-]{36}\.(?=[^.]+$)/, `.${"0".repeat(36)}.`);
  for (const bad of [undefined, 1, "", foreign, changed, unknown, `${token}.x`, token.toUpperCase(), "x".repeat(257)]) {
    assert.equal(actors.authenticateSession(bad), null, String(bad));
  }
});

test("a token dies with its revocation and with its actor's generation, not with a new name", () => {
  const { actors, id, issue } = openBot();
  const [revoked, retired] = [issue(), issue()];
  actors.renameSession(id, "Renamed", "test");
  assert.equal(actors.get(id)?.displayName, "Renamed");
  assert.ok(actors.authenticateSession(revoked.token));
  actors.revokeCredential(revoked.credentialId, "test");
  // Revoking again is no error: the UPDATE finds the row whether or not it is still enabled, and
  // the audit below lists both calls.
  actors.revokeCredential(revoked.credentialId, "test");
  assert.equal(actors.authenticateSession(revoked.token), null);
  assert.ok(actors.authenticateSession(retired.token));
  actors.setEnabled(id, false, "test");
  // The actor is enabled again, but the credential keeps the generation it was issued under, so
  // only a newly issued token works.
  actors.setEnabled(id, true, "test");
  assert.equal(actors.authenticateSession(retired.token), null);
  assert.ok(actors.authenticateSession(issue().token));
  assert.deepEqual(
    actors
      .audit()
      .map(({ action }) => action)
      .reverse(),
    [
      "register",
      "issue-credential",
      "issue-credential",
      "rename",
      "revoke-credential",
      "revoke-credential",
      "disable",
      "enable",
      "issue-credential",
    ],
  );
});

test("credentials go to enabled session actors, for thirty days at most", () => {
  const { actors, clock, id } = openBot();
  // Exactly thirty days is still allowed. Of the times refused below, the first is already over,
  // the second is a millisecond too late, and the others aren't whole numbers.
  const month = clock.time + 30 * DAY;
  actors.issueCredential(id, month, "test");
  for (const expiresAt of [clock.time, month + 1, month - 0.5, Number.NaN]) {
    assert.throws(() => actors.issueCredential(id, expiresAt, "test"), { message: "Invalid session credential" });
  }
  const { actorId } = actors.resolveHuman({ provider: "local", subject: "ann", displayName: "Ann", expiresAt: month })!;
  actors.setEnabled(id, false, "test");
  for (const other of [id, actorId, "session://nobody"]) {
    assert.throws(() => actors.issueCredential(other, month, "test"), { message: "Invalid session credential" });
  }
  assert.throws(() => actors.renameSession(actorId, "Bot", "test"), { message: "Invalid session" });
  // The bot is disabled by now, yet it is the name that is refused: renaming asks for the kind of
  // the actor, not whether it is enabled.
  assert.throws(() => actors.renameSession(id, "", "test"), { message: "Invalid actor name" });
  assert.throws(() => actors.revokeCredential("unknown", "test"), { message: "Unknown credential" });
});

test("what a storage owner commits is published row by row, in whatever order it arrives", (context) => {
  const server = openTestServerFile(context);
  const owner = new ActorStore(server, server.clock.now, { permissionProjection: false });
  const network = new ActorStore(server.connect(), server.clock.now);
  const bot = owner.createSession("Bot");
  const [kept, revoked] = [1, 2].map(() => owner.issueCredential(bot.id, server.clock.time + DAY, "test"));
  const row = (id: string) =>
    server.database
      .prepare<CredentialRow>(
        "SELECT id, actor_id, generation, expires_at, enabled FROM actor_credentials WHERE id = ?",
      )
      .get(id)!;
  const rows = [row(kept!.credentialId), row(revoked!.credentialId)];
  assert.throws(() => network.acceptCreatedCredential(rows[0]!), { message: "Invalid credential publication" });
  network.acceptCreatedSession(bot);
  // The row and its digest can already be read from the shared file, but the token stays invalid
  // until the credential itself is published.
  assert.equal(network.authenticateSession(kept!.token), null);

  // The retirement arrives before the creation, which must not revive the credential. In the
  // database it is still enabled, so the null below comes from the retirement alone.
  network.acceptRetiredCredential(revoked!.credentialId);
  for (const credential of rows) network.acceptCreatedCredential(credential);
  assert.equal(network.authenticateSession(kept!.token)?.actorId, bot.id);
  assert.equal(network.authenticateSession(revoked!.token), null);
  owner.revokeCredential(kept!.credentialId, "test");
  assert.equal(network.authenticateSession(kept!.token), null, "a revocation needn't be published");

  network.acceptSessionPresentation(bot.id, "Five", 5);
  network.acceptSessionPresentation(bot.id, "Three", 3);
  // Neither an older revision nor a repeated creation, which still carries the name "Bot", may
  // replace the name of revision 5.
  network.acceptCreatedSession(bot);
  assert.equal(network.get(bot.id)?.displayName, "Five");
});

test("publications of anything else are refused", () => {
  const { actors, id } = openBot();
  const bot = actors.get(id)!;
  // Each record breaks just one condition, so none of the four checks can hide behind another.
  for (const record of [
    { ...bot, kind: "human" as const },
    { ...bot, generation: 2 },
    { ...bot, enabled: false },
    { ...bot, id: "session://elsewhere/x" },
  ]) {
    assert.throws(() => actors.acceptCreatedSession(record), { message: "Invalid created session publication" });
  }
  assert.throws(() => actors.acceptRetiredCredential("x"), { message: "Invalid credential retirement" });
  for (const [actorId, revision] of [
    ["session://elsewhere/x", 0],
    [id, -1],
    [id, 0.5],
  ] as const) {
    assert.throws(() => actors.acceptSessionPresentation(actorId, "Bot", revision), {
      message: "Invalid session presentation",
    });
  }
  assert.throws(() => actors.acceptSessionPresentation(id, " ", 0), { message: "Invalid actor name" });
});
