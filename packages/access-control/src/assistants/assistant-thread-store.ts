import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { type AssistantThreadAllocation, recordAllocation } from "./thread-allocations.ts";
import {
  AssistantThreadCore,
  type AssistantThreadService,
  fail,
  type Params,
  type ProfileGuard,
  type ThreadOperationRow,
  threadRecord,
} from "./thread-core.ts";
import * as operations from "./thread-operations.ts";
import * as profiles from "./thread-profiles.ts";

/**
 * The conversation threads that assistants start and drive for their owners. An owner grants that by profiles, each over
 * one conversation of theirs, and any change of an assistant's life ends all of its grants until they are saved again.
 * Everything runs in the transaction of the command being served.
 */
export class AssistantThreadStore {
  readonly #core: AssistantThreadCore;

  constructor(service: AssistantThreadService, database: SqlDatabase) {
    this.#core = new AssistantThreadCore(service, database);
  }

  /** The authority that a profile gives the calling assistant now; with a revision and an epoch, only as of then. */
  guard(context: ActorContext, profileId: string, revision?: number, epoch?: string): ProfileGuard {
    return profiles.guard(this.#core, context, profileId, revision, epoch);
  }

  /** For the trusted host, which may repeat it. */
  recordAllocation(allocation: AssistantThreadAllocation): ThreadOperationRow {
    return recordAllocation(this.#core, allocation);
  }

  command(context: ActorContext, operation: string, params: unknown): unknown {
    const run = Object.hasOwn(commands, operation) ? commands[operation] : undefined;
    if (!run) fail("unknown_assistant_thread_storage_operation", 400);
    return run(this.#core, context, threadRecord(params));
  }
}

type Command = (core: AssistantThreadCore, context: ActorContext, params: Params) => unknown;

const commands: Readonly<Record<string, Command>> = {
  // For owners
  "profile-save": profiles.save,
  "profile-revoke": profiles.revoke,
  "human-profiles": profiles.humanProfiles,
  "source-authority": profiles.sourceAuthority,

  // For assistants
  profiles: profiles.botProfiles,
  guard: (core, context, { profile, revision, epoch, threadId }) => ({
    ...profiles.guard(core, context, profile, revision, epoch),
    takenOver: typeof threadId === "string" && isTakenOver(core, threadId),
  }),
  accept: operations.accept,
  send: operations.send,
  delivery: operations.delivery,
  operation: (core, context, { id }) => operations.own(core, context, id),
  list: operations.list,
  target: operations.target,
  finish: operations.finish,
};

/** Whether a person writes in the thread themselves. */
function isTakenOver({ service }: AssistantThreadCore, threadId: string): boolean {
  return service.orchestration.relation(threadId)?.hasDirectUserInput ?? false;
}
