import type { HumanReservation } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { plainError } from "../../ledger/fields.ts";
import type { ChannelSyncPacket, ChannelSyncRequest } from "../channel-records.ts";
import { type ChannelService, callExtensionHook } from "../communication-extension.ts";
import { imageReady, pendingImage } from "./arrival-images.ts";
import { externalHistory, ingest, received } from "./channel-arrivals.ts";
import { attachmentChunk, attribution, check, claim, settle } from "./channel-deliveries.ts";
import { addSource, configure, deactivate, retireSource } from "./channel-sources.ts";
import { ConnectionCommand } from "./connection-command.ts";

const commands = new Map<string, (command: ConnectionCommand) => unknown>(
  Object.entries({
    connectionCapabilities: () => ({ version: 1 }),
    // The registry checks the reservation.
    reserveHuman: ({ service, params }) => service.actors.reserveHuman(params.reservation as HumanReservation),
    configure,
    addSource,
    retireSource,
    deactivate,
    externalHistory,
    received,
    ingest,
    claim,
    attachmentChunk,
    check,
    settle,
    attribution,
    pendingImage,
    imageReady,
  }),
);

/**
 * The one entry of outside messaging connections, which mirror groups into conversations of other services. It trusts
 * its caller: no communication method leads here. Runs one command in one transaction; the caller publishes the
 * changes after it.
 */
export function channelSyncCommand(
  service: ChannelService,
  database: SqlDatabase,
  request: ChannelSyncRequest,
): ChannelSyncPacket {
  return database.transaction(() => {
    const taken = callExtensionHook("synchronize", service, database, request);
    if (taken) return { result: taken.result, changes: taken.changes };
    const run = commands.get(request.method);
    if (!run) throw plainError("unsupported_channel_sync_command");
    const command = new ConnectionCommand(service, database, request.params);
    const result = run(command) ?? null;
    return { result, changes: command.changes };
  });
}
