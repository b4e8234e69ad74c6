/*
 * Turns an intent and a list of messages into a stored execution request, and a stored request
 * back into the binding that the engine host gets. `createRequest` checks the intent, the right,
 * the target and the inputs before its first write, so a refusal leaves no row behind. For
 * messages from channels it also stores the epochs of both members beside the request.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { ExecutionBinding } from "../../ledger/execution-port.ts";
import { legacyRequestHostId } from "../../ledger/execution-state.ts";
import { CollaborationError, fields, text } from "../../ledger/fields.ts";
import type { ExecutionRequestRow } from "../../ledger/ledger-rows.ts";
import { insertExecutionRequest } from "../../ledger/ledger-writes.ts";
import type { ExecutionIntent } from "../../ledger/sends.ts";
import { hostOf, requireAction } from "./access.ts";
import type { CollaborationCore } from "./core.ts";
import { message } from "./request-lookups.ts";
import { binding } from "./run-bindings.ts";

/**
 * A steer must name its turn, and a queue must not: even `expectedTurnId: null` is refused there,
 * as only undefined passes.
 */
export function executionIntent(value: unknown): ExecutionIntent {
  const intent = fields(value, ["mode", "expectedTurnId"]);
  const { mode, expectedTurnId } = intent;
  if (mode === "steer") return { mode, expectedTurnId: text(expectedTurnId) };
  if (mode !== "queue") throw new CollaborationError(400, "invalid_execution_mode");
  if (expectedTurnId !== undefined) throw new CollaborationError(400, "unexpected_turn");
  return { mode };
}

/**
 * Asks a session actor to work on messages that both sides know. What the request was allowed by is written down with
 * it: whoever hands it over compares the target's generation, its binding and both memberships once more. Runs in the
 * transaction of its send.
 */
export function createRequest(
  core: CollaborationCore,
  context: ActorContext,
  targetActorId: string,
  messageIds: readonly unknown[],
  execution: unknown,
): string {
  const intent = executionIntent(execution);
  // Each mode has its own right: a grant of `execution.queue` does not cover a steer, which needs
  // `execution.steer`.
  requireAction(core, context, targetActorId, `execution.${intent.mode}`);
  const target = core.actors.get(targetActorId);
  const run = binding(core, targetActorId);
  if (target?.kind !== "session" || !run) throw new CollaborationError(409, "session_not_bound");
  const ids = inputIds(messageIds);
  const memberships = inputMemberships(core, context, targetActorId, ids);

  const requestId = insertExecutionRequest(
    core.database,
    {
      requesterId: context.actorId,
      requesterGeneration: context.generation,
      targetId: targetActorId,
      targetGeneration: target.generation,
      bindingEpoch: run.epoch,
      threadId: run.threadId,
      mode: intent.mode,
      expectedTurnId: intent.mode === "steer" ? intent.expectedTurnId : null,
      createdAt: core.now(),
      targetKind: "actor",
      hostId: run.hostId,
    },
    ids,
  );
  // One row for each channel, not for each message: two messages of one channel and one of another
  // give two rows. Direct messages alone give none.
  for (const [channelId, { requesterEpoch, targetEpoch }] of memberships) {
    core
      .sql(`
        INSERT INTO actor_channel_execution_membership (request_id, channel_id, requester_epoch, target_epoch)
        VALUES (?, ?, ?, ?)`)
      .run(requestId, channelId, requesterEpoch, targetEpoch);
  }
  return requestId;
}

/** The most messages that one request is about. */
export const MAX_INPUTS = 32;

function inputIds(messageIds: readonly unknown[]): string[] {
  // Duplicates show as a smaller set: three ids with one repeated leave two, and 2 < 3 is refused.
  // Counting first also keeps an oversized list from being checked id by id.
  const distinct = new Set(messageIds);
  if (distinct.size === 0 || distinct.size > MAX_INPUTS || distinct.size < messageIds.length) {
    throw new CollaborationError(400, "invalid_inputs");
  }
  return messageIds.map((id) => text(id));
}

/**
 * The epochs of both sides in one channel, as they stood when the request was made.
 */
interface Membership {
  readonly requesterEpoch: string;
  readonly targetEpoch: string;
}

/** Refuses messages that are not both parties' own, and answers their membership in every channel these come from. */
function inputMemberships(
  core: CollaborationCore,
  context: ActorContext,
  targetActorId: string,
  messageIds: readonly string[],
): Map<string, Membership> {
  const memberships = new Map<string, Membership>();
  for (const id of messageIds) {
    const input = message(core, id);
    if (!input) throw inputNotVisible();
    // Direction doesn't matter for a direct message: each side may be author or target, as long as
    // both appear.
    const parties = [input.author_id, input.target_id];
    if (input.target_kind === "channel") {
      // A later message of the same channel sets the same key again, so the map holds one entry
      // per channel.
      memberships.set(input.channel_id, sharedMembership(core, context, targetActorId, input.channel_id));
    } else if (!parties.includes(context.actorId) || !parties.includes(targetActorId)) {
      throw inputNotVisible();
    }
  }
  return memberships;
}

function sharedMembership(
  core: CollaborationCore,
  context: ActorContext,
  targetActorId: string,
  channelId: string,
): Membership {
  // A null epoch stands for somebody who is not a member. Membership of both is not enough: the
  // requester also needs the right to forward channel input.
  const requesterEpoch = core.channels.memberEpoch(channelId, context.actorId);
  const targetEpoch = core.channels.memberEpoch(channelId, targetActorId);
  const mayForward = core.actors.allows(context, "channel.forward-input");
  if (!mayForward || requesterEpoch === null || targetEpoch === null) throw inputNotVisible();
  return { requesterEpoch, targetEpoch };
}

/**
 * Missing messages, foreign ones and lacking membership share this one answer, so a caller can't
 * learn from it whether an id exists.
 */
function inputNotVisible(): CollaborationError {
  return new CollaborationError(403, "input_not_visible");
}

/** Where the request runs, as the engine host is told. */
export function executionBinding(core: CollaborationCore, request: ExecutionRequestRow): ExecutionBinding {
  const { target_id: actorId, thread_id: threadId, mode } = request;
  const epoch = Number(request.binding_epoch);
  // An actor's request keeps the host it was created with. A conversation's host is worked out
  // from its server at each call, so it can change after the request was stored.
  if (request.target_kind !== "conversation") {
    return { actorId, hostId: request.host_id ?? legacyRequestHostId, threadId, epoch, mode };
  }
  const serverId = request.server_id!;
  return { actorId, hostId: hostOf(core, serverId), threadId, epoch, mode, serverId };
}
