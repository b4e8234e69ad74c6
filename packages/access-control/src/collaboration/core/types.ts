import type { ChannelAttachment } from "@quillmoor/appserver-protocol/channel-attachments";
import type { ConversationInitialPermissionMode, ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext, ActorRecord, CredentialRow } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { conversationCreationMethods } from "@quillmoor/storage-node/storage-methods/conversation-creations";
import type { OwnerCalls } from "@quillmoor/worker-owner/client";
import type {
  ChannelImage,
  ChannelMember,
  ChannelMessageView,
  ChannelSummary,
} from "../../channels/channel-records.ts";
import type { NativeChannels } from "../../channels/native-channels.ts";
import type { ActorStore } from "../../identity/actor-store.ts";
import type { ThreadOrchestrationLedger } from "../../orchestration/orchestration-ledger.ts";
import type { ThreadRelation } from "../../orchestration/thread-relations.ts";
import type { AuthorityRow, Execution } from "./authority-queries.ts";
import type { ExecutionStateChange } from "./execution-state.ts";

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

/** A notice that a channel's state changed, announced in the writing transaction and published after it. */
export interface ChannelChange {
  readonly channelId: string;
  /** Whether the channel's entry in channel lists changed. */
  readonly directory?: boolean;
  /** The member whose own state changed. */
  readonly memberActorId?: string;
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

// Ledger rows, under their column names

export interface ActorMessageRow {
  readonly id: string;
  readonly seq: number;
  readonly channel_id: string;
  readonly author_id: string;
  readonly target_id: string;
  readonly content: string;
  readonly reply_to: string | null;
  readonly created_at: number;
  readonly target_kind: "actor" | "channel" | "conversation";
  readonly server_id: string | null;
  readonly source_ref: string | null;
  readonly delegation_id: string | null;
  readonly author_display_name: string | null;
}

export interface InboxRow extends ActorMessageRow {
  readonly delivery_state: "received" | "read";
  readonly read_at: number | null;
}

/** How far the hand-off of a request to the engine host got. */
export type ExecutionState =
  "accepted" | "transferring" | "queued" | "submitted" | "injected" | "rejected" | "cancelled" | "unknown";

export interface ExecutionRequestRow {
  readonly id: string;
  readonly requester_id: string;
  readonly requester_generation: number;
  readonly target_id: string;
  readonly target_generation: number;
  readonly binding_epoch: number;
  readonly thread_id: string;
  readonly mode: "queue" | "steer";
  readonly expected_turn_id: string | null;
  readonly state: ExecutionState;
  readonly queue_id: string | null;
  readonly turn_id: string | null;
  readonly reason: string | null;
  readonly created_at: number;
  readonly updated_at: number;
  readonly target_kind: "actor" | "conversation";
  readonly host_id: string | null;
  readonly server_id: string | null;
  readonly credential_id: string | null;
  readonly expires_at: number | null;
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

/** The authority under which an assistant sent an input: its credential and the profile as it then was. */
export interface AssistantGrant {
  readonly actor: ActorContext;
  readonly profile: string;
  readonly revision: number;
  readonly epoch: string;
}

/** Where an engine input came from, stored as JSON in this order of members. */
export interface InputOrigin {
  readonly kind: "user" | "agent" | "system" | "parent_system_notice";
  readonly clientMessageId: string;
  readonly authorActorId: string | null;
  readonly delegatorActorId: string | null;
  readonly delegationId: string | null;
  readonly senderConversation: ConversationRef | null;
  readonly senderTurnId: string | null;
  readonly operationId: string | null;
  readonly replyExpectation: string;
  readonly delegationRevision: number;
  readonly usageSourceKind: "human" | "system";
  readonly createdAtMs: number;
  readonly userInputExcerpt?: string;
  readonly assistantGrant?: AssistantGrant;
  readonly childBatchSize?: number;
}

// The engine host

/** The engine thread that a session actor runs in. Each new binding of the actor raises the epoch. */
export interface RunBinding {
  readonly actorId: string;
  readonly hostId: string;
  readonly threadId: string;
  readonly epoch: number;
}

/** Where one execution request runs. For a conversation the "actor" is its reference as text, and the epoch 0. */
export interface ExecutionBinding extends RunBinding {
  readonly mode: "queue" | "steer";
  /** Only for requests to a conversation. */
  readonly serverId?: string;
}

/** What the engine host holds for one request. */
export interface ExecutionReceipt {
  /** The queue id of the input. */
  readonly id: string;
  readonly state: "queued" | "dispatching" | "delivered" | "steering" | "discarded" | "unknown";
  /** "unknown" when the host delivered the input without naming the turn. */
  readonly targetTurnId?: string;
}

/**
 * The engine host, outside this system. Its failures may carry `code` and `status`.
 *
 * No call of it is bounded in time here: the host bounds its own. One that never settles holds up every delivery,
 * cancellation and turn start behind it, and the closing of the service.
 */
export interface ExecutionPort {
  /** The host of threads that are bound to session actors. */
  readonly hostId: string;
  /** The server that the host serves by default. */
  readonly serverId?: string;
  owns?(serverId: string): boolean | null | undefined;
  hostForServer?(serverId: string): string | null | undefined;
  serverForThread?(threadId: string): string | null | undefined;

  /** Settles when the thread may be bound, and fails when it may not. */
  validate(binding: RunBinding): Answer<void>;
  receipt(binding: ExecutionBinding, requestId: string): Answer<ExecutionReceipt | null>;
  /** Hands the input over; null when the host did not take it. `allowed` tells anew whether it still may. */
  add(
    binding: ExecutionBinding,
    requestId: string,
    input: string,
    allowed: () => boolean,
  ): Answer<ExecutionReceipt | null>;
  steer(binding: ExecutionBinding, requestId: string, queueId: string, expectedTurnId: string): Answer<void>;
  /** Whether the queued input was withdrawn. */
  cancel(binding: ExecutionBinding, requestId: string, queueId: string): Answer<boolean>;

  directory?(): ConversationDirectory;
  metadata?(ref: ConversationRef): Answer<unknown>;
  discoverMetadata?(options: MetadataDiscovery): Answer<ConversationListing>;
  read?(ref: ConversationRef, cursor: string | null): Answer<unknown>;
  readBounded?(ref: ConversationRef, cursor: string | null): Answer<unknown>;
  readTail?(ref: ConversationRef, turns: number): Answer<unknown>;
  projects?(serverId: string, cursor: string | null, submission: TrustedSubmission): Answer<unknown>;
  models?(serverId: string, cursor: string | null, submission: TrustedSubmission): Answer<unknown>;
  options?(ref: ConversationRef, submission: TrustedSubmission): Answer<unknown>;
  setArchived?(ref: ConversationRef, action: "archive" | "unarchive", submission: TrustedSubmission): Answer<unknown>;
  create?(
    target: ConversationCreationTarget,
    firstMessage: string,
    operationKey: string,
    submission: TrustedSubmission,
    allocated?: (ref: ConversationRef) => Promise<void>,
  ): Answer<ConversationCreationResult>;
  discover?(search: string, cursor: string | null, suggestions?: ConversationSuggestions): Answer<ConversationListing>;
}

export type Answer<Value> = Value | Promise<Value>;

export interface ConversationDirectory {
  readonly servers: readonly ConversationServer[];
  readonly [other: string]: unknown;
}

export interface ConversationServer {
  readonly serverId: string;
  readonly capabilities: Readonly<Record<string, unknown>>;
  readonly [other: string]: unknown;
}

export interface ConversationListing {
  readonly conversations: readonly { readonly ref: ConversationRef; readonly [other: string]: unknown }[];
  readonly nextCursor?: string | null;
  readonly [other: string]: unknown;
}

export interface MetadataDiscovery {
  readonly serverId: string;
  readonly cursor: string | null;
  readonly includeTitle: boolean;
  readonly projectId?: string;
  readonly cwd?: string;
}

export interface ConversationSuggestions {
  readonly limit: number;
  readonly sourceThreadId?: string;
}

export interface ConversationCreationTarget {
  readonly serverId: string;
  readonly projectId?: string;
  readonly cwd?: string;
  readonly initialPermissionMode?: ConversationInitialPermissionMode;
}

export interface ConversationCreationResult {
  readonly operationKey: string;
  readonly ref: ConversationRef | null;
  readonly creationState: "created" | "unknown" | "rejected";
  readonly firstMessageState: "submitted" | "unknown" | "rejected";
  /** Only in the lookup of a rejected creation. */
  readonly rejectionCode?: string;
}

/** What a transport says about the call that it passes on. Its other members reach the engine host unchanged. */
export interface CollaborationSubmission {
  readonly sender?: unknown;
  readonly validUntil?: number;
  readonly resourceOwner?: ResourceOwner;
  readonly [other: string]: unknown;
}

export interface ResourceOwner {
  readonly id: string;
  /** Throws when the caller's resource is no longer current. */
  assertCurrent(): void;
}

/** A submission as the engine host gets it: who calls is this service's word, never the caller's. */
export interface TrustedSubmission extends CollaborationSubmission {
  readonly sender: unknown;
  readonly actorContext: ActorContext;
  readonly resourceOwner: ResourceOwner & {
    /** For archiving: settles with the check that the host calls just before it writes. */
    authorizeWrite?(): Promise<() => void>;
  };
}

/** The storage of creation receipts, as the network side reaches it. */
export type CreationReceipts = OwnerCalls<ReturnType<typeof conversationCreationMethods>>;

export interface ConversationOwner {
  readonly serverId: string;
  readonly ownerActorId: string;
}

export type ReadConversationOwner = (threadId: string) => Promise<ConversationOwner | null>;

// Crew rules

/** Stands in for the "message.send" permission of one send that crew routing has decided on. */
export interface CrewPass {
  allows(targetActorId: string, action: string): boolean;
}

export interface CrewRoute {
  readonly pass: CrewPass;
  /** The open work of the recipient under which the message is filed. */
  readonly recipientWorkId: string | null;
}

/** Who may reach whom inside the collaboration spaces. It checks whatever clients hand in. */
export interface AttachedCrewContact {
  /** Whether the database holds spaces at all. */
  readonly hasSpaces: boolean;
  /** Null when crew rules have no say. */
  decide(context: ActorContext, targetActorId: string, action: string): boolean | null;
  botSpace(actorId: string): string | null;
  phonebook(context: ActorContext, botId: unknown): unknown;
  view(context: ActorContext, botId: unknown): unknown;
  teams(context: ActorContext): unknown;
  setPhonebook(context: ActorContext, botId: unknown, actorId: unknown, present: unknown): unknown;
}

/** The work that bots of a space do for its members. It checks whatever clients hand in. */
export interface AttachedCrewWork {
  open(context: ActorContext, assigneeId: string, messageId: string, parentWorkId?: unknown): string;
  openForDirect(context: ActorContext, targetActorId: string, messageId: string): void;
  /** Whether crew work took the message over. */
  openForGroupMention(context: ActorContext, targetActorId: string, messageId: string): boolean;
  answerOpenQuestion(context: ActorContext, botId: string, messageId: string, replyTo: string | null): boolean;
  start(context: ActorContext): unknown;
  finish(context: ActorContext, workId: unknown): unknown;
  view(context: ActorContext, workId: unknown): unknown;
  list(context: ActorContext): unknown;
  replies(context: ActorContext, after: unknown): unknown;
  inbox(context: ActorContext): unknown;
  attachmentChunk(context: ActorContext, workId: unknown, offset?: unknown): unknown;
  deskAuthority(context: ActorContext, botId: unknown): unknown;
  route(context: ActorContext, workId: string, targetActorId: string): CrewRoute;
  file(
    messageId: string,
    recipientId: string,
    workId: string,
    fromWorkId: string,
    asks?: boolean,
    answers?: string | null,
  ): void;
  originChannelMessage(workId: string): { readonly channelId: string; readonly messageId: string } | null;
  forMessage(messageId: string): string | null;
  ownsMessage(messageId: string): boolean;
}

// Parts that the host of the network side attaches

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

// The storage behind the network side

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
