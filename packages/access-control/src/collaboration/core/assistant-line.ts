import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "./core.ts";
import type { AssistantThreadGuard } from "./types.ts";

// What this service asks the registry of personal assistants. An instance over a file of its own has no such registry.

/** Whether the two are a person and their claimed assistant, in either direction. It grants no execution. */
export function canMessage(core: CollaborationCore, context: ActorContext, targetActorId: string): boolean {
  // No assistant can be claimed before there is a registry.
  return false;
}

/** Whether a message in a group could wake an actor that runs in no engine thread. */
export type GroupWakeInspection =
  | { readonly managed: false }
  | {
      readonly managed: true;
      readonly ownerHumanId: string;
      readonly isDefault: boolean;
      readonly paused: boolean;
      readonly hasModel: boolean;
      readonly provisioned: boolean;
    };

export function inspectGroupWake(core: CollaborationCore, context: ActorContext, actorId: string): GroupWakeInspection {
  return { managed: false };
}

export function assistantThreadGuard(
  core: CollaborationCore,
  context: ActorContext,
  profileId: string,
  revision: number | undefined,
  epoch: string | undefined,
): AssistantThreadGuard {
  throw new Error("not built");
}
