import type { ActorContext } from "@quillmoor/identity-core/types";
import type { GroupWakeInspection } from "../../assistants/assistant-records.ts";
import { AssistantThreadStore } from "../../assistants/assistant-thread-store.ts";
import { PersonalAssistants } from "../../assistants/personal-assistants.ts";
import type { AssistantThreadGuard } from "../../assistants/thread-core.ts";
import { codedError } from "../../ledger/fields.ts";
import type { CollaborationCore } from "./core.ts";

// What this service asks the registry of personal assistants. An instance over a file of its own has no such registry,
// so nobody is an assistant there.

/** Whether the two are a person and their claimed assistant, in either direction. It grants no execution. */
export function canMessage(core: CollaborationCore, context: ActorContext, targetActorId: string): boolean {
  return core.managedStorage && assistants(core).canMessage(context, targetActorId);
}

/** Whether a message in a group could wake an actor that runs in no engine thread. */
export function inspectGroupWake(core: CollaborationCore, context: ActorContext, actorId: string): GroupWakeInspection {
  return core.managedStorage ? assistants(core).inspectGroupWake(context, actorId) : { managed: false };
}

/** Under which authority of its owner an assistant's profile works now. */
export function assistantThreadGuard(
  core: CollaborationCore,
  context: ActorContext,
  profileId: string,
  revision: number | undefined,
  epoch: string | undefined,
): AssistantThreadGuard {
  if (!core.managedStorage) throw codedError("personal_assistant_denied", 403);
  return new AssistantThreadStore(core.service, core.database).guard(context, profileId, revision, epoch);
}

/** It is no more than these two names; its statements stay with the database. */
function assistants(core: CollaborationCore): PersonalAssistants {
  return new PersonalAssistants(core.service, core.database);
}
