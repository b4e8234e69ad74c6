/*
 * Builds an in-memory server database with an actor store and a channel service over it, and
 * offers short calls to fill them. A test makes actors first, opens a group or a direct channel
 * for them, and passes the returned channel id to `say`. Channels are made by the service, while
 * messages, deliveries and mentions are written to the database directly. The actor store and the
 * written rows take their time from the same test clock.
 */
import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { openTestServerDatabase, type TestClock } from "@quillmoor/storage-node/testing/server-database";
import { admitChannelMentions, channelMentionInputs, persistChannelMentions } from "../channels/channel-mentions.ts";
import { NativeChannels } from "../channels/native-channels.ts";
import { ActorStore } from "../identity/actors/actor-store.ts";
import { actorChannelId, insertActorMessage } from "../ledger/ledger-writes.ts";
import { createBot, signInHuman } from "./test-actors.ts";

/** Actors and their channels over a server database in memory. */
export class TestChannels {
  readonly database: SqlDatabase;
  readonly clock: TestClock;
  readonly actors: ActorStore;
  readonly channels: NativeChannels;
  /** Actors that the server doesn't admit. */
  readonly refused = new Set<string>();

  constructor() {
    const server = openTestServerDatabase();
    this.database = server.database;
    this.clock = server.clock;
    this.actors = new ActorStore(server, this.clock.now, { permissionProjection: false });
    // The callback looks in the set whenever it is called, so a test can add or remove an actor
    // after construction.
    this.channels = new NativeChannels(this.database, this.actors, (actorId) => !this.refused.has(actorId));
  }

  human(displayName: string): ActorContext {
    return signInHuman(this.actors, this.clock, displayName);
  }

  bot(displayName: string): ActorContext {
    return createBot(this.actors, this.clock, displayName);
  }

  group(owner: ActorContext, ...members: ActorContext[]): string {
    const memberIds = members.map((member) => member.actorId);
    return this.channels.createGroup(owner, "Group", memberIds, crypto.randomUUID()).id;
  }

  /** Opens the direct channel of two actors, who may then message each other. */
  direct(a: ActorContext, b: ActorContext): string {
    const id = actorChannelId(a.actorId, b.actorId);
    // The grants are set only when the registration answers true. Otherwise they stay as they are,
    // so calling this again doesn't by itself bring back one that a test has revoked.
    if (this.channels.registerDirect(id, a.actorId, b.actorId)) {
      this.actors.setGrant(a.actorId, b.actorId, "message.send", true, "test");
      this.actors.setGrant(b.actorId, a.actorId, "message.send", true, "test");
    }
    return id;
  }

  /** Writes into a channel as a send does, without its checks, and returns the message's id. */
  say(author: ActorContext, channelId: string, content: string, options: SayOptions = {}): string {
    // Without a direct peer the channel itself becomes the target, and no delivery is written
    // below.
    const receiverId = this.channels.directPeer(author, channelId);
    const messageId = insertActorMessage(this.database, {
      channelId,
      authorId: author.actorId,
      targetId: receiverId ?? channelId,
      targetKind: receiverId ? "actor" : "channel",
      content,
      replyTo: options.replyTo,
      createdAt: this.clock.time,
      authorDisplayName: this.actors.get(author.actorId)!.displayName,
    });
    if (receiverId) {
      this.database
        .prepare(
          "INSERT INTO actor_deliveries (message_id, receiver_id, state, received_at) VALUES (?, ?, 'received', ?)",
        )
        .run(messageId, receiverId, this.clock.time);
    }
    // Mentions are stored under the message's id, so the message has to be inserted first.
    const mentions = admitChannelMentions(this.channels, channelId, content, channelMentionInputs(options.mentions));
    persistChannelMentions(this.database, messageId, mentions);
    return messageId;
  }

  /** A mention of the actor at the start of a text, with the text. */
  mention(actor: ActorContext): { readonly text: string; readonly mentions: unknown } {
    const text = `@${this.actors.get(actor.actorId)!.displayName}`;
    return { text, mentions: [{ actorId: actor.actorId, start: 0, end: text.length }] };
  }

  sequenceOf(messageId: string): number {
    // An id that isn't stored makes this throw instead of returning a number.
    return this.channels.storedMessage(messageId)!.seq;
  }
}

interface SayOptions {
  readonly replyTo?: string;
  /**
   * Goes to `channelMentionInputs` as it is, so the type doesn't hold a test to one shape;
   * `mention` makes a list to pass here.
   */
  readonly mentions?: unknown;
}
