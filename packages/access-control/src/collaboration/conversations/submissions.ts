import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationSubmission, TrustedSubmission } from "../../ledger/execution-port.ts";

/**
 * The submission as the engine host gets it. What the caller sent comes first, so that it can never stand in for the
 * context and the check that this service vouches for.
 */
export function trustedSubmission(
  context: ActorContext,
  submission: CollaborationSubmission | undefined,
  ownerPrefix: string,
  assertCurrent: () => void,
): TrustedSubmission {
  return {
    ...submission,
    sender: submission?.sender ?? null,
    actorContext: context,
    resourceOwner: { id: submission?.resourceOwner?.id ?? ownerPrefix + context.actorId, assertCurrent },
  };
}
