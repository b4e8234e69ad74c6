import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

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

/** The authority under which an assistant sent an input: its credential and the profile as it then was. */
export interface AssistantGrant {
  readonly actor: ActorContext;
  readonly profile: string;
  readonly revision: number;
  readonly epoch: string;
}

export const ACTOR_INPUT_PREFIX = "actor-input:";

/** The id under which the engine host knows the input of an execution request. */
export function inputIdOf(requestId: string): string {
  return ACTOR_INPUT_PREFIX + requestId;
}

/** The execution request behind an engine input; null for inputs that come from elsewhere. */
export function requestIdOf(inputId: string): string | null {
  return inputId.startsWith(ACTOR_INPUT_PREFIX) ? inputId.slice(ACTOR_INPUT_PREFIX.length) : null;
}

type GivenOrigin = Partial<InputOrigin> &
  Pick<InputOrigin, "kind" | "clientMessageId" | "delegationRevision" | "usageSourceKind" | "createdAtMs">;

/** An origin that says of all other members that there is nobody and nothing. */
export function originWith(given: GivenOrigin): InputOrigin {
  const { kind, clientMessageId, ...others } = given;
  return {
    kind,
    clientMessageId,
    authorActorId: null,
    delegatorActorId: null,
    delegationId: null,
    senderConversation: null,
    senderTurnId: null,
    operationId: null,
    replyExpectation: "none",
    ...others,
  };
}

export function recordInputOrigin(database: SqlDatabase, threadId: string, inputId: string, origin: InputOrigin): void {
  preparedOnce(
    database,
    `INSERT INTO quillmoor_input_origins (thread_id, input_id, origin_json) VALUES (?, ?, ?)
     ON CONFLICT (thread_id, input_id) DO UPDATE SET origin_json = excluded.origin_json`,
  ).run(threadId, inputId, JSON.stringify(origin));
}

export function inputOrigin(database: SqlDatabase, threadId: string, inputId: string): InputOrigin | null {
  const row = preparedOnce<{ origin: string }>(
    database,
    "SELECT origin_json AS origin FROM quillmoor_input_origins WHERE thread_id = ? AND input_id = ?",
  ).get(threadId, inputId);
  return row ? JSON.parse(row.origin) : null;
}
