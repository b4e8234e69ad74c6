import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { AssistantAssignmentPage } from "../../assistants/assistant-records.ts";
import type { AssistantThreadAllocation } from "../../assistants/thread-allocations.ts";
import type { AssistantThreadGuard, ThreadOperationRow } from "../../assistants/thread-core.ts";
import type { ChannelSyncPacket, ChannelSyncRequest } from "../../channels/channel-records.ts";
import type { CommunicationPacket, CommunicationRequest } from "../../commands/communication-packet.ts";
import type { ThreadAccessPolicy } from "../../identity/permissions/thread-access.ts";
import type { AuthorityRow, Execution } from "../../ledger/authority-queries.ts";
import { AutomationError } from "../../ledger/automation-error.ts";
import type { ExecutionBinding } from "../../ledger/execution-port.ts";
import type { ExecutionStateChange } from "../../ledger/execution-state.ts";
import type { AssistantGrant } from "../../ledger/input-origins.ts";
import type { ConversationDeliveryReceipt } from "../../ledger/sends.ts";
import type { ParentNotification } from "../threads/parent-notices.ts";
import type { RuntimeSnapshot } from "../threads/runtime-views.ts";
import type { ThreadRelation } from "../threads/thread-relations.ts";
import type { WaitTicket } from "../threads/wait-tickets.ts";

/** Every operation of the orchestration storage. A worker also takes "close", which is none of them. */
export const METHODS = [
  "claimTitleWrite",
  "finishTitleWrite",
  "inheritChildCreator",
  "personalAssistantAssignments",
  "channelSync",
  "assistantAllocation",
  "assistantAdmissions",
  "communication",
  "externalConversation",
  "automation",
  "observe",
  "admission",
  "executionAuthority",
  "updateExecution",
  "targets",
  "work",
  "pendingAcks",
  "acknowledge",
] as const satisfies readonly (keyof OrchestrationOperations)[];

export type OrchestrationMethod = (typeof METHODS)[number];

/** What each operation takes and answers. */
interface OrchestrationOperations {
  claimTitleWrite: Operation<{ readonly operationId: string }, boolean>;
  finishTitleWrite: Operation<{ readonly toolCallKey: string; readonly result: unknown }>;
  inheritChildCreator: Operation<
    { readonly parent: ConversationRef; readonly child: ConversationRef },
    ThreadAccessPolicy
  >;
  personalAssistantAssignments: Operation<{ readonly after: string }, AssistantAssignmentPage>;
  channelSync: Operation<ChannelSyncRequest, ChannelSyncPacket>;
  assistantAllocation: Operation<AssistantThreadAllocation, ThreadOperationRow>;
  assistantAdmissions: Operation<Nothing, AssistantAdmission[]>;
  communication: Operation<CommunicationRequest, CommunicationPacket>;
  externalConversation: Operation<ExternalConversationInput, ExternalConversationOutcome>;
  automation: Operation<AutomationRequest, unknown>;
  observe: Operation<{ readonly snapshot: RuntimeSnapshot; readonly now: number }>;
  admission: Operation<{ readonly threadId: string; readonly inputId: string }, AuthorityRow | null>;
  executionAuthority: Operation<
    { readonly threadId: string; readonly execution: Execution },
    ExecutionAuthority | null
  >;
  updateExecution: Operation<ExecutionStateChange>;
  targets: Operation<{ readonly includeTerminal: boolean; readonly now: number }, string[]>;
  work: Operation<{ readonly now: number }, DueWork>;
  pendingAcks: Operation<Nothing, string[]>;
  acknowledge: Operation<{ readonly operationId: string }>;
}

interface Operation<Payload, Result = void> {
  readonly payload: Payload;
  readonly result: Result;
}

export type Payload<Method extends OrchestrationMethod> = OrchestrationOperations[Method]["payload"];
export type Result<Method extends OrchestrationMethod> = OrchestrationOperations[Method]["result"];

type Nothing = Record<string, never>;

interface AutomationRequest {
  readonly operation: string;
  readonly input: unknown;
  /** The time of the request: the automation ledger reads no clock of its own. */
  readonly now: number;
}

interface ExecutionAuthority extends AuthorityRow {
  readonly execution_relation: ThreadRelation | null;
}

interface DueWork {
  readonly waits: WaitTicket[];
  readonly notifications: ParentNotification[];
}

/** What an outside service asks in the name of a session actor whose credential it holds. */
export interface ExternalConversationInput {
  /** The service's own: its sends are found only under this name, and no other service replays them. */
  readonly namespace: string;
  readonly ref: ConversationRef;
  /** The host of the conversation's server. */
  readonly hostId: string;
  readonly actorId: string;
  readonly bearer: string;
  readonly operation:
    | { readonly kind: "send"; readonly content: string; readonly key: string }
    | { readonly kind: "lookup"; readonly id: string };
}

export type ExternalConversationOutcome =
  | { readonly kind: "authentication" | "denied" | "missing" | "conflict" }
  | { readonly kind: "task"; readonly receipt: ConversationDeliveryReceipt; readonly binding: ExecutionBinding };

/** An input that an assistant sent and that still waits for the engine, under a grant that holds. */
export interface AssistantAdmission {
  readonly threadId: string;
  readonly grant: AssistantGrant;
  readonly authority: AssistantThreadGuard;
  /** Whether a person writes in the thread themselves. */
  readonly takenOver: boolean;
}

/** How a client reaches the storage. */
export interface OrchestrationTransport {
  /** The most requests that one client may have unsettled at a time. */
  readonly capacity: number;
  /** Settles once: when the storage takes requests, or with the failure of its start. */
  readonly ready: Promise<void>;
  request(method: OrchestrationMethod, payload: unknown): Promise<unknown>;
  /** Settles when the storage behind the transport is released. */
  close(): Promise<void>;
}

/** What the worker program is started with. */
export interface OrchestrationWorkerData {
  /** The absolute path of the server database. */
  readonly path: string;
  /** Where the communication extension of the starting thread was loaded from. */
  readonly extensionModule: string | undefined;
}

export interface OrchestrationStorageRequest {
  readonly id: number;
  readonly method: OrchestrationMethod | "close";
  readonly payload: unknown;
}

export type OrchestrationStorageReply =
  | { readonly type: "ready" }
  | { readonly id: number; readonly result?: unknown }
  | { readonly id: number; readonly error: StorageFailure };

/** All of an error that leaves the worker. */
export interface StorageFailure {
  readonly message: string;
  readonly code?: unknown;
  readonly status?: unknown;
}

/** Refuses whatever isn't an operation. */
export function orchestrationRuntimeRequest(
  method: unknown,
  payload: unknown,
): { readonly method: OrchestrationMethod; readonly payload: unknown } {
  const known = METHODS.find((name) => name === method);
  if (known === undefined) throw new Error("Unsupported orchestration storage operation");
  return { method: known, payload };
}

/** The error that callers of the storage see. Applied to its own result it changes nothing. */
export function orchestrationRuntimeFailure(error: unknown): Error {
  const { message, code, status } = error as StorageFailure;
  if (typeof status === "number" && typeof code === "string") return new AutomationError(code, status);
  return error instanceof Error ? error : Object.assign(new Error(message), { code });
}
