import type { VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import type { ActorRecord, HumanReservation, LoginIdentity } from "@quillmoor/identity-core/types";
import type { ActorCore } from "./actor-core.ts";

export function reserveHuman(_core: ActorCore, _request: HumanReservation): ActorRecord {
  throw new Error("Reservations are being built");
}

export function findReservedHuman(_core: ActorCore, _identity: LoginIdentity): ActorRecord | null {
  throw new Error("Reservations are being built");
}

export function isReservedHuman(_core: ActorCore, _actorId: string): boolean {
  throw new Error("Reservations are being built");
}

/** Lets a projected registry see a placeholder that a storage owner committed. */
export function acceptReservedHuman(_core: ActorCore, _record: ActorRecord): void {
  throw new Error("Reservations are being built");
}

/** Inside the write of a first login: the placeholder that the principal takes over, if there is one. */
export function claimAtLogin(_core: ActorCore, _principal: VerifiedPrincipal): ActorRecord | null {
  throw new Error("Reservations are being built");
}

/** Inside the write that binds a reserved identity to a signed-in human: the reservation passes to that human. */
export function claimByHuman(_core: ActorCore, _ownerId: string, _binding: string): void {
  throw new Error("Reservations are being built");
}

/** Inside the write that disables an actor: a disabled placeholder can never be claimed. */
export function revokeReservations(core: ActorCore, actorId: string): void {
  if (!core.reservationsAvailable) return;
  core
    .statement("UPDATE actor_human_reservations SET state = 'revoked' WHERE actor_id = ? AND state = 'pending'")
    .run(actorId);
}
