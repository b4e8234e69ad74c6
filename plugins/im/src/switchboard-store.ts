/*
 * Opens the SQLite file and forwards calls to two groups of functions: the journal for messages
 * and their replies, the configuration for channels, routes, bindings, sender links and
 * challenges. Both groups work on the same SwitchboardCore, made from one connection and one
 * clock, so they share a single view of the database. The class itself keeps no rows; it adds only
 * default arguments and the choice between the two anchor queries.
 */
import type { DatabaseSync } from "node:sqlite";
import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { type ManagedDatabaseOutcome, openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import * as configuration from "./channel-configuration.ts";
import * as journal from "./message-journal.ts";
import { switchboardMigrations } from "./migrations.ts";
import { SwitchboardCore } from "./switchboard-core.ts";

/**
 * What joins outside chat programs to the system: where their messages go and who sent them, and a journal of every
 * message until its reply is settled.
 */
export class SwitchboardStore {
  /**
   * How the opening went. SwitchboardOwner passes it on in its snapshot.
   */
  readonly outcome: ManagedDatabaseOutcome;
  /**
   * Kept beside the core because close needs the connection itself, not the wrapped database that
   * the core works with.
   */
  readonly #connection: DatabaseSync;
  readonly #core: SwitchboardCore;

  /**
   * The clock is handed to the core as a function, not as a time, so that it can be read anew when
   * needed. A test can pass its own; the default counts milliseconds.
   */
  constructor(path: string, now: () => number = Date.now) {
    // Opening comes before any field is set, so an error here leaves no half-made store behind.
    const { database, outcome } = openManagedDatabase({
      path,
      schemaId: "im",
      migrations: switchboardMigrations,
      legacyPolicy: "reject",
    });
    this.outcome = outcome;
    this.#connection = database;
    this.#core = new SwitchboardCore(nodeSqlDatabase(database), now);
  }

  /**
   * The store owns the connection. After this, node:sqlite throws on further statements, and also
   * on a second close.
   */
  close(): void {
    this.#connection.close();
  }

  // Messages and their replies

  /** Admits a message, or raises "busy". Returns how many other messages were changed or deleted to make room. */
  accept(admission: journal.ImMessageAdmission): number {
    return journal.accept(this.#core, admission);
  }

  patch(id: string, value: journal.ImMessagePatch): void {
    journal.patch(this.#core, id, value);
  }

  /** Notes the request as which the message was handed on. */
  submitted(id: string, requestId: string): void {
    journal.submitted(this.#core, id, requestId);
  }

  prepareReply(id: string, requestId: string, text: string): boolean {
    return journal.prepareReply(this.#core, id, requestId, text);
  }

  /** The kind is "tool", "final" or "resend". Null when the reply is not to be sent. */
  claimReply(id: string, text: string, kind = "tool"): { token: string } | null {
    return journal.claimReply(this.#core, id, text, kind);
  }

  /**
   * Takes the token that claimReply returned for the same message, so a caller must keep it from
   * the claim until the outcome is known.
   */
  settleReply(id: string, token: string, state: string, error: string | null): boolean {
    return journal.settleReply(this.#core, id, token, state, error);
  }

  /** For the start, before anything else is asked of the store. */
  interruptUncertain(): void {
    journal.interruptUncertain(this.#core);
  }

  /**
   * SwitchboardOwner compares this number with 0 to decide whether its caller needs the anchors
   * again. Returning 0 after a change would leave the caller with outdated ones.
   */
  prune(): number {
    return journal.prune(this.#core);
  }

  message(id: string): journal.ImMessage | null {
    return journal.message(this.#core, id);
  }

  replyReference(reference: string): journal.ImMessage | null {
    return journal.replyReference(this.#core, reference);
  }

  /**
   * The default also applies when limit is passed as undefined, which SwitchboardOwner relies on.
   */
  messages(channelId: string, limit = 100): journal.ImMessage[] {
    return journal.messages(this.#core, channelId, limit);
  }

  recoverable(channelId: string): journal.ImMessage[] {
    return journal.recoverable(this.#core, channelId);
  }

  readableMessages(reference: string, channelId: string, actorId: string): journal.ImMessage[] {
    return journal.readableMessages(this.#core, reference, channelId, actorId);
  }

  readableAnchor(reference: string): journal.ImMessage[] {
    return journal.readableAnchor(this.#core, reference);
  }

  toolMessages(reference: string): journal.ImMessage[] {
    return journal.toolMessages(this.#core, reference);
  }

  /** Of all messages within retention, or of one message whatever its age. */
  anchors(id?: string): journal.ImMessageAnchor[] {
    // Only undefined means all messages. An empty string counts as an id and goes to the query for
    // one message.
    return id === undefined ? journal.anchors(this.#core) : journal.anchorsOf(this.#core, id);
  }

  // Where messages go

  bind(endpointId: string, sourceKey: string, reference: ConversationRef): void {
    configuration.bind(this.#core, endpointId, sourceKey, reference);
  }

  /**
   * Takes the same pair of endpoint and source key as bind.
   */
  get(endpointId: string, sourceKey: string): ConversationRef | null {
    return configuration.boundConversation(this.#core, endpointId, sourceKey);
  }

  /**
   * SwitchboardOwner calls this without an owner to build its configuration, so that case must not
   * be narrowed to some channels.
   */
  channels(ownerId?: string): configuration.ImChannel[] {
    return configuration.channels(this.#core, ownerId);
  }

  channel(id: string): configuration.ImChannel | null {
    return configuration.channel(this.#core, id);
  }

  hasChannel(id: string): boolean {
    return configuration.hasChannel(this.#core, id);
  }

  channelIds(): string[] {
    return configuration.channelIds(this.#core);
  }

  /**
   * The return type is inferred from the configuration. SwitchboardOwner passes the result on as
   * an ImChannel, so it must stay assignable to that.
   */
  saveChannel(config: configuration.ImChannelConfig, enabled: boolean, expected: number | null) {
    return configuration.saveChannel(this.#core, config, enabled, expected);
  }

  route(id: string, expected: number, source: string, publish: boolean): configuration.ImChannel {
    return configuration.route(this.#core, id, expected, source, publish);
  }

  versions(id: string): configuration.RouteVersion[] {
    return configuration.versions(this.#core, id);
  }

  removeChannel(id: string): void {
    configuration.removeChannel(this.#core, id);
  }

  // Who sent them

  senderLinks(id: string): configuration.SenderLinks {
    return configuration.senderLinks(this.#core, id);
  }

  /**
   * Gives the links in one call, where senderLinks would take one for each channel.
   */
  allSenderLinks(): Record<string, configuration.SenderLinks> {
    return configuration.allSenderLinks(this.#core);
  }

  linkSender(id: string, sender: string, actor: string): void {
    configuration.linkSender(this.#core, id, sender, actor);
  }

  unlinkSender(id: string, sender: string): void {
    configuration.unlinkSender(this.#core, id, sender);
  }

  challenge(hash: string, id: string, actor: string): void {
    configuration.challenge(this.#core, hash, id, actor);
  }

  peekChallenge(hash: string, id: string): string | null {
    return configuration.peekChallenge(this.#core, hash, id);
  }

  /**
   * The validate function answers nothing and can refuse only by throwing. SwitchboardOwner counts
   * on such an error coming out of this call unchanged, and on the challenge then being kept. The
   * default accepts whichever actor the challenge names.
   */
  consumeChallenge(hash: string, id: string, sender: string, validate: (actor: string) => void = () => {}) {
    return configuration.consumeChallenge(this.#core, hash, id, sender, validate);
  }
}
