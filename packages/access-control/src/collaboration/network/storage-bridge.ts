import type { ActorContext, ActorRecord } from "@quillmoor/identity-core/types";
import type { ChannelSyncPacket, ChannelSyncRequest } from "../../channels/channel-records.ts";
import { callExtensionHook } from "../../channels/communication-extension.ts";
import { channelSyncCommand } from "../../channels/connections/native-channel-sync.ts";
import type { CommunicationPacket, CommunicationRequest } from "../../commands/communication-packet.ts";
import { CollaborationError } from "../../ledger/fields.ts";
import { hostOf } from "../core/access.ts";
import type { CollaborationCore } from "../core/core.ts";
import { communicationStorage } from "../core/storage-clients.ts";

/**
 * Runs one command in the storage and makes known here what it committed. A caller who was signed out meanwhile is
 * refused the answer, though the command has done its work.
 */
export async function communicate(
  core: CollaborationCore,
  context: ActorContext,
  method: string,
  params: unknown,
): Promise<unknown> {
  assertCaller(core, context);
  const packet = await execute(core, { context, method, params, ...executionScope(core, method) });
  if (packet.personalReadGuard) {
    await communicate(core, context, "personal-assistant/check-groups", packet.personalReadGuard);
  }
  publishActors(core, method, packet);
  if (core.managedStorage) publishChanges(core, packet);
  if (ENDS_MEMBERSHIPS.has(method)) core.startPass();
  assertCaller(core, context);
  return packet.result;
}

/** What their members asked for in the group may not be handed over any more. */
const ENDS_MEMBERSHIPS: ReadonlySet<string> = new Set([
  "quillmoor/channels/group/leave",
  "quillmoor/channels/group/dissolve",
  "quillmoor/channels/group/member/set",
]);

export function assertCaller(core: CollaborationCore, context: ActorContext): void {
  if (core.closed || !core.actors.isCurrent(context)) {
    throw new CollaborationError(401, "actor_authentication_required");
  }
  if (!core.admittedActor(context.actorId)) throw new CollaborationError(403, "actor_action_denied");
}

/** Assistants work in conversations, whose permissions the storage can check only for a server that it is told. */
function executionScope(core: CollaborationCore, method: string): Pick<CommunicationRequest, "executionScope"> {
  const serverId = core.port?.serverId;
  if (serverId === undefined || !method.startsWith("assistant-thread/")) return {};
  return { executionScope: { serverId, hostId: hostOf(core, serverId) } };
}

async function execute(core: CollaborationCore, request: CommunicationRequest): Promise<CommunicationPacket> {
  if (!core.managedStorage) return core.runCommand(request);
  const storage = communicationStorage(core);
  if (!storage) throw new CollaborationError(503, "communication_storage_unavailable");
  const { context } = request;
  try {
    return await core.storageQueue.run(context.actorId, () => {
      // It may have waited for long.
      assertCaller(core, context);
      return storage.communicate(request);
    });
  } catch (error) {
    throw communicationFailure(error);
  }
}

/** Refusals arrive without their class, so their fields tell them from other failures. */
function communicationFailure(error: unknown): unknown {
  const { status, code, message } = Object(error);
  if (status && code) return new CollaborationError(status, code);
  if (message === "invalid_input" || code === "invalid_inbox_cursor") {
    return new CollaborationError(400, code || "invalid_input");
  }
  return error;
}

/** The registry of this side has read its permissions before the command. */
function publishActors({ actors }: CollaborationCore, method: string, packet: CommunicationPacket): void {
  for (const actor of packet.createdActors) actors.acceptCreatedSession(actor);
  if (method === "quillmoor/personal-assistant/bots/update") {
    const { assistant } = packet.result as { assistant: UpdatedAssistant | null };
    if (assistant) actors.acceptSessionPresentation(assistant.actorId, assistant.name, assistant.configRevision);
  }
  if (packet.createdCredential) actors.acceptCreatedCredential(packet.createdCredential);
  for (const credentialId of packet.retiredCredentials ?? []) actors.acceptRetiredCredential(credentialId);
  if (packet.changedGrants) actors.ownerCommitted();
}

interface UpdatedAssistant {
  readonly actorId: string;
  readonly name: string;
  readonly configRevision: number;
}

function publishChanges(core: CollaborationCore, { changes }: Pick<ChannelSyncPacket, "changes">): void {
  for (const change of changes) core.channels.changed(change);
}

export async function synchronizeChannels(core: CollaborationCore, request: ChannelSyncRequest): Promise<unknown> {
  if (core.closed) throw new Error("channel_sync_closed");
  const taken = callExtensionHook("synchronizeOwner", core.service, request);
  if (taken) return taken.result;
  const packet = await synchronize(core, request);
  if (request.method === "reserveHuman") core.actors.acceptReservedHuman(packet.result as ActorRecord);
  publishChanges(core, packet);
  return packet.result;
}

async function synchronize(core: CollaborationCore, request: ChannelSyncRequest): Promise<ChannelSyncPacket> {
  if (!core.managedStorage) return channelSyncCommand(core.service, core.database, request);
  const storage = communicationStorage(core);
  if (!storage) throw new Error("communication_storage_unavailable");
  return core.storageQueue.run("outside connection", () => storage.synchronizeChannels(request));
}

export async function syncInbox(
  core: CollaborationCore,
  context: ActorContext,
  cursor: string | undefined,
  limit: number,
): Promise<unknown> {
  return communicate(core, context, "inbox/sync", { cursor, limit });
}
