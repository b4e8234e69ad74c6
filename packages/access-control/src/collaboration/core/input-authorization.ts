/*
 * Decides at the time of use whether the engine may take an input that stands for a stored
 * request. `authorizeInput` and `inputMode` turn the input's id into a request id, load the row if
 * it is still open and pass it to `allowed`. From there a conversation is judged by the stored
 * sign-in and the input's origin, an actor by its binding, memberships and grants. Nothing is
 * remembered between calls, so a revoked right takes effect at the next one.
 */
import { terminal } from "../../ledger/execution-state.ts";
import { inputIdOf, inputOrigin, requestIdOf } from "../../ledger/input-origins.ts";
import type { ExecutionRequestRow } from "../../ledger/ledger-rows.ts";
import { conversationAllowed, isClaimedBy } from "./access.ts";
import type { CollaborationCore } from "./core.ts";
import { request } from "./request-lookups.ts";
import { binding } from "./run-bindings.ts";

/** Whether a stored request may still be handed over: everything that allowed it must hold now as it did then. */
export function allowed(core: CollaborationCore, row: ExecutionRequestRow): boolean {
  // Only these two states are turned away here. Other final states are left out by `openRequest`,
  // which the callers below go through first.
  if (core.closed || row.state === "rejected" || row.state === "cancelled") return false;
  return row.target_kind === "conversation" ? conversationStillAllows(core, row) : actorStillAllows(core, row);
}

function conversationStillAllows(core: CollaborationCore, row: ExecutionRequestRow): boolean {
  // The sign-in as it was when the request was stored, so a later sign-in of the same actor does
  // not prolong it.
  const requester = {
    actorId: row.requester_id,
    generation: row.requester_generation,
    credentialId: row.credential_id,
    expiresAt: row.expires_at ?? 0,
  };
  const ref = { serverId: row.server_id!, threadId: row.thread_id };
  return originStillAllows(core, row) && conversationAllowed(core, requester, ref, `execution.${row.mode}`);
}

/** Assistants and automations write under an authority of their own, which whoever watches over it may have ended. */
function originStillAllows(core: CollaborationCore, row: ExecutionRequestRow): boolean {
  const origin = inputOrigin(core.database, row.thread_id, inputIdOf(row.id));
  const { assistantThreads, automationAuthorityAllowed } = core.attached;
  // If no assistant threads are attached, the optional call gives undefined and the input is
  // refused.
  if (origin?.assistantGrant && !assistantThreads?.allowsInput(origin.assistantGrant, row.thread_id)) return false;
  // Inputs without a recorded origin also end here and pass.
  if (origin?.kind !== "system" || !origin.operationId || !origin.delegationId) return true;
  // Comparing with true makes a missing check count as a refusal.
  return automationAuthorityAllowed?.(origin.delegationId) === true;
}

/** Crew rules and the personal line may admit a request, but only an exact grant lets it be handed over. */
function actorStillAllows(core: CollaborationCore, row: ExecutionRequestRow): boolean {
  const { requester_id: requesterId, target_id: targetId } = row;
  const target = core.actors.get(targetId);
  // The epoch matters besides the thread: an actor bound at epoch 1 that moves away and back is in
  // the same thread at epoch 3, and the old request stays refused.
  const run = binding(core, targetId);
  return (
    core.admittedActor(requesterId) &&
    core.admittedActor(targetId) &&
    target?.enabled === true &&
    target.generation === row.target_generation &&
    run?.threadId === row.thread_id &&
    run.epoch === row.binding_epoch &&
    membershipsHold(core, row) &&
    core.actors.canAdmitted(requesterId, row.requester_generation, targetId, `execution.${row.mode}`)
  );
}

/** Whoever left a channel and came back has a new epoch: what was asked before must be asked again. */
function membershipsHold(core: CollaborationCore, row: ExecutionRequestRow): boolean {
  const memberships = core
    .sql<{ channelId: string; requesterEpoch: string; targetEpoch: string }>(`
      SELECT channel_id AS channelId, requester_epoch AS requesterEpoch, target_epoch AS targetEpoch
      FROM actor_channel_execution_membership WHERE request_id = ?`)
    .all(row.id);
  // A request with no stored memberships passes, since `every` is true for an empty list.
  return memberships.every(
    ({ channelId, requesterEpoch, targetEpoch }) =>
      core.channels.memberEpoch(channelId, row.requester_id) === requesterEpoch &&
      core.channels.memberEpoch(channelId, row.target_id) === targetEpoch,
  );
}

export function authorizeInput(
  core: CollaborationCore,
  threadId: string,
  clientId: string,
  mode: string,
  expectedTurnId: string | null | undefined,
  serverId: string | undefined,
): boolean {
  const requestId = requestIdOf(clientId);
  // An id that is not a request's belongs to an input from elsewhere, which is let through.
  if (requestId === null) return true;
  const row = openRequest(core, requestId);
  // The turn counts only for steering; a queued input may come with any turn.
  return (
    row !== null &&
    isClaimedBy(core, row, serverId) &&
    row.thread_id === threadId &&
    row.mode === mode &&
    (mode !== "steer" || row.expected_turn_id === expectedTurnId) &&
    allowed(core, row)
  );
}

/**
 * Null covers foreign inputs, closed requests and those no longer allowed alike. Thread, server
 * and turn are not compared here, so this does not replace `authorizeInput`.
 */
export function inputMode(core: CollaborationCore, clientId: string): "queue" | "steer" | null {
  const requestId = requestIdOf(clientId);
  const row = requestId === null ? null : openRequest(core, requestId);
  return row && allowed(core, row) ? row.mode : null;
}

function openRequest(core: CollaborationCore, requestId: string): ExecutionRequestRow | null {
  if (core.closed) return null;
  const row = request(core, requestId);
  return row && !terminal.has(row.state) ? row : null;
}
