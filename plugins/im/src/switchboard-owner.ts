/*
 * Puts a SwitchboardStore behind a worker, so that a caller elsewhere can hold the channels and
 * message anchors in memory. The caller starts from the snapshot that openSwitchboardOwner gives
 * as ready. From then on a write runs in the store first and then reads back the part of the
 * snapshot that it may have changed: message writes answer with anchors, channel and sender writes
 * with a whole new config. Plain reads pass the store's value through. METHODS decides which
 * methods of the class can be called through the worker.
 */
import type { ConversationRef } from "@quillmoor/appserver-protocol/collaboration";
import type { ManagedDatabaseOutcome } from "@quillmoor/sqlite-node/open";
import type { WorkerOwnerDefinition } from "@quillmoor/worker-owner/server";
import type { ImChannel, ImChannelConfig, RouteVersion, SenderLinks } from "./channel-configuration.ts";
import type { ImMessage, ImMessageAdmission, ImMessageAnchor, ImMessagePatch } from "./message-journal.ts";
import { SwitchboardStore } from "./switchboard-store.ts";

export interface SwitchboardConfig {
  readonly channels: readonly ImChannel[];
  /** Those of removed channels too. */
  readonly channelIds: readonly string[];
  readonly links: Readonly<Record<string, SenderLinks>>;
  /** By channel id, the newest first. */
  readonly versions: Readonly<Record<string, readonly RouteVersion[]>>;
}

/** All that the caller keeps in memory. */
export interface SwitchboardSnapshot {
  readonly outcome: ManagedDatabaseOutcome;
  readonly config: SwitchboardConfig;
  readonly anchors: readonly ImMessageAnchor[];
}

/** The answer to a write, with what it has changed of the caller's snapshot. */
export interface SwitchboardWriteResult<Value = never> {
  /**
   * Left out by writes that have nothing to say beyond what they changed, such as bind and patch.
   */
  readonly value?: Value;
  /**
   * Always the whole configuration, never a difference, so the caller can replace what it holds.
   */
  readonly config?: SwitchboardConfig;
  /** All of them: the write may have touched many messages. */
  readonly anchors?: readonly ImMessageAnchor[];
  /** That of one message; null when it has none. */
  readonly anchor?: { readonly id: string; readonly row: ImMessageAnchor | null };
}

/**
 * The satisfies clause rejects a name that is not a public method of the class, but it does not
 * notice a method that is left out. A new method must be added here too, or it is missing from
 * both SwitchboardMethods and the worker's table.
 */
export const METHODS = [
  "snapshot",
  "get",
  "message",
  "replyReference",
  "readableMessages",
  "messages",
  "recoverable",
  "peekChallenge",
  "bind",
  "accept",
  "patch",
  "submitted",
  "prepareReply",
  "claimReply",
  "settleReply",
  "interruptUncertain",
  "prune",
  "saveChannel",
  "route",
  "removeChannel",
  "linkSender",
  "unlinkSender",
  "challenge",
  "consumeChallenge",
] as const satisfies (keyof SwitchboardOwner)[];

export type SwitchboardMethods = Pick<SwitchboardOwner, (typeof METHODS)[number]>;

/**
 * Carries a refusal out of the callback in consumeChallenge. A class of its own lets the catch
 * there tell it from the store's errors.
 */
class ChallengeChanged extends Error {}

/** The store as its worker serves it: each write answers what its caller needs to keep its snapshot up to date. */
export class SwitchboardOwner {
  readonly #store: SwitchboardStore;

  constructor(store: SwitchboardStore) {
    this.#store = store;
  }

  snapshot(): SwitchboardSnapshot {
    // The reads run in one synchronous go, so no other call to this owner can come between them.
    return { outcome: this.#store.outcome, config: this.#config(), anchors: this.#store.anchors() };
  }

  get(endpointId: string, sourceKey: string): ConversationRef | null {
    return this.#store.get(endpointId, sourceKey);
  }

  message(id: string): ImMessage | null {
    return this.#store.message(id);
  }

  replyReference(reference: string): ImMessage | null {
    return this.#store.replyReference(reference);
  }

  readableMessages(reference: string, channelId: string, actorId: string): ImMessage[] {
    return this.#store.readableMessages(reference, channelId, actorId);
  }

  messages(channelId: string, limit?: number): ImMessage[] {
    // An omitted limit goes on as undefined, which makes the store's default of 100 apply.
    return this.#store.messages(channelId, limit);
  }

  recoverable(channelId: string): ImMessage[] {
    return this.#store.recoverable(channelId);
  }

  peekChallenge(hash: string, channelId: string): string | null {
    return this.#store.peekChallenge(hash, channelId);
  }

  bind(endpointId: string, sourceKey: string, reference: ConversationRef): SwitchboardWriteResult {
    this.#store.bind(endpointId, sourceKey, reference);
    // Bindings are no part of the snapshot: get asks the store each time, so the caller has
    // nothing to update.
    return {};
  }

  accept(admission: ImMessageAdmission): SwitchboardWriteResult {
    return this.#afterPrune(this.#store.accept(admission));
  }

  patch(id: string, value: ImMessagePatch): SwitchboardWriteResult {
    this.#store.patch(id, value);
    // Read after the write, so the row shows the message as the patch left it.
    return { anchor: this.#anchor(id) };
  }

  submitted(id: string, requestId: string): SwitchboardWriteResult {
    this.#store.submitted(id, requestId);
    return { anchor: this.#anchor(id) };
  }

  prepareReply(id: string, requestId: string, text: string): SwitchboardWriteResult<boolean> {
    const value = this.#store.prepareReply(id, requestId, text);
    // The anchor comes along whatever the value is, so a caller that gets false still learns how
    // the message stands now.
    return { value, anchor: this.#anchor(id) };
  }

  claimReply(id: string, text: string, kind?: string): SwitchboardWriteResult<{ token: string } | null> {
    const value = this.#store.claimReply(id, text, kind);
    return { value, anchor: this.#anchor(id) };
  }

  settleReply(id: string, token: string, state: string, error: string | null): SwitchboardWriteResult<boolean> {
    const value = this.#store.settleReply(id, token, state, error);
    return { value, anchor: this.#anchor(id) };
  }

  interruptUncertain(): SwitchboardWriteResult {
    this.#store.interruptUncertain();
    return { anchors: this.#store.anchors() };
  }

  prune(): SwitchboardWriteResult {
    return this.#afterPrune(this.#store.prune());
  }

  saveChannel(config: ImChannelConfig, enabled: boolean, expected: number | null): SwitchboardWriteResult<ImChannel> {
    const value = this.#store.saveChannel(config, enabled, expected);
    // Built only once the store has returned. If the store throws, the caller gets the error and
    // no new config.
    return { value, config: this.#config() };
  }

  route(id: string, expected: number, source: string, publish: boolean): SwitchboardWriteResult<ImChannel> {
    const value = this.#store.route(id, expected, source, publish);
    return { value, config: this.#config() };
  }

  removeChannel(id: string): SwitchboardWriteResult {
    this.#store.removeChannel(id);
    return { config: this.#config() };
  }

  linkSender(id: string, sender: string, actor: string): SwitchboardWriteResult {
    this.#store.linkSender(id, sender, actor);
    return { config: this.#config() };
  }

  unlinkSender(id: string, sender: string): SwitchboardWriteResult {
    this.#store.unlinkSender(id, sender);
    return { config: this.#config() };
  }

  challenge(hash: string, id: string, actor: string): SwitchboardWriteResult {
    this.#store.challenge(hash, id, actor);
    return { anchors: this.#store.anchors() };
  }

  /** Links nobody, and keeps the challenge, when it names another actor than the one that the caller has checked. */
  consumeChallenge(hash: string, id: string, sender: string, expected: string): SwitchboardWriteResult<string | null> {
    try {
      // The callback receives the actor that the challenge names, and throwing is how it stops the
      // store. With expected "ann" and a challenge for "bob", it throws and the answer is a null
      // value without config. A null from the store itself comes with config.
      const value = this.#store.consumeChallenge(hash, id, sender, (actor) => {
        if (actor !== expected) throw new ChallengeChanged();
      });
      return { value, config: this.#config() };
    } catch (error) {
      if (error instanceof ChallengeChanged) return { value: null };
      // Anything else is a failure of the store and must reach the caller, not pass for a refused
      // challenge.
      throw error;
    }
  }

  /**
   * Takes the store's count of changed messages. A count of 0 gives an empty answer and spares the
   * read of all anchors; a count of 3 gives the full list, since the count does not say which ones
   * changed.
   */
  #afterPrune(changed: number): SwitchboardWriteResult {
    return changed === 0 ? {} : { anchors: this.#store.anchors() };
  }

  #anchor(id: string): { id: string; row: ImMessageAnchor | null } {
    // The store answers with a list even for one id. An empty list becomes null, which tells the
    // caller that this message has no anchor.
    return { id, row: this.#store.anchors(id)[0] ?? null };
  }

  /**
   * Reads everything anew, with one versions query for each channel: 5 channels take 8 calls to
   * the store. Only ids from channels() get an entry in versions, so an id found in channelIds
   * alone has none.
   */
  #config(): SwitchboardConfig {
    const channels = this.#store.channels();
    return {
      channels,
      channelIds: this.#store.channelIds(),
      links: this.#store.allSenderLinks(),
      versions: Object.fromEntries(channels.map(({ id }) => [id, this.#store.versions(id)])),
    };
  }
}

/**
 * Opens the store and describes it to the worker server. The snapshot in ready is taken before any
 * method is served; a later interruptUncertain answers with anchors that replace those in it.
 */
export function openSwitchboardOwner(data: { readonly path: string }) {
  const store = new SwitchboardStore(data.path);
  const owner = new SwitchboardOwner(store);
  // The methods are bound because they read the private field #store. Called as plain members of
  // this table, they would have the wrong this and throw a TypeError.
  return {
    ready: owner.snapshot(),
    methods: Object.fromEntries(METHODS.map((name) => [name, owner[name].bind(owner)])),
    close: () => store.close(),
  } satisfies WorkerOwnerDefinition;
}
