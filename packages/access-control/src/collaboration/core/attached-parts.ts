import type { ActorContext } from "@quillmoor/identity-core/types";
import type { Answer } from "../../ledger/execution-port.ts";

// By the host of the network side

/** Watches over the threads that people opened to their assistants. */
export interface AssistantThreads {
  allowsInput(grant: AssistantGrant, threadId: string): boolean;
  /** Fails with code "assistant_authority_unavailable" when the grant cannot be judged now. */
  refreshInput(grant: AssistantGrant, threadId: string): Answer<void>;
  /** Forgets what it knows of a thread, or, without one, of a person's assistant. */
  invalidate(threadId: string | undefined, humanId?: string, botId?: string): void;
  command(context: ActorContext, method: string, params: unknown): Answer<unknown>;
}

/** The authority under which an assistant sent an input: its credential and the profile as it then was. */
export interface AssistantGrant {
  readonly actor: ActorContext;
  readonly profile: string;
  readonly revision: number;
  readonly epoch: string;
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

// Crew rules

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

export interface CrewRoute {
  readonly pass: CrewPass;
  /** The open work of the recipient under which the message is filed. */
  readonly recipientWorkId: string | null;
}

/** Stands in for the "message.send" permission of one send that crew routing has decided on. */
export interface CrewPass {
  allows(targetActorId: string, action: string): boolean;
}
