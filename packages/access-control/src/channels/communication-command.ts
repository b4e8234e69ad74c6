import type { SqlDatabase } from "@quillmoor/sql/contract";
import { CollaborationError, codeError } from "../collaboration/core/fields.ts";
import type {
  ChannelChange,
  CollaborationService,
  CommunicationPacket,
  CommunicationRequest,
} from "../collaboration/core/types.ts";
import type { CommunicationMethod } from "./communication-method.ts";
import { directMethods } from "./methods-direct.ts";

/** A map, so that no name of a method reaches what every object inherits. */
const methods = new Map<string, CommunicationMethod>(Object.entries({ ...directMethods }));

/**
 * Runs one communication command in one transaction and answers it with all that the network side publishes after the
 * commit. A service runs one command at a time: whatever its channels announce meanwhile belongs to this one.
 */
export function communicationCommand(
  service: CollaborationService,
  database: SqlDatabase,
  request: CommunicationRequest,
): CommunicationPacket {
  const changes: ChannelChange[] = [];
  const stopListening = service.channels.onChange((change) => {
    changes.push(change);
  });
  try {
    const result = database.transaction(() => run(service, database, request));
    return { result: result ?? null, changes, createdActors: [] };
  } finally {
    stopListening();
  }
}

function run(
  service: CollaborationService,
  database: SqlDatabase,
  { context, method, params }: CommunicationRequest,
): unknown {
  if (!service.available || !service.actors.isCurrent(context)) {
    throw new CollaborationError(401, "actor_authentication_required");
  }
  if (!service.admittedActor(context.actorId)) throw new CollaborationError(403, "channel_denied");
  const answer = methods.get(method);
  if (!answer) throw codeError("method_not_found");
  return answer({ service, database, context }, params);
}
