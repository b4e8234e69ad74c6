import { actorName, isProvider, isSubject } from "@quillmoor/identity-core/patterns";
import { parsePrincipalKey, principalKey, type VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import type { ActorRecord, HumanReservation, LoginIdentity, ReservationClaim } from "@quillmoor/identity-core/types";
import { bindings, findHuman, insertBinding } from "./actor-bindings.ts";
import type { ActorCore } from "./actor-core.ts";

/**
 * A person whom a trusted directory knows before the first login is shown by a placeholder: a disabled human
 * without login identities. Claimed at the first login it becomes the person; claimed by someone who already has
 * an account it goes. A reservation never returns to pending.
 */
interface ReservationRow {
  readonly binding: string;
  readonly actor_id: string;
  readonly login_provider: string;
  readonly alias: string;
  readonly state: "pending" | "claimed" | "revoked";
}

/** The placeholder of a directory's person, or the human who already signs in with that identity. */
export function reserveHuman(core: ActorCore, request: HumanReservation): ActorRecord {
  if (core.projected || !core.reservationsAvailable) throw new Error("Human reservation requires storage Worker");
  if (!isReservation(request)) throw new Error("Invalid human reservation");
  const { binding, loginProvider, alias } = request;
  const bindingKey = principalKey(binding);
  return core.write(() => {
    const human = findHuman(core, binding);
    if (human) return human;
    const known = reservationOf(core, bindingKey);
    if (!known) return createPlaceholder(core, bindingKey, loginProvider, alias);
    if (known.login_provider !== loginProvider || known.alias !== alias || known.state !== "pending") {
      throw new Error("Human reservation conflict");
    }
    return core.get(known.actor_id)!;
  });
}

/** For a directory's roster: neither a login identity nor an admission. */
export function findReservedHuman(core: ActorCore, identity: LoginIdentity): ActorRecord | null {
  if (!core.reservationsAvailable) return null;
  const reservation = reservationOf(core, principalKey(identity));
  if (reservation?.state !== "pending") return null;
  const actor = core.get(reservation.actor_id);
  return isUntouched(core, actor) ? actor : null;
}

export function isReservedHuman(core: ActorCore, actorId: string): boolean {
  if (!core.reservationsAvailable) return false;
  const actor = core.get(actorId);
  if (!isUntouched(core, actor)) return false;
  // Asked for every member of a roster. No index begins with the actor or the alias, so the query goes from one
  // login provider to the next in the index that begins with them. A placeholder's name is its alias.
  const pending = core.sql(`
    WITH RECURSIVE providers (name) AS (
      SELECT MIN(login_provider) FROM actor_human_reservations
      UNION ALL
      SELECT (SELECT MIN(login_provider) FROM actor_human_reservations WHERE login_provider > name)
      FROM providers WHERE name IS NOT NULL
    )
    SELECT 1 FROM providers CROSS JOIN actor_human_reservations
    WHERE login_provider = name AND alias = ? AND state = 'pending' AND actor_id = ?`);
  return pending.get(actor.displayName, actorId) !== undefined;
}

/**
 * Lets a projected registry see a placeholder that a storage owner committed. That owner may have answered with an
 * existing human instead, who needs no publication.
 */
export function acceptReservedHuman(core: ActorCore, record: ActorRecord): void {
  const { id, kind, enabled, generation } = record;
  if (kind !== "human" || enabled || generation !== 1 || !id.startsWith(core.idPrefix("human"))) return;
  core.publish(record);
}

/** Inside the write of a first login: the placeholder that the principal takes over, if there is one. */
export function claimAtLogin(core: ActorCore, principal: VerifiedPrincipal): ActorRecord | null {
  const claim = directoryClaim(core, principal);
  if (!claim) return null;
  // Of any state: someone whose reservation was revoked must not slip in as a new human.
  const known = core
    .sql<ReservationRow>("SELECT * FROM actor_human_reservations WHERE login_provider = ? AND alias = ?")
    .all(principal.provider, claim.alias);
  const bindingKey = claim.binding && principalKey(claim.binding);
  const reservation = known.find((row) => row.binding === bindingKey);
  if (reservation && reservation.state !== "pending") throw new Error("Human reservation retired");
  if (reservation) return becomePerson(core, reservation, principal);
  if (bindingKey ? known.some((row) => row.state === "pending") : known.length > 0) {
    throw new Error("Current directory evidence required for human reservation");
  }
  return null;
}

/** Inside the write that binds an identity to a signed-in human: a reservation of it passes to that human. */
export function claimByHuman(core: ActorCore, ownerId: string, bindingKey: string): void {
  const reservation = core.reservationsAvailable ? reservationOf(core, bindingKey) : undefined;
  if (!reservation) return;
  if (reservation.state === "claimed" && reservation.actor_id === ownerId) return;
  if (reservation.state !== "pending") throw new Error("Human reservation retired");

  const placeholderId = reservation.actor_id;
  const signsInThere = bindings(core, ownerId).some(({ provider }) => provider === reservation.login_provider);
  if (!signsInThere || !isUntouched(core, core.get(placeholderId)) || hasMembership(core, placeholderId)) {
    throw new Error("Human reservation conflict");
  }
  // In this order: the reservation refers to the placeholder until it names the owner.
  core
    .sql("UPDATE actor_human_reservations SET actor_id = ?, state = 'claimed' WHERE binding = ?")
    .run(ownerId, bindingKey);
  core.sql("DELETE FROM actor_channel_reads WHERE actor_id = ?").run(placeholderId);
  core.sql("DELETE FROM actor_channel_members WHERE actor_id = ?").run(placeholderId);
  core.sql("DELETE FROM actors WHERE id = ?").run(placeholderId);
  core.audit(ownerId, ownerId, "retire-unused-reservation", placeholderId);
}

/** Inside the write that disables an actor: a disabled placeholder can never be claimed. */
export function revokeReservations(core: ActorCore, actorId: string): void {
  if (!core.reservationsAvailable) return;
  core
    .sql("UPDATE actor_human_reservations SET state = 'revoked' WHERE actor_id = ? AND state = 'pending'")
    .run(actorId);
}

function isReservation(request: HumanReservation | undefined): boolean {
  const { binding, loginProvider, alias } = request ?? {};
  return (
    isProvider(binding?.provider) &&
    isSubject(binding.subject) &&
    isProvider(loginProvider) &&
    loginProvider !== binding.provider &&
    typeof alias === "string" &&
    /^[a-z0-9._-]{1,128}$/.test(alias)
  );
}

function reservationOf(core: ActorCore, bindingKey: string): ReservationRow | undefined {
  return core.sql<ReservationRow>("SELECT * FROM actor_human_reservations WHERE binding = ?").get(bindingKey);
}

function createPlaceholder(core: ActorCore, bindingKey: string, loginProvider: string, alias: string): ActorRecord {
  const placeholder = core.insert("human", alias, false, null);
  core
    .sql(`
      INSERT INTO actor_human_reservations (binding, actor_id, login_provider, alias, created_at, state)
      VALUES (?, ?, ?, ?, ?, 'pending')`)
    .run(bindingKey, placeholder.id, loginProvider, alias, placeholder.createdAt);
  core.audit("trusted-directory", placeholder.id, "reserve-human", bindingKey);
  return placeholder;
}

/** Whether the actor is as a reservation left it: nobody has enabled it, and nobody signs in as it. */
function isUntouched(core: ActorCore, actor: ActorRecord | null): actor is ActorRecord {
  return actor?.kind === "human" && !actor.enabled && actor.generation === 1 && bindings(core, actor.id).length === 0;
}

function hasMembership(core: ActorCore, actorId: string): boolean {
  return core.sql("SELECT 1 FROM actor_members WHERE actor_id = ?").get(actorId) !== undefined;
}

function directoryClaim(core: ActorCore, principal: VerifiedPrincipal): ReservationClaim | undefined {
  const claims = [...core.reservationResolvers].map((resolve) => resolve(principal)).filter((claim) => claim !== null);
  if (claims.length > 1) throw new Error("Ambiguous human reservation claim");
  return claims[0];
}

/** The placeholder becomes the person who signs in, who can then be reached under both identities. */
function becomePerson(core: ActorCore, reservation: ReservationRow, principal: VerifiedPrincipal): ActorRecord {
  const { actor_id: id, binding: bindingKey } = reservation;
  if (!isUntouched(core, core.get(id)) || findHuman(core, parsePrincipalKey(bindingKey))) {
    throw new Error("Human reservation conflict");
  }
  insertBinding(core, bindingKey, id);
  // Still the first generation: no context of a placeholder was ever valid.
  core.sql("UPDATE actors SET enabled = 1, display_name = ? WHERE id = ?").run(actorName(principal.displayName), id);
  core.sql("UPDATE actor_human_reservations SET state = 'claimed' WHERE binding = ?").run(bindingKey);
  core.audit("verified-provider", id, "claim-human", principalKey(principal));
  return core.get(id)!;
}
