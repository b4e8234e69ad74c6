import type { SqlDatabase } from "@quillmoor/sql/contract";
import { readTransaction } from "@quillmoor/sql/read-transaction";
import { AssistantThreadStore } from "../assistants/assistant-thread-store.ts";
import { PERSONAL_ASSISTANT_PREFIX } from "../assistants/personal-assistant-methods.ts";
import { PersonalAssistants } from "../assistants/personal-assistants.ts";
import type { ChannelChange } from "../channels/channel-records.ts";
import { callExtensionHook, communicationExtension } from "../channels/communication-extension.ts";
import type { Collaboration } from "../collaboration/collaboration.ts";
import { CollaborationError, plainError } from "../ledger/fields.ts";
import type { CommunicationMethod, Published } from "./communication-method.ts";
import type { CommunicationPacket, CommunicationRequest } from "./communication-packet.ts";
import { assistantMethods, personalAssistantCommand } from "./methods-assistant.ts";
import { channelMethods } from "./methods-channels.ts";
import { crewMethods } from "./methods-crew.ts";
import { directMethods } from "./methods-direct.ts";

const ASSISTANT_THREAD_PREFIX = "assistant-thread/";

/** A map, so that no name of a method reaches what every object inherits. */
const methods = new Map<string, CommunicationMethod>(
  Object.entries({ ...directMethods, ...channelMethods, ...crewMethods, ...assistantMethods }),
);

/**
 * Runs one communication command in one transaction and answers it with all that the network side publishes after the
 * commit. A service runs one command at a time: whatever its channels announce meanwhile belongs to this one.
 */
export function communicationCommand(
  service: Collaboration,
  database: SqlDatabase,
  request: CommunicationRequest,
): CommunicationPacket {
  const changes: ChannelChange[] = [];
  const published: Published = { createdActors: [] };
  const stopListening = service.channels.onChange((change) => {
    changes.push(change);
  });
  try {
    const answer = () => run(service, database, request, published);
    const result = runsBesideWriters(request) ? readTransaction(database, answer) : database.transaction(answer);
    // Also when an extension has answered.
    if (methods.get(request.method)?.changesGrants) published.changedGrants = true;
    return { ...withoutRetiredCredentials(result ?? null), changes, ...published };
  } finally {
    stopListening();
  }
}

/** An extension may write on the way to any answer. */
function runsBesideWriters({ method }: CommunicationRequest): boolean {
  return methods.get(method)?.onlyReads === true && !communicationExtension();
}

function run(
  service: Collaboration,
  database: SqlDatabase,
  { context, method, params }: CommunicationRequest,
  published: Published,
): unknown {
  if (!service.available || !service.actors.isCurrent(context)) {
    throw new CollaborationError(401, "actor_authentication_required");
  }
  if (!service.admittedActor(context.actorId)) throw new CollaborationError(403, "channel_denied");
  if (method.startsWith(ASSISTANT_THREAD_PREFIX)) {
    const operation = method.slice(ASSISTANT_THREAD_PREFIX.length);
    return new AssistantThreadStore(service, database).command(context, operation, params);
  }

  const assistants = new PersonalAssistants(service, database);
  const taken = callExtensionHook("command", service, database, assistants, context, method, params);
  if (taken) {
    if (taken.personalReadGuard) published.personalReadGuard = taken.personalReadGuard;
    return taken.result;
  }
  const command = { service, database, context, assistants, published };
  if (method.startsWith(PERSONAL_ASSISTANT_PREFIX)) return personalAssistantCommand(command, method, params);
  const answer = methods.get(method);
  if (!answer) throw plainError("method_not_found");
  return answer(command, params);
}

/** Credentials that a command revoked are the network side's to forget, and no part of what its caller sees. */
function withoutRetiredCredentials(result: unknown): Pick<CommunicationPacket, "result" | "retiredCredentials"> {
  const retired = (result as { retiredCredentials?: unknown } | null)?.retiredCredentials;
  if (!Array.isArray(retired)) return { result };
  const { retiredCredentials, ...rest } = result as { retiredCredentials: readonly string[] };
  return { result: rest, retiredCredentials };
}
