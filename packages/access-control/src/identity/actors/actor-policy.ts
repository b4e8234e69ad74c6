import type { ActorRecord } from "@quillmoor/identity-core/types";

/** Whether an actor may, because of what it is, use a capability. */
export interface StandingRequest {
  readonly actor: ActorRecord;
  readonly capability: string;
  readonly resource?: string;
  /** Present only when the capability is about to be used, not merely asked about. */
  readonly use?: true;
}

/** Only the answer true allows. */
export type ActorPolicy = (request: StandingRequest) => unknown;

interface AssistantMemberOptions {
  readonly wakesPerWindow?: number;
  readonly windowMs?: number;
  readonly now?: () => number;
  readonly delegation?: boolean;
}

export const ACTOR_POLICY_ENVIRONMENT = "QUILLMOOR_ACTOR_POLICY";

export function humanActorPolicy({ actor }: StandingRequest): boolean {
  return actor.kind === "human";
}

/** Lets session actors wake channel members at a bounded rate for each channel and, if so chosen, delegate execution. */
export function assistantMemberPolicy(options: AssistantMemberOptions = {}): ActorPolicy {
  const wakesPerWindow = Math.max(0, Math.floor(options.wakesPerWindow ?? 6));
  const windowMs = Math.max(1, options.windowMs ?? 60_000);
  const now = options.now ?? Date.now;
  const wakes = new Map<string, number[]>();

  function mayWake(resource: string, use: boolean): boolean {
    const at = now();
    // What was noted later than now is from before the clock was put back.
    const recent = (wakes.get(resource) ?? []).filter((time) => time <= at && at - time < windowMs);
    const allowed = recent.length < wakesPerWindow;
    if (allowed && use) recent.push(at);
    if (use || !allowed) wakes.set(resource, recent);
    return allowed;
  }

  return ({ actor, capability, resource, use }) => {
    if (actor.kind === "human") return true;
    if (actor.kind !== "session") return false;
    if (capability === "execution.delegate") return options.delegation === true;
    if (capability !== "channel.wake" || !resource) return false;
    return mayWake(resource, use === true);
  };
}

/** A new policy at each call, so that every registry counts its own wakes. */
export function actorPolicyFromEnvironment(
  environment: Readonly<Record<string, string | undefined>> = process.env,
): ActorPolicy {
  const choice = environment[ACTOR_POLICY_ENVIRONMENT]?.trim();
  if (choice === "assistant-member") return assistantMemberPolicy();
  if (choice === "assistant-member+delegation") return assistantMemberPolicy({ delegation: true });
  return humanActorPolicy;
}
