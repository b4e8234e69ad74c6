/*
 * Turns verified logins into actor contexts and manages which login identities belong to a human.
 * Each operation parses or keys the identity first, then checks and changes the registry inside
 * one core.write, and tells listeners only after that write has returned. A login finds its human
 * through a binding; without one, it claims a reserved human or creates a new one. Contexts carry
 * the human's generation, which unbinding raises to end them.
 */
import { actorName } from "@quillmoor/identity-core/patterns";
import { parsePrincipal, principalKey, type VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import type { ActorContext, ActorRecord, LoginIdentity } from "@quillmoor/identity-core/types";
import { notify } from "../permissions/listeners.ts";
import { bindings, findHuman, insertBinding } from "./actor-bindings.ts";
import type { ActorCore } from "./actor-core.ts";
import { claimAtLogin, claimByHuman } from "./actor-reservations.ts";

const MAX_LOGIN_IDENTITIES = 32;

/** The context of a verified login's human, who is registered at first sight; null when the login may not act. */
export function resolveHuman(core: ActorCore, verified: unknown): ActorContext | null {
  const principal = parsePrincipal(verified);
  if (principal.expiresAt <= core.now()) return null;
  // A known human with an unchanged name is answered from this read alone. A stranger or a new
  // name falls through to the write.
  if (core.projected) {
    const known = findHuman(core, principal);
    if (known && !mayAct(known)) return null;
    if (known?.displayName === principal.displayName) return loginContext(known, principal);
  }

  let newcomer = false;
  const human = core.write(() => {
    // Looked up again because the human may have been registered, renamed or disabled since the
    // read above.
    const known = findHuman(core, principal);
    newcomer = known === null;
    if (!known) return register(core, principal);
    if (!mayAct(known)) return null;
    rename(core, known, principal.displayName);
    // This record was read before the rename and may hold the old name, which is harmless because
    // loginContext takes only the id and generation from it.
    return known;
  });
  if (!human) return null;
  const context = loginContext(human, principal);
  // A claimed placeholder counts as a newcomer too, since no binding led this login to it.
  if (newcomer) {
    notify(core.registrationListeners, [principal, context], "Human registration credential adapter failed");
  }
  return context;
}

/** Adds a verified login identity to a signed-in human; false when it was theirs already. */
export function bindHuman(core: ActorCore, owner: ActorContext, verified: unknown): boolean {
  const principal = parsePrincipal(verified);
  const bindingKey = principalKey(principal);
  const added = core.write(() => {
    // Checked inside the write, so the owner's standing and the number of identities still hold
    // when the binding is inserted.
    if (!isCurrentHuman(core, owner) || principal.expiresAt <= core.now()) {
      throw new Error("Human verification required");
    }
    const holder = findHuman(core, principal);
    if (holder && holder.id !== owner.actorId) throw new Error("Identity already belongs to another human");
    // Comes before the limit, so a human with 32 identities who repeats one gets false and not an
    // error.
    if (holder) return false;
    if (bindings(core, owner.actorId).length >= MAX_LOGIN_IDENTITIES) throw new Error("Too many login identities");
    // A reservation for this identity must be settled before the binding exists; if it cannot be
    // taken over, the error ends the write with nothing bound.
    claimByHuman(core, owner.actorId, bindingKey);
    insertBinding(core, bindingKey, owner.actorId);
    core.audit(owner.actorId, owner.actorId, "bind-identity", bindingKey);
    return true;
  });
  if (added) notify(core.identityListeners, [owner.actorId]);
  return added;
}

/** Takes a login identity from a signed-in human, and with it every context the human had. */
export function unbindHuman(core: ActorCore, owner: ActorContext, identity: LoginIdentity): void {
  const bindingKey = principalKey(identity);
  core.write(() => {
    // An identity bound to nobody fails here as well, because undefined never equals the owner's
    // id.
    if (!isCurrentHuman(core, owner) || findHuman(core, identity)?.id !== owner.actorId) {
      throw new Error("Human verification required");
    }
    if (bindings(core, owner.actorId).length <= 1) throw new Error("Cannot remove the last login identity");
    core.sql("DELETE FROM actor_bindings WHERE binding = ?").run(bindingKey);
    // Raising the generation, say from 1 to 2, makes every context issued with 1 stale, including
    // the one passed in.
    core.sql("UPDATE actors SET generation = generation + 1 WHERE id = ?").run(owner.actorId);
    core.audit(owner.actorId, owner.actorId, "unbind-identity", bindingKey);
  });
  notify(core.identityListeners, [owner.actorId]);
}

function register(core: ActorCore, principal: VerifiedPrincipal): ActorRecord {
  // Only null from the claim leads to a new human; an error from it refuses the login instead of
  // creating a second actor.
  const human = claimAtLogin(core, principal) ?? core.create("human", principal.displayName, null);
  insertBinding(core, principalKey(principal), human.id);
  return human;
}

function rename(core: ActorCore, human: ActorRecord, displayName: string): void {
  if (human.displayName === displayName) return;
  core.sql("UPDATE actors SET display_name = ? WHERE id = ?").run(actorName(displayName), human.id);
}

function mayAct(actor: ActorRecord): boolean {
  return actor.kind === "human" && actor.enabled;
}

function isCurrentHuman(core: ActorCore, context: ActorContext): boolean {
  // Actors of other kinds can hold a current context too, but login identities are for humans.
  return core.isCurrent(context) && core.get(context.actorId)?.kind === "human";
}

/**
 * The context expires with the login that produced it, and a null credentialId marks it as not
 * coming from a credential.
 */
function loginContext(human: ActorRecord, principal: VerifiedPrincipal): ActorContext {
  return Object.freeze({
    actorId: human.id,
    generation: human.generation,
    credentialId: null,
    expiresAt: principal.expiresAt,
  });
}
