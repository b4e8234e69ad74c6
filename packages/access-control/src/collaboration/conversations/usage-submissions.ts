/*
 * Works out whom an input's usage is counted to from three records: its origin, its own authority
 * and the request that it came from. A system origin settles the answer at once; otherwise the
 * authority goes before the request.
 */
import { ownAuthorityOfInput } from "../../ledger/authority-queries.ts";
import { inputOrigin } from "../../ledger/input-origins.ts";
import type { ExecutionRequestRow } from "../../ledger/ledger-rows.ts";
import { isAccountedHere } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { requestOfInput } from "../core/request-lookups.ts";

/** Whom the usage of an input is counted to. It confers nothing. */
export interface UsageSubmission {
  readonly threadId: string;
  readonly inputId: string;
  /** Null for automated sends. */
  readonly actorId: string | null;
  readonly actorKind: "human" | "session";
  readonly mode: "start" | "steer";
  readonly sourceKind: "human" | "system";
  readonly submittedAt: number;
}

/**
 * Null when no record leads to an actor that the store still knows.
 */
export function usageSubmission(core: CollaborationCore, threadId: string, inputId: string): UsageSubmission | null {
  const origin = inputOrigin(core.database, threadId, inputId);
  const asked = requestOfInput(core, threadId, inputId);
  if (origin?.usageSourceKind === "system") {
    return {
      threadId,
      inputId,
      actorId: origin.authorActorId,
      actorKind: "session",
      mode: usageMode(asked),
      sourceKind: "system",
      submittedAt: origin.createdAtMs,
    };
  }
  const own = ownAuthorityOfInput(core.database, threadId, inputId);
  // A request that isn't accounted here counts as none: it lends neither actor, mode nor time.
  const accounted = asked && isAccountedHere(core, asked) ? asked : null;
  const actorId = own?.actor_id ?? accounted?.requester_id;
  const actor = actorId === undefined ? null : core.actors.get(actorId);
  // Past this point `own` or `accounted` exists, since the actor's id came from one of them. The
  // assertion on `created_at` below rests on that.
  if (!actor) return null;
  return {
    threadId,
    inputId,
    actorId: actor.id,
    actorKind: actor.kind,
    mode: usageMode(accounted),
    sourceKind: actor.kind === "human" ? "human" : "system",
    submittedAt: (own ?? accounted)!.created_at,
  };
}

/**
 * An input without a request counts as a start.
 */
function usageMode(asked: ExecutionRequestRow | null): "start" | "steer" {
  return asked?.mode === "steer" ? "steer" : "start";
}
