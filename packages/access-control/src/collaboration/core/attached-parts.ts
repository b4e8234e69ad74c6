import type { ActorContext } from "@quillmoor/identity-core/types";
import type { Answer } from "../../ledger/execution-port.ts";
import type { AssistantGrant } from "../../ledger/input-origins.ts";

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
