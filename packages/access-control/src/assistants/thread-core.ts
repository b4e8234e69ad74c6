import { type ConversationRef, parseConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import type { ExecutionBinding } from "../ledger/execution-port.ts";
import { codedError } from "../ledger/fields.ts";
import { insertAudit } from "../ledger/ledger-writes.ts";
import type { ConversationDeliveryReceipt, ConversationLookup, ExecutionIntent, SendResult } from "../ledger/sends.ts";
import type { ThreadOrchestrationLedger } from "../orchestration/threads/orchestration-ledger.ts";
import type { AssistantService } from "./assistant-core.ts";
import { PersonalAssistants } from "./personal-assistants.ts";

/** What the rooms of the assistants' threads share: all else is in the database. */
export class AssistantThreadCore extends SqlAccess {
  readonly service: AssistantThreadService;
  readonly assistants: PersonalAssistants;

  constructor(service: AssistantThreadService, database: SqlDatabase) {
    super(database);
    this.service = service;
    this.assistants = new PersonalAssistants(service, database);
  }

  audit(word: string, actorId: string, resourceId: string): void {
    const action = `assistant-thread.${word}`;
    insertAudit(this.database, { action, actorId, resourceId, detail: {}, at: this.service.now() });
  }
}

/** What the assistants' threads need of the collaboration service, besides what the assistants do. */
export interface AssistantThreadService extends AssistantService {
  readonly orchestration: ThreadOrchestrationLedger;
  conversationAllowed(context: ActorContext, ref: ConversationRef, action: string): boolean;
  sendAssistantThread(context: ActorContext, send: AssistantThreadSend): SendResult;
  lookupConversation(context: ActorContext, reference: unknown, operationKey: string): ConversationLookup;
  conversationDeliveryBinding(context: ActorContext, receipt: ConversationDeliveryReceipt): ExecutionBinding;
}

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

// Rows leave under their column names

/** What an owner lets one assistant do from one of their conversations. It counts in the epoch of its last saving. */
export interface ThreadProfileRow {
  readonly bot_id: string;
  readonly id: string;
  readonly epoch: string;
  readonly revision: number;
  /** The text of the conversation. */
  readonly source: string;
  /** JSON text. */
  readonly settings: string;
  readonly enabled: 0 | 1;
}

/** One thing that an assistant asked for: to start a thread, or to tell one that it started something. */
export interface ThreadOperationRow {
  readonly id: string;
  readonly bot_id: string;
  readonly epoch: string;
  readonly request_key: string;
  readonly fingerprint: string;
  readonly command: string;
  /** JSON text. */
  readonly args: string;
  readonly work_id: string | null;
  readonly profile_id: string;
  readonly profile_revision: number;
  readonly state: string;
  /** The text of the operation's thread, once there is one. */
  readonly reference: string | null;
  /** JSON text. */
  readonly result: string | null;
  readonly created_at: number;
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

export interface ProfileGuard extends AssistantThreadGuard {
  readonly profile: ThreadProfileRow;
}

// What comes in

export type Params = Readonly<Record<string, unknown>>;

export function fail(code = "assistant_thread_denied", status = 403): never {
  throw codedError(code, status);
}

export function invalidArgument(): never {
  fail("invalid_thread_argument", 400);
}

export function threadText(value: unknown, max = 256): string {
  return isText(value, { max, blank: false, controls: "no C0 but tab, LF and CR" }) ? value : invalidArgument();
}

export function threadRecord(value: unknown): Params {
  return isRecord(value) ? value : invalidArgument();
}

export function jsonText(value: unknown): string {
  return JSON.stringify(value) ?? invalidArgument();
}

/** Whose thread the source conversation is, where that is known. */
export function sourceOwner({ service }: AssistantThreadCore, source: string): string | null {
  const reference = parseConversationRef(source);
  return (reference && service.orchestration.relation(reference.threadId)?.ownerActorId) ?? null;
}
