import type { ChannelAttachment } from "@quillmoor/appserver-protocol/channel-attachments";
import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext, ActorRecord, CredentialRow } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { conversationCreationMethods } from "@quillmoor/storage-node/storage-methods/conversation-creations";
import type { OwnerCalls } from "@quillmoor/worker-owner/client";
import type {
  ChannelChange,
  ChannelImage,
  ChannelMember,
  ChannelMessageView,
  ChannelSummary,
} from "../../channels/channel-records.ts";
import type { NativeChannels } from "../../channels/native-channels.ts";
import type { ActorStore } from "../../identity/actors/actor-store.ts";
import type { AuthorityRow, Execution } from "../../ledger/authority-queries.ts";
import type { ExecutionBinding, RunBinding } from "../../ledger/execution-port.ts";
import type { ExecutionStateChange } from "../../ledger/execution-state.ts";
import type { InputOrigin } from "../../ledger/input-origins.ts";
import type { ActorMessageRow, ExecutionRequestRow, ExecutionState, InboxRow } from "../../ledger/ledger-rows.ts";
import type { ThreadOrchestrationLedger } from "../../orchestration/threads/orchestration-ledger.ts";
import type { ThreadRelation } from "../../orchestration/threads/thread-relations.ts";
import type { AttachedCrewContact, AttachedCrewWork, CrewPass } from "./attached-parts.ts";

/**
 * What channels, orchestration, assistants and crews use of the collaboration service. They take this type and never
 * import the class, which itself is built over them.
 */
export interface CollaborationService {
  /** True until the service begins to close. */
  readonly available: boolean;
  readonly database: SqlDatabase;
  readonly actors: ActorStore;
  readonly now: () => number;
  readonly channels: NativeChannels;
  readonly orchestration: ThreadOrchestrationLedger;
  /** Both fail with (503, "crew_unavailable") while no crew rules are attached. */
  readonly crew: AttachedCrewContact;
  readonly crewWork: AttachedCrewWork;

  admittedActor(actorId: string): boolean;
  attachCrew(contact: AttachedCrewContact, work: AttachedCrewWork): void;
  crewOwnsMessage(messageId: string): boolean;
  close(): Promise<void>;

  // Direct messages
  send(context: ActorContext, body: unknown, attachment?: ChannelAttachment, pass?: CrewPass): SendResult;
  request(context: ActorContext, body: unknown): SendResult;
  openChannelDirect(context: ActorContext, targetActorId: unknown): ChannelSummary;
  inbox(context: ActorContext, after: number, limit: number): InboxRow[];
  messages(context: ActorContext, peerActorId: string, after: number, limit: number): ActorMessageRow[];
  read(context: ActorContext, messageId: string): void;

  // Group channels
  createChannelGroup(
    context: ActorContext,
    title: unknown,
    members: unknown,
    key: unknown,
    onCreated?: (channelId: string, input: ChannelGroupInput) => void,
  ): ChannelSummary;
  setChannelListHidden(context: ActorContext, channelId: string, hidden: unknown, key: unknown): ChannelSummary;
  leaveChannelGroup(context: ActorContext, channelId: string, key: unknown): void;
  dissolveChannelGroup(
    context: ActorContext,
    channelId: string,
    expectedRevision: unknown,
    key: unknown,
  ): ChannelSummary;
  setChannelMember(context: ActorContext, channelId: string, actorId: unknown, present: unknown, key: unknown): void;
  renameChannelGroup(context: ActorContext, channelId: string, title: unknown, key: unknown): ChannelSummary;
  channelMembers(context: ActorContext, channelId: string): ChannelMemberView[];
  sendChannel(
    context: ActorContext,
    channelId: string,
    key: unknown,
    content: unknown,
    replyTo?: unknown,
    wakeActorIds?: unknown,
    image?: ChannelImage,
    mentions?: unknown,
  ): ChannelMessageView;
  sendAttachment(
    context: ActorContext,
    channelId: string,
    key: unknown,
    attachment: unknown,
    caption?: unknown,
  ): ChannelMessageView;
  channelDelivery(context: ActorContext, channelId: string, key: unknown): ChannelMessageView | null;

  // Crews
  crewDispatch(context: ActorContext, body: unknown): { messageId: string; workId: string; work: unknown };
  crewMessage(context: ActorContext, body: unknown): { messageId: string };

  // Conversations and execution requests
  binding(actorId: string): RunBinding | null;
  getRequest(context: ActorContext, requestId: string): ExecutionRequestView;
  conversationAllowed(context: ActorContext, ref: ConversationRef, action: string): boolean;
  sendConversation(
    context: ActorContext,
    body: unknown,
    source?: ConversationRef | null,
    delegationId?: string | null,
    countBudget?: boolean,
    automationRunKey?: string,
  ): SendResult;
  conversationDelivery(context: ActorContext, reference: unknown, requestId: string): ConversationDeliveryReceipt;
  conversationDeliveryBinding(context: ActorContext, receipt: ConversationDeliveryReceipt): ExecutionBinding;
  lookupConversation(context: ActorContext, reference: unknown, operationKey: string): ConversationLookup;
  sendAssistantThread(context: ActorContext, send: AssistantThreadSend): SendResult;
  recordInputOrigin(threadId: string, inputId: string, origin: InputOrigin): void;
  inputOrigin(threadId: string, inputId: string): InputOrigin | null;
}

// Communication commands

/** One communication command, on its way from the network side to the storage. */
export interface CommunicationRequest {
  readonly context: ActorContext;
  readonly method: string;
  readonly params: unknown;
  /** The engine host for which an assistant's thread command runs. */
  readonly executionScope?: { readonly serverId: string; readonly hostId: string };
}

/** What a communication command answers, with everything that the network side publishes once it has committed. */
export interface CommunicationPacket {
  readonly result: unknown;
  readonly changes: readonly ChannelChange[];
  readonly createdActors: readonly ActorRecord[];
  readonly createdCredential?: CredentialRow;
  /** Absent when the command revoked none. */
  readonly retiredCredentials?: readonly string[];
  readonly personalReadGuard?: PersonalReadGuard;
}

/** Under what an assistant read its owner's groups; the answer counts only while all of it still holds. */
export interface PersonalReadGuard {
  readonly epoch: string;
  readonly groups: readonly { readonly id: string; readonly epoch: string | null }[];
}

export type WakeHint = "no_permission" | "paused" | "private_dm_only" | "no_model" | "host_offline";

/** A member of a group, and whether a message of the caller could wake it. */
export interface ChannelMemberView extends ChannelMember {
  /** Whatever the communication extension says about mentions of this member. */
  readonly mentionDelivery?: unknown;
  readonly canWake: boolean;
  readonly wakeHint?: WakeHint;
}

export interface ChannelGroupInput {
  readonly title: string;
  readonly members: readonly string[];
}

export interface ExecutionRequestView extends ExecutionRequestRow {
  readonly reconciliation: ReceiptRetryStatus;
  readonly messageIds: readonly string[];
}

/** How reading the engine host's receipt of a request goes. Only "ready" stands alone. */
export interface ReceiptRetryStatus {
  readonly state: "ready" | "waiting" | "recovery_required";
  readonly reason?: "authority" | "protocol" | "unavailable";
  readonly failures?: number;
  readonly lastAttemptAt?: number;
  readonly nextAttemptAt?: number;
}

// Sends and their delivery

/** `replayed` tells that the caller's key had been used for the same send before, and nothing was written. */
export interface SendResult {
  readonly messageId: string | null;
  readonly requestId: string | null;
  readonly replayed: boolean;
}

export type ExecutionIntent = { readonly mode: "queue" } | { readonly mode: "steer"; readonly expectedTurnId: string };

export interface ConversationDeliveryReceipt {
  readonly ref: ConversationRef;
  readonly operationKey: string;
  readonly messageId: string;
  readonly requestId: string;
  readonly mode: "queue" | "steer";
  readonly deliveryState: ExecutionState;
  readonly targetTurnId: string | null;
  readonly observedAt: number;
  readonly taskOutcome: "unknown";
}

export type ConversationLookup =
  | { readonly found: true; readonly receipt: ConversationDeliveryReceipt }
  | {
      readonly found: false;
      readonly ref: ConversationRef;
      readonly operationKey: string;
      readonly deliveryState: "unknown";
      readonly observedAt: number;
      readonly taskOutcome: "unknown";
    };

/** What an assistant asks of a thread that its owner opened to it. */
export interface AssistantThreadSend {
  /** The assistant operation, under whose id the send is done once. */
  readonly id: string;
  readonly profile: string;
  readonly revision: number;
  readonly epoch: string;
  readonly reference: ConversationRef;
  readonly content: string;
  readonly execution?: ExecutionIntent;
}

/** The authority that an assistant has through a profile: it acts as its owner, for some seconds. */
export interface AssistantThreadGuard {
  readonly binding: unknown;
  readonly epoch: string;
  readonly expiresAt: number;
  readonly context: ActorContext;
  /** `source` is the text of the conversation that the owner opened. */
  readonly profile: { readonly id: string; readonly revision: number; readonly source: string };
  readonly sourceOwner: string | null;
}

// The storage behind the network side

/** The storage of creation receipts, as the network side reaches it. */
export type CreationReceipts = OwnerCalls<ReturnType<typeof conversationCreationMethods>>;

export interface ConversationOwner {
  readonly serverId: string;
  readonly ownerActorId: string;
}

export type ReadConversationOwner = (threadId: string) => Promise<ConversationOwner | null>;

export interface ChannelSyncRequest {
  readonly method: string;
  readonly params: unknown;
}

export interface ChannelSyncPacket {
  readonly result: unknown;
  readonly changes: readonly ChannelChange[];
}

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
