/*
 * Keeps which engine thread a session actor runs in, with an epoch that rises by one at each
 * change. `bind` checks its input, lets the engine host validate the candidate and then calls
 * `store` in a transaction, where the epoch and the thread's present actor are compared. `binding`
 * and `actorOfThread` read the same table from either side.
 */
import type { RunBinding } from "../../ledger/execution-port.ts";
import { CollaborationError, text } from "../../ledger/fields.ts";
import type { CollaborationCore } from "./core.ts";

/**
 * Moves a session actor into an engine thread. Whoever binds names the epoch it read, 0 for an actor that was never
 * bound, so that of two callers at once one is refused.
 */
export async function bind(
  core: CollaborationCore,
  actorId: string,
  threadId: string,
  expectedEpoch: number,
  assertAdmission: () => void,
  changedBy: string,
): Promise<RunBinding> {
  const actor = core.actors.get(actorId);
  if (actor?.kind !== "session" || !actor.enabled) throw new CollaborationError(400, "session_required");
  // Called only for its check, which throws on a blank thread id.
  text(threadId);
  if (!Number.isSafeInteger(expectedEpoch) || expectedEpoch < 0) throw new CollaborationError(400, "invalid_epoch");
  const candidate = { actorId, hostId: core.execution.hostId, threadId, epoch: expectedEpoch + 1 };

  await core.execution.validate(candidate);
  // The host's validation takes time, in which the caller's admission or the actor may have
  // changed, so both are looked at again. No await may come between here and the transaction.
  assertAdmission();
  if (!core.actors.get(actorId)?.enabled) throw new CollaborationError(403, "actor_action_denied");
  core.database.transaction(() => store(core, candidate, expectedEpoch, changedBy));
  return candidate;
}

function store(core: CollaborationCore, candidate: RunBinding, expectedEpoch: number, changedBy: string): void {
  const { actorId, hostId, threadId, epoch } = candidate;
  // Must be read in the same transaction as the write; otherwise two callers could both see epoch
  // 0 and both store 1.
  if ((binding(core, actorId)?.epoch ?? 0) !== expectedEpoch) throw new CollaborationError(409, "binding_changed");
  const boundActor = actorOfThread(core, threadId);
  // An actor may be bound again to the thread it already has, which still raises its epoch.
  if (boundActor !== null && boundActor !== actorId) throw new CollaborationError(409, "thread_already_bound");
  core
    .sql(`
      INSERT INTO actor_run_bindings (actor_id, host_id, thread_id, epoch, updated_at) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (actor_id) DO UPDATE SET host_id = excluded.host_id, thread_id = excluded.thread_id,
        epoch = excluded.epoch, updated_at = excluded.updated_at`)
    .run(actorId, hostId, threadId, epoch, core.now());
  // Inside the transaction too, so a failing audit also undoes the binding.
  core.audit("binding.set", changedBy, actorId, candidate);
}

export function binding(core: CollaborationCore, actorId: string): RunBinding | null {
  return (
    core
      .sql<RunBinding>(`
        SELECT actor_id AS actorId, host_id AS hostId, thread_id AS threadId, epoch
        FROM actor_run_bindings WHERE actor_id = ?`)
      .get(actorId) ?? null
  );
}

/** The session actor that runs in a thread. */
export function actorOfThread(core: CollaborationCore, threadId: string): string | null {
  const row = core
    .sql<{ actorId: string }>("SELECT actor_id AS actorId FROM actor_run_bindings WHERE thread_id = ?")
    .get(threadId);
  return row?.actorId ?? null;
}
