import { type ConversationRef, encodeConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { ServerDatabaseHandle } from "@quillmoor/storage-node/types";
import type { Collaboration } from "../../collaboration/collaboration.ts";
import { MAX_RESOURCE } from "../../collaboration/core/access.ts";
import { storageCollaboration } from "../../collaboration/storage-collaboration.ts";
import { ActorStore } from "../../identity/actors/actor-store.ts";
import type { ThreadSpaceAccess } from "../../identity/permissions/thread-access.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import { spaceOfThread, spaceRole } from "../../spaces/space-queries.ts";
import type {
  ExternalConversationInput,
  ExternalConversationOutcome,
} from "../client/orchestration-runtime-contract.ts";

const ACTIONS = ["conversation.read", "message.send", "execution.queue"];

/** Sends into a conversation from outside, or tells how far an earlier send got. A refusal is an answer, no failure. */
export async function externalConversation(
  source: ServerDatabaseHandle,
  input: ExternalConversationInput,
): Promise<ExternalConversationOutcome> {
  if (typeof input.namespace !== "string" || !/^[a-z][a-z0-9.-]{0,47}$/.test(input.namespace)) {
    throw new Error("Invalid external channel namespace");
  }
  await using resources = new AsyncDisposableStack();
  const actors = new ActorStore(source, Date.now, { permissionProjection: false });
  resources.defer(() => actors.close());
  const service = storageCollaboration(source, resources, {
    actors,
    scope: { serverId: input.ref.serverId, hostId: input.hostId },
    spaces: membersOnly(source.database),
  });
  return source.database.transaction(() => answer(service, input));
}

/** From outside, a conversation is open to the members of its space alone. */
function membersOnly(database: SqlDatabase): ThreadSpaceAccess {
  return {
    allows: (actorId, serverId, threadId) => {
      const spaceId = spaceOfThread(database, serverId, threadId);
      return spaceId !== null && actorId !== undefined && spaceRole(database, spaceId, actorId) !== null;
    },
  };
}

function answer(service: Collaboration, input: ExternalConversationInput): ExternalConversationOutcome {
  const context = service.actors.authenticateSession(input.bearer);
  if (!context || context.actorId !== input.actorId) return { kind: "authentication" };
  const reference = encodeConversationRef(input.ref);
  if (!ACTIONS.every((action) => isGranted(service, context, input.ref, reference, action))) return { kind: "denied" };
  try {
    return task(service, context, input, reference);
  } catch (error) {
    // Caught inside the transaction, which has nothing to undo then; all else ends it.
    if (error instanceof CollaborationError && error.status === 404) return { kind: "missing" };
    if (error instanceof CollaborationError && error.status === 409) return { kind: "conflict" };
    throw error;
  }
}

/** Not even the owner of a conversation reaches it from outside without a grant on it. */
function isGranted(
  service: Collaboration,
  context: ActorContext,
  ref: ConversationRef,
  reference: string,
  action: string,
): boolean {
  return (
    reference.length <= MAX_RESOURCE &&
    service.actors.can(context, reference, action) &&
    service.conversationAllowed(context, ref, action)
  );
}

function task(
  service: Collaboration,
  context: ActorContext,
  { namespace, operation }: ExternalConversationInput,
  reference: string,
): ExternalConversationOutcome {
  const prefix = `${namespace}:`;
  const id =
    operation.kind === "send"
      ? service.sendConversation(context, {
          reference,
          content: operation.content,
          // Made a text, a missing key would turn all sends that lack one into the same send.
          idempotencyKey: typeof operation.key === "string" ? prefix + operation.key : operation.key,
        }).requestId!
      : operation.id;
  const receipt = service.conversationDelivery(context, reference, id);
  if (!receipt.operationKey.startsWith(prefix)) return { kind: "missing" };
  return { kind: "task", receipt, binding: service.conversationDeliveryBinding(context, receipt) };
}
