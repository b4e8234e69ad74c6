/*
 * Offers the channel operations as methods of one object, while the work is done by functions in a
 * module for each concern. Most methods pass the instance itself as the core, so those functions
 * share its database and actors. The methods add no checks of their own: what is refused, and with
 * which code, is decided in the function called. Only sync adds something, a transaction around
 * syncPage.
 */
import type { ActorContext, ActorRecord } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { ChannelCore } from "./channel-core.ts";
import * as directory from "./channel-directory.ts";
import * as files from "./channel-files.ts";
import * as lifecycle from "./channel-lifecycle.ts";
import * as mentions from "./channel-mentions.ts";
import * as messages from "./channel-messages.ts";
import type {
  AttachmentChunk,
  ChannelAvatar,
  ChannelFile,
  ChannelImage,
  ChannelMember,
  ChannelMessageView,
  ChannelParticipant,
  ChannelRow,
  ChannelSummary,
  ChannelSyncPage,
  ExternalGroupProjection,
  MessagePage,
  OutsideSender,
  PeoplePage,
  PresentationScope,
  SearchMatches,
  SenderSubject,
  StoredMessage,
} from "./channel-records.ts";
import * as syncPages from "./channel-sync-pages.ts";
import * as views from "./message-views.ts";

/**
 * The channels in which actors talk: direct ones between two actors, and groups with members who come and go.
 * One instance serves one collaboration service and works inside the transaction of the command being served.
 * Failures are plain errors whose message is a code.
 */
export class NativeChannels extends ChannelCore {
  /** What the rooms call `database`. */
  get db(): SqlDatabase {
    // The same handle as `database`, so work through either name falls into the same transaction.
    return this.database;
  }

  // Membership and lifecycle

  /** Answers whether the channel is new. */
  registerDirect(id: string, a: string, b: string): boolean {
    return lifecycle.registerDirect(this, id, a, b);
  }

  createGroup(
    context: ActorContext,
    title: string,
    members: readonly string[],
    key: string,
  ): { readonly id: string; readonly created: boolean } {
    // The answer carries the id in either case; `created` tells whether this call made the group.
    return lifecycle.createGroup(this, context, title, members, key);
  }

  /** Checks nothing; answers whether the actor joined. */
  addMember(id: string, actorId: string): boolean {
    return lifecycle.addMember(this, id, actorId);
  }

  /** Answers whether the membership changed. */
  setMember(context: ActorContext, id: string, actorId: string, present: boolean): boolean {
    // Serves both ways: true for `present` adds the actor, false removes them. Adding someone who
    // is already a member changes nothing and answers false.
    return lifecycle.setMember(this, context, id, actorId, present);
  }

  /**
   * For members only: anyone else fails with "channel_denied". The value of `at` comes from the
   * caller; no clock is read here.
   */
  leave(context: ActorContext, id: string, at: number): void {
    lifecycle.leave(this, context, id, at);
  }

  dissolve(context: ActorContext, id: string, expectedRevision: number, at: number): void {
    lifecycle.dissolve(this, context, id, expectedRevision, at);
  }

  /** Answers whether the title changed. */
  rename(context: ActorContext, id: string, title: string): boolean {
    return lifecycle.rename(this, context, id, title);
  }

  setListHidden(context: ActorContext, id: string, hidden: boolean): void {
    lifecycle.setListHidden(this, context, id, hidden);
  }

  /** Mirrors the name and roster of an outside group; for trusted callers in this process only. */
  projectExternalGroup(id: string, projection: ExternalGroupProjection): void {
    lifecycle.projectExternalGroup(this, id, projection);
  }

  advance(id: string): void {
    lifecycle.advance(this, id);
  }

  /** Gives up what still waits to go out, of one author or of all. */
  retireOutbox(id: string, authorId?: string): void {
    lifecycle.retireOutbox(this, id, authorId);
  }

  identityChanged(actorId: string): void {
    lifecycle.identityChanged(this, actorId);
  }

  // Directory

  /** The other party of a direct channel, or null for a group. */
  peer(context: ActorContext, row: ChannelRow): string | null {
    // Needs only the row and the viewer, so it is called without the core. directPeer starts from
    // an id and does take the core along.
    return directory.peer(context, row);
  }

  directPeer(context: ActorContext, id: string): string | null {
    return directory.directPeer(this, context, id);
  }

  /**
   * The map of identities belongs to the caller and is passed on as it is, not copied here.
   */
  summary(
    context: ActorContext,
    row: ChannelRow,
    scope?: PresentationScope,
    identities?: Map<string, ChannelParticipant>,
  ): ChannelSummary {
    return directory.summary(this, context, row, scope, identities);
  }

  get(context: ActorContext, id: string): ChannelSummary {
    return directory.get(this, context, id);
  }

  getGroup(context: ActorContext, id: string): ChannelSummary {
    return directory.getGroup(this, context, id);
  }

  list(context: ActorContext): ChannelSummary[] {
    return directory.list(this, context);
  }

  members(context: ActorContext, id: string): ChannelMember[] {
    return directory.members(this, context, id);
  }

  /**
   * Takes no context and so cannot judge who is asking. A caller that answers an actor has to
   * settle that beforehand; members is the variant that knows its viewer.
   */
  memberActors(id: string, limit?: number): ActorRecord[] {
    return directory.memberActors(this, id, limit);
  }

  /**
   * The query and the position are typed unknown and handed on as they came, so the directory
   * function has to cope with any value.
   */
  people(context: ActorContext, query?: unknown, after?: unknown): PeoplePage {
    return directory.people(this, context, query, after);
  }

  inviteCandidates(context: ActorContext, query: string, channelId?: string): ChannelParticipant[] {
    return directory.inviteCandidates(this, context, query, channelId);
  }

  participant(actor: ActorRecord, scope: PresentationScope, roster?: boolean): ChannelParticipant {
    return directory.participant(this, actor, scope, roster);
  }

  /**
   * The subject is either an actor id or an outside sender with source and sender id; senderView
   * passes one or the other. Null means that there is no picture to show.
   */
  avatar(subject: SenderSubject, scope: PresentationScope, roster?: boolean): ChannelAvatar | null {
    return directory.avatar(this, subject, scope, roster);
  }

  // Messages

  storedMessage(messageId: string): StoredMessage | undefined {
    // Gives the stored row and knows no viewer. To show it to someone, pass it through message,
    // which works out status, sender and mentions for that actor.
    return messages.storedMessage(this, messageId);
  }

  /**
   * Without a scope the view is made with an empty one.
   */
  message(context: ActorContext, row: StoredMessage, scope?: PresentationScope): ChannelMessageView {
    return views.message(this, context, row, scope);
  }

  /**
   * Null covers all cases without a link: no lookup supplied, a lookup that throws, and an actor
   * who is unavailable or not human.
   */
  linkedHuman(sender: OutsideSender, scope: PresentationScope): string | null {
    return views.linkedHuman(this, sender, scope);
  }

  authorName(messageId: string, row: Pick<StoredMessage, "author_id" | "author_display_name">): string {
    return views.authorName(this, messageId, row);
  }

  /**
   * Without `before` this is the newest page, at most 50 messages with the oldest first. Someone
   * who is not a member fails with "channel_denied".
   */
  history(context: ActorContext, id: string, before?: unknown): MessagePage {
    return messages.history(this, context, id, before);
  }

  around(context: ActorContext, id: string, sequence: unknown): MessagePage {
    return messages.around(this, context, id, sequence);
  }

  search(context: ActorContext, id: string, query: unknown, before?: unknown, limit?: unknown): MessagePage {
    return messages.search(this, context, id, query, before, limit);
  }

  searchAll(context: ActorContext, query: unknown, before?: unknown, limit?: unknown): SearchMatches {
    return messages.searchAll(this, context, query, before, limit);
  }

  /**
   * Marks everything up to and including the sequence `through`. A lower value than before does
   * not make messages unread again, and mentions still wait for acknowledgeMention.
   */
  markRead(context: ActorContext, id: string, through: unknown): void {
    messages.markRead(this, context, id, through);
  }

  /**
   * Succeeds only for a mention of the actor that someone else wrote during the present
   * membership. Anything else throws, so the answer is never false.
   */
  acknowledgeMention(context: ActorContext, id: string, messageId: string): { readonly acknowledged: true } {
    return mentions.acknowledgeMention(this, context, id, messageId);
  }

  /**
   * One transaction holds all reads of the page, so they see a single state of the database.
   */
  sync(context: ActorContext, id: string, cursor?: string): ChannelSyncPage {
    return this.database.transaction(() => this.syncPage(context, id, cursor));
  }

  /**
   * The same page without a transaction of its own, for a caller that already has one open.
   */
  syncPage(context: ActorContext, id: string, cursor?: string): ChannelSyncPage {
    return syncPages.syncPage(this, context, id, cursor);
  }

  // Files

  attachmentChunk(context: ActorContext, id: string, sequence: unknown, offset: unknown): AttachmentChunk | null {
    // To read a whole file, start at offset 0 and pass each nextOffset back in until it no longer
    // moves.
    return files.attachmentChunk(this, context, id, sequence, offset);
  }

  /**
   * Takes no offset, unlike attachmentChunk, and gives the file in one answer, or null.
   */
  attachment(context: ActorContext, id: string, sequence: unknown): ChannelFile | null {
    return files.attachment(this, context, id, sequence);
  }

  image(context: ActorContext, id: string, sequence: unknown): ChannelImage | null {
    return files.image(this, context, id, sequence);
  }
}
