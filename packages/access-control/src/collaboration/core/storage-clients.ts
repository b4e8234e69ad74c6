import type { ChannelSyncPacket, ChannelSyncRequest } from "../../channels/channel-records.ts";
import type { CommunicationPacket, CommunicationRequest } from "../../commands/communication-packet.ts";
import type { AuthorityRow, Execution } from "../../ledger/authority-queries.ts";
import type { ExecutionStateChange } from "../../ledger/execution-state.ts";
import { isOrchestrationRuntimeService } from "../../orchestration/client/orchestration-runtime-client.ts";
import { openOrchestrationRuntimeCompanion } from "../../orchestration/client/orchestration-runtime-companion.ts";
import type { ThreadRelation } from "../../orchestration/threads/thread-relations.ts";
import type { CollaborationCore } from "./core.ts";

/** What the service asks of the serial writer of the server database. */
export interface ExecutionStorage {
  /** Settles when the storage takes requests. */
  start(): Promise<void>;
  close(): Promise<void>;
  communicate(request: CommunicationRequest): Promise<CommunicationPacket>;
  synchronizeChannels(request: ChannelSyncRequest): Promise<ChannelSyncPacket>;
  personalAssistantAssignments(after: string): Promise<unknown>;
  recordAssistantThreadAllocation(allocation: unknown): Promise<unknown>;
  assistantAdmissions(): Promise<unknown>;
  updateExecution(change: ExecutionStateChange): Promise<void>;
  admission?(threadId: string, inputId: string): Promise<AuthorityRow | null>;
  executionAuthority?(
    threadId: string,
    execution: Execution,
  ): Promise<(AuthorityRow & { readonly execution_relation: ThreadRelation | null }) | null>;
}

/** The storage that runs communication commands, if there is one. */
export function communicationStorage(core: CollaborationCore): ExecutionStorage | undefined {
  const given = core.storage.execution;
  return isOrchestrationRuntimeService(given) ? given : companion(core);
}

/** The storage that writes how requests fare. */
export async function runtimeStorage(core: CollaborationCore): Promise<ExecutionStorage> {
  core.storage.execution ??= companion(core);
  if (!core.storage.execution) throw new Error("Execution polling requires file-backed Worker storage");
  await core.storage.execution.start();
  return core.storage.execution;
}

/** The one client that the service opens for itself. Each is a writer of its own on the file, so there is no second. */
function companion(core: CollaborationCore): ExecutionStorage | undefined {
  if (!core.storage.owned && core.location !== undefined && !core.closed) {
    core.storage.owned = openOrchestrationRuntimeCompanion(core.location);
  }
  return core.storage.owned;
}
