import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { FilePiece } from "../channels/channel-files.ts";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import type { CrewContact } from "./crew-contact.ts";
import { CrewCore } from "./crew-core.ts";
import type * as records from "./crew-records.ts";
import type { CrewRoute } from "./crew-records.ts";
import { deskAuthority } from "./desk-authority.ts";
import * as openings from "./opening-messages.ts";
import { chain } from "./work-chain.ts";
import * as messages from "./work-messages.ts";
import * as opening from "./work-opening.ts";
import * as views from "./work-views.ts";

/**
 * The work that bots do for the people of their space. A message to a bot opens it, bots hand it on within a budget,
 * and under it they ask and answer. Everything runs in the transaction of the command being served: a refusal fails
 * that command, and takes back the message that came with it. Bots are named by their actor ids.
 */
export class CrewWork {
  readonly #core: CrewCore;

  constructor(database: SqlDatabase, actors: ActorStore, crew: CrewContact, now: () => number) {
    this.#core = new CrewCore(database, actors, crew, now);
  }

  // How work begins and ends

  open(context: ActorContext, assigneeId: string, messageId: string, parentWorkId?: unknown): string {
    return opening.open(this.#core, context, assigneeId, messageId, parentWorkId);
  }

  openForDirect(context: ActorContext, targetActorId: string, messageId: string): void {
    opening.openForDirect(this.#core, context, targetActorId, messageId);
  }

  /** Whether crew work took the message over. */
  openForGroupMention(context: ActorContext, targetActorId: string, messageId: string): boolean {
    return opening.openForGroupMention(this.#core, context, targetActorId, messageId);
  }

  /** Opens work that the calling bot takes up by itself. */
  start(context: ActorContext): records.CrewWorkView {
    return this.view(context, opening.start(this.#core, context));
  }

  finish(context: ActorContext, workId: unknown): records.CrewWorkView {
    opening.finish(this.#core, context, workId);
    return this.view(context, workId);
  }

  // What people and bots see of it

  view(context: ActorContext, workId: unknown): records.CrewWorkView {
    return views.view(this.#core, context, workId);
  }

  list(context: ActorContext): records.CrewWorkView[] {
    return views.list(this.#core, context);
  }

  inbox(context: ActorContext): records.CrewInboxItem[] {
    return views.inbox(this.#core, context);
  }

  /** Whom the work answers to, the nearest first. */
  chain(work: records.WorkRow): string[] {
    return chain(this.#core, work);
  }

  deskAuthority(context: ActorContext, actorId: unknown): records.CrewDeskAuthority {
    return deskAuthority(this.#core, context, actorId);
  }

  // What is said under it

  route(context: ActorContext, workId: unknown, targetActorId: string): CrewRoute {
    return messages.route(this.#core, context, workId, targetActorId);
  }

  /** Puts a message before its reader, under the reader's work. */
  file(
    messageId: string,
    recipientId: string,
    workId: string,
    fromWorkId: string,
    asks?: boolean,
    answers?: string | null,
  ): void {
    messages.file(this.#core, messageId, recipientId, workId, fromWorkId, asks, answers);
  }

  answerOpenQuestion(context: ActorContext, botId: string, messageId: string, replyTo: string | null): boolean {
    return messages.answerOpenQuestion(this.#core, context, botId, messageId, replyTo);
  }

  replies(context: ActorContext, after: unknown): records.CrewReply[] {
    return messages.replies(this.#core, context, after);
  }

  // The messages that opened it

  attachmentChunk(context: ActorContext, workId: unknown, offset?: unknown): FilePiece | null {
    return openings.attachmentChunk(this.#core, context, workId, offset);
  }

  originChannelMessage(workId: unknown): { readonly channelId: string; readonly messageId: string } | null {
    return openings.originChannelMessage(this.#core, workId);
  }

  forMessage(messageId: string): string | null {
    return openings.forMessage(this.#core, messageId);
  }

  ownsMessage(messageId: string): boolean {
    return openings.ownsMessage(this.#core, messageId);
  }

  ownedMessages(botId: string, messageIds: readonly string[]): ReadonlySet<string> {
    return openings.ownedMessages(this.#core, botId, messageIds);
  }
}
