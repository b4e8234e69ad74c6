import type { ActorContext, LoginIdentity } from "@quillmoor/identity-core/types";
import type { ActorCore } from "./actor-core.ts";

/** The context of a verified login's human, who is registered at first sight; null when the login may not act. */
export function resolveHuman(_core: ActorCore, _verified: unknown): ActorContext | null {
  throw new Error("Human logins are being built");
}

/** Adds a verified login identity to a signed-in human; false when it was theirs already. */
export function bindHuman(_core: ActorCore, _owner: ActorContext, _verified: unknown): boolean {
  throw new Error("Human logins are being built");
}

/** Takes a login identity from a signed-in human, and with it every context the human had. */
export function unbindHuman(_core: ActorCore, _owner: ActorContext, _binding: LoginIdentity): void {
  throw new Error("Human logins are being built");
}
