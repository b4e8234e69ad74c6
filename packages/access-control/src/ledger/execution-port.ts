import type { ConversationInitialPermissionMode, ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";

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

// Where requests run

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

// Conversations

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

// On whose behalf the host is called

/** What a transport says about the call that it passes on. Its other members reach the engine host unchanged. */
export interface CollaborationSubmission {
  readonly sender?: unknown;
  readonly validUntil?: number;
  readonly resourceOwner?: ResourceOwner;
  readonly [other: string]: unknown;
}

interface ResourceOwner {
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
