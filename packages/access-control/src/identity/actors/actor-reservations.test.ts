/*
 * Follows a human who is reserved from a directory before ever signing in. The placeholder is
 * either claimed at a first login, when a resolver vouches for it, or given up when someone who
 * already has an account binds the directory identity. Each openDirectory call makes a fresh
 * registry with one reservation, and the helpers read its states and audit directly. The refusal
 * tables also check that a failed attempt leaves the placeholder and the bindings as they were.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ReservationClaim } from "@quillmoor/identity-core/types";
import { openTestServerDatabase, openTestServerFile } from "@quillmoor/storage-node/testing/server-database";
import { ActorStore } from "./actor-store.ts";

const inDirectory = { provider: "chat", subject: "U1" };
/**
 * The binding says who the person is in the directory, while loginProvider and alias say where and
 * under what name a login is awaited.
 */
const request = { binding: inDirectory, loginProvider: "corp", alias: "ada" };

/** A registry as a storage owner holds it, where "ada" of the chat directory is awaited at the "corp" login. */
function openDirectory() {
  const server = openTestServerDatabase();
  const actors = new ActorStore(server, server.clock.now, { permissionProjection: false });
  const placeholder = actors.reserveHuman(request);
  const verified = (provider: string, subject: string) => ({
    provider,
    subject,
    displayName: `${subject} at ${provider}`,
    expiresAt: server.clock.time + 1000,
  });
  // Read straight from the table, because the state also matters after the placeholder is gone.
  const states = () =>
    server.database
      .prepare<{ state: string }>("SELECT state FROM actor_human_reservations")
      .all()
      .map((row) => row.state);
  const actions = () => actors.audit().map((entry) => entry.action);
  return { server, actors, placeholder, verified, states, actions };
}

/**
 * Each call adds one more resolver that gives the same answer to every login, so calling it twice
 * sets up agreement or conflict between resolvers.
 */
function claiming(actors: ActorStore, claim: ReservationClaim | null): void {
  actors.registerHumanReservationResolver(() => claim);
}

test("a reserved human is shown but cannot act, and is reserved once", () => {
  const { server, actors, placeholder, actions } = openDirectory();
  // Repeating an identical request returns the existing placeholder and writes no second audit
  // entry.
  assert.deepEqual(actors.reserveHuman(request), placeholder);
  assert.deepEqual(actions(), ["reserve-human"]);
  assert.equal(placeholder.displayName, "ada");
  assert.deepEqual(actors.findReservedHuman(inDirectory), placeholder);
  assert.equal(actors.isReservedHuman(placeholder.id), true);
  // The context has the first generation and has not expired, so it is the placeholder's own state
  // that keeps it from being current.
  const context = { actorId: placeholder.id, generation: 1, credentialId: null, expiresAt: server.clock.time + 1 };
  assert.equal(actors.isCurrent(context), false);
  // The same directory identity under another alias contradicts the stored reservation and is not
  // treated as an update.
  assert.throws(() => actors.reserveHuman({ ...request, alias: "other" }), { message: "Human reservation conflict" });
});

test("a projected registry shows a placeholder once it is published, and reserves nobody itself", (context) => {
  const server = openTestServerFile(context);
  const projected = new ActorStore(server, server.clock.now);
  // Two connections to one database file: the owner writes the reservation, and the projected
  // store must be told of it.
  const owner = new ActorStore(server.connect(), server.clock.now, { permissionProjection: false });
  assert.throws(() => projected.reserveHuman(request), { message: "Human reservation requires storage Worker" });
  const placeholder = owner.reserveHuman(request);
  // The row is already in the database, but the projection does not show it until
  // acceptReservedHuman hands it over.
  assert.equal(projected.isReservedHuman(placeholder.id), false);
  projected.acceptReservedHuman(placeholder);
  assert.deepEqual(projected.get(placeholder.id), placeholder);
  assert.equal(projected.isReservedHuman(placeholder.id), true);
});

test("malformed reservations are refused", () => {
  const { actors } = openDirectory();
  // Apart from the missing request, each entry breaks one thing: a capital in the alias, an alias
  // of 129 characters, a login provider equal to the directory's, a capital in the provider, a
  // space in the subject.
  const malformed = [
    undefined as never,
    { ...request, alias: "Ada" },
    { ...request, alias: "a".repeat(129) },
    { ...request, loginProvider: "chat" },
    { ...request, loginProvider: "Corp" },
    { ...request, binding: { provider: "chat", subject: "U 1" } },
  ];
  for (const value of malformed) {
    assert.throws(() => actors.reserveHuman(value), { message: "Invalid human reservation" });
  }
});

test("at the first login the placeholder becomes the person the directory vouches for", () => {
  const { actors, placeholder, verified, states, actions } = openDirectory();
  // A resolver that answers null has no opinion and does not make the claim of the next one
  // ambiguous.
  claiming(actors, null);
  claiming(actors, { alias: "ada", binding: inDirectory });
  const registered: string[] = [];
  actors.onHumanRegistered((_principal, context) => registered.push(context.actorId));

  const login = actors.resolveHuman(verified("corp", "E7"))!;

  assert.equal(login.actorId, placeholder.id);
  // Claiming keeps the generation at 1, and the placeholder's id stays, so whatever already refers
  // to that id now refers to the person.
  assert.equal(login.generation, 1);
  assert.ok(actors.isCurrent(login));
  assert.equal(actors.get(login.actorId)?.displayName, "E7 at corp");
  // The claim binds the directory identity along with the login, so the person can be found by
  // either.
  assert.deepEqual(actors.bindings(login.actorId), [inDirectory, { provider: "corp", subject: "E7" }]);
  // To listeners a claim is a registration, although the audit below records "claim-human" and no
  // "register".
  assert.deepEqual(registered, [placeholder.id]);
  assert.deepEqual(states(), ["claimed"]);
  assert.deepEqual(actions(), ["claim-human", "reserve-human"]);
  assert.equal(actors.isReservedHuman(placeholder.id), false);
  assert.deepEqual(actors.reserveHuman(request), actors.get(placeholder.id), "the directory now finds the person");
});

test("a first login that no reservation awaits registers a new human", () => {
  const { actors, placeholder, verified, actions } = openDirectory();
  // The resolver names an alias nobody reserved, so the login becomes a new human and the
  // placeholder keeps waiting.
  claiming(actors, { alias: "bob" });
  assert.notEqual(actors.resolveHuman(verified("corp", "E8"))?.actorId, placeholder.id);
  assert.deepEqual(actions(), ["register", "reserve-human"]);
});

test("a login that the directory cannot place safely is refused and leaves nothing behind", () => {
  const named = { alias: "ada", binding: inDirectory };
  // The optional third entry changes the placeholder before the login. In the fourth case the
  // placeholder is disabled and the evidence is missing too, and the missing evidence is what gets
  // reported.
  const refusals: [message: string, claims: ReservationClaim[], meanwhile?: "disabled" | "enabled"][] = [
    ["Ambiguous human reservation claim", [named, { alias: "bob" }]],
    ["Current directory evidence required for human reservation", [{ alias: "ada" }]],
    [
      "Current directory evidence required for human reservation",
      [{ ...named, binding: { ...inDirectory, subject: "U2" } }],
    ],
    ["Current directory evidence required for human reservation", [{ alias: "ada" }], "disabled"],
    ["Human reservation retired", [named], "disabled"],
    ["Human reservation conflict", [named], "enabled"],
  ];
  for (const [message, claims, meanwhile] of refusals) {
    const { actors, placeholder, verified } = openDirectory();
    for (const claim of claims) claiming(actors, claim);
    if (meanwhile) actors.setEnabled(placeholder.id, meanwhile === "enabled", "operator");
    assert.throws(() => actors.resolveHuman(verified("corp", "E7")), { message });
    assert.equal(actors.findHuman({ provider: "corp", subject: "E7" }), null);
    // The one actor left is the placeholder: a refused claim must not fall back to registering a
    // new human.
    assert.equal(actors.list().length, 1);
  }
});

test("someone with an account takes over the reservation, and the placeholder goes", () => {
  const { server, actors, placeholder, verified, states, actions } = openDirectory();
  // No resolver is registered here, so this login gets an account of its own beside the
  // placeholder.
  const owner = actors.resolveHuman(verified("corp", "E7"))!;
  // Places in channels do not count as use of the placeholder. They are inserted directly and must
  // disappear with it, unlike the membership in the next test, which blocks the takeover.
  server.database.exec(`
    INSERT INTO actor_channels (id, owner_id) VALUES ('c', 'someone');
    INSERT INTO actor_channel_members (channel_id, actor_id, epoch) VALUES ('c', '${placeholder.id}', 'e');
    INSERT INTO actor_channel_reads (channel_id, actor_id, epoch, joined_seq, read_seq)
    VALUES ('c', '${placeholder.id}', 'e', 0, 0)`);

  assert.equal(actors.bindHuman(owner, verified("chat", "U1")), true);

  assert.equal(actors.get(placeholder.id), null);
  assert.equal(actors.findHuman(inDirectory)?.id, owner.actorId);
  assert.deepEqual(states(), ["claimed"]);
  // Newest first: the placeholder was retired before the identity was bound, both within one
  // bindHuman call.
  assert.deepEqual(actions().slice(0, 2), ["bind-identity", "retire-unused-reservation"]);
  const left =
    "SELECT (SELECT COUNT(*) FROM actor_channel_members) + (SELECT COUNT(*) FROM actor_channel_reads) AS rows";
  // The query adds the rows of both tables, so zero means that neither kept anything of the
  // placeholder.
  assert.equal(server.database.prepare(left).get()?.rows, 0);

  actors.unbindHuman(owner, inDirectory);
  // Unbinding ended the owner's context, so a new login is needed before anything can be bound
  // again. The "corp" identity is still there to sign in with.
  const again = actors.resolveHuman(verified("corp", "E7"))!;
  assert.equal(actors.bindHuman(again, verified("chat", "U1")), true, "it stays theirs after an unbind");
});

test("a reservation is not taken over by the wrong person, or once it was touched", () => {
  // Each case gives the provider the owner signs in with, the expected message, and what happens
  // to the placeholder before that login. The reservation awaits "corp", so a login at "other"
  // does not fit it.
  const refusals: [
    why: string,
    provider: string,
    message: string,
    meanwhile: (server: ReturnType<typeof openDirectory>) => void,
  ][] = [
    ["signs in elsewhere", "other", "Human reservation conflict", () => {}],
    [
      "the placeholder was enabled",
      "corp",
      "Human reservation conflict",
      ({ actors, placeholder }) => actors.setEnabled(placeholder.id, true, "operator"),
    ],
    [
      "the placeholder has a membership",
      "corp",
      "Human reservation conflict",
      ({ server, placeholder }) =>
        server.database.prepare("INSERT INTO actor_members VALUES (?, 'member', 1)").run(placeholder.id),
    ],
    [
      "it was revoked",
      "corp",
      "Human reservation retired",
      ({ actors, placeholder }) => actors.setEnabled(placeholder.id, false, "operator"),
    ],
    [
      "the placeholder holds a grant",
      "corp",
      "FOREIGN KEY constraint failed",
      ({ server, placeholder }) =>
        server.database.prepare("INSERT INTO actor_grants VALUES (?, 'crew://a', 'read', 1)").run(placeholder.id),
    ],
  ];
  for (const [why, provider, message, meanwhile] of refusals) {
    const directory = openDirectory();
    const { actors, placeholder, verified } = directory;
    meanwhile(directory);
    const owner = actors.resolveHuman(verified(provider, "E7"))!;
    // The owner's login has succeeded by now, so the refusal concerns the reservation and not the
    // account.
    assert.throws(() => actors.bindHuman(owner, verified("chat", "U1")), { message }, why);
    // The placeholder is still there and the directory identity is still unbound, so the failed
    // takeover changed neither.
    assert.ok(actors.get(placeholder.id), why);
    assert.equal(actors.findHuman(inDirectory), null, why);
  }
});
