import type { ActorContext } from "@quillmoor/identity-core/types";
import type { conversationCreationMethods } from "@quillmoor/storage-node/storage-methods/conversation-creations";
import type { OwnerCalls } from "@quillmoor/worker-owner/client";
import type { ChannelSyncPacket, ChannelSyncRequest } from "../../channels/channel-records.ts";
import type { CommunicationPacket, CommunicationRequest } from "../../commands/communication-packet.ts";
import type { AuthorityRow, Execution } from "../../ledger/authority-queries.ts";
import type { Answer } from "../../ledger/execution-port.ts";
import type { ExecutionStateChange } from "../../ledger/execution-state.ts";
import type { AssistantGrant } from "../../ledger/input-origins.ts";
import type { ThreadRelation } from "../../orchestration/threads/thread-relations.ts";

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

/** The storage of creation receipts, as the network side reaches it. */
export type CreationReceipts = OwnerCalls<ReturnType<typeof conversationCreationMethods>>;

export interface ConversationOwner {
  readonly serverId: string;
  readonly ownerActorId: string;
}

export type ReadConversationOwner = (threadId: string) => Promise<ConversationOwner | null>;

/** Watches over the threads that people opened to their assistants. */
export interface AssistantThreads {
  allowsInput(grant: AssistantGrant, threadId: string): boolean;
  /** Fails with code "assistant_authority_unavailable" when the grant cannot be judged now. */
  refreshInput(grant: AssistantGrant, threadId: string): Answer<void>;
  /** Forgets what it knows of a thread, or, without one, of a person's assistant. */
  invalidate(threadId: string | undefined, humanId?: string, botId?: string): void;
  command(context: ActorContext, method: string, params: unknown): Answer<unknown>;
}

/** Runs the personal assistants. Without a member the host cannot do it. */
export interface PersonalAssistantHost {
  state?(botId: string): unknown;
  wake?(botId?: string): void;
  environments?(context: ActorContext): Answer<unknown>;
  validateEnvironment?(environment: object, context: ActorContext): Answer<unknown>;
  memory?(botId: string, epoch: string, params: Record<string, unknown>, binding: unknown): Answer<unknown>;
  models?(): Answer<unknown>;
  validateModel?(selection: { readonly providerId: string; readonly modelId: string }): Answer<unknown>;
  desk?(
    botId: string,
    epoch: string,
    options: { readonly actorId?: string; readonly operations?: true },
  ): Answer<unknown>;
}

export interface CollaborationSpaces {
  command(context: ActorContext, command: Record<string, unknown>): Answer<unknown>;
}
