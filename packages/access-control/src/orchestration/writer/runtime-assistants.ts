/*
 * Answers the host of personal assistants from the storage's database and the collaboration
 * service that the state keeps between requests. Assignments and allocations pass straight to the
 * assistant stores, which are built anew for each request. Admissions take more work: the waiting
 * inputs that carry a grant are read, each distinct grant is judged once, and those whose grant
 * still stands are returned with the authority found for them.
 */
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { primaryResultCode } from "@quillmoor/sqlite-node/errors";
import { AssistantThreadStore } from "../../assistants/assistant-thread-store.ts";
import { PersonalAssistants } from "../../assistants/personal-assistants.ts";
import type { AssistantThreadGuard } from "../../assistants/thread-core.ts";
import { ACTOR_INPUT_PREFIX, type AssistantGrant } from "../../ledger/input-origins.ts";
import type { AssistantAdmission } from "../client/orchestration-runtime-contract.ts";
import type { RuntimeOperations } from "./orchestration-runtime-state.ts";

/** What the host of personal assistants asks and reports. */
export const runtimeAssistants: RuntimeOperations<
  "personalAssistantAssignments" | "assistantAllocation" | "assistantAdmissions"
> = {
  personalAssistantAssignments: async (state, { after }) =>
    new PersonalAssistants(await state.communication(), state.database).assignments(after),

  assistantAllocation: async (state, allocation) => {
    const threads = new AssistantThreadStore(await state.communication(), state.database);
    // The service is awaited before the transaction opens, so this method never waits for it with
    // a transaction open.
    return state.database.transaction(() => threads.recordAllocation(allocation));
  },

  assistantAdmissions: async (state) => {
    const service = await state.communication();
    const threads = new AssistantThreadStore(service, state.database);
    const admissions: AssistantAdmission[] = [];
    // Few grants are behind many inputs, and each takes a dozen reads to judge.
    const judged = new Map<string, AssistantThreadGuard | null>();
    for (const { threadId, grant: text } of waitingInputs(state.database)) {
      const grant: AssistantGrant = JSON.parse(text);
      // Keyed by the grant's JSON text, so only identical texts share a verdict. The check uses
      // has() because null is a verdict too: ten inputs behind one ended grant cost one judgement,
      // not ten.
      if (!judged.has(text)) judged.set(text, standingAuthority(threads, grant));
      const authority = judged.get(text);
      if (!authority) continue;
      // A thread without a relation counts as not taken over.
      const takenOver = service.orchestration.relation(threadId)?.hasDirectUserInput ?? false;
      admissions.push({ threadId, grant, authority, takenOver });
    }
    return admissions;
  },
};

/**
 * The ->> operator gives SQL NULL for a missing grant and for a JSON null, so neither gets
 * through. At most 10000 inputs are read per call, in no set order.
 */
function waitingInputs(database: SqlDatabase): { readonly threadId: string; readonly grant: string }[] {
  return preparedOnce<{ threadId: string; grant: string }>(
    database,
    `SELECT origin.thread_id AS threadId, origin_json -> '$.assistantGrant' AS grant
     FROM actor_execution_requests AS request JOIN quillmoor_input_origins AS origin
       ON origin.thread_id = request.thread_id AND origin.input_id = '${ACTOR_INPUT_PREFIX}' || request.id
     WHERE request.state IN ('accepted', 'transferring', 'queued', 'unknown')
       AND origin_json ->> '$.assistantGrant' IS NOT NULL
     LIMIT 10000`,
  ).all();
}

/** Null for a grant that ended, and for one that can't be read: it must not hold up the others. */
function standingAuthority(threads: AssistantThreadStore, grant: AssistantGrant): AssistantThreadGuard | null {
  try {
    return threads.guard(grant.actor, grant.profile, grant.revision, grant.epoch);
  } catch (error) {
    // A database that is busy or fails says nothing about the grant.
    if (primaryResultCode(error) !== null) throw error;
    // Reached only by errors without a database result code, such as a refusal by the guard
    // itself; the caller then skips the input.
    return null;
  }
}
