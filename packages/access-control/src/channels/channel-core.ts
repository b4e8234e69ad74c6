import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase, SqlRow, SqlStatement } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";
import { codeError } from "../collaboration/core/fields.ts";
import type { ChannelChange } from "../collaboration/core/types.ts";
import type { ActorStore } from "../identity/actor-store.ts";
import { notify, subscribe } from "../identity/listeners.ts";
import type { ChannelAvatar, ChannelLifecycle, ChannelRow, SenderSubject } from "./channel-records.ts";
import type { OutsideSender, PresentationScope } from "./communication-extension.ts";

/**
 * What every room of the channels stands on: the database with its statements, the actors, who may read and write
 * a channel now, and the change notices.
 */
export class ChannelCore {
  readonly db: SqlDatabase;
  readonly actors: ActorStore;
  readonly admitted: (actorId: string) => boolean;
  readonly canMessage: (context: ActorContext, targetActorId: string) => boolean;
  /** Whether the database holds collaboration spaces. */
  readonly sharesSpaces: () => boolean;

  /** The three hooks decide how senders and groups are shown, never who wrote a message or who may do what. */
  avatarForSender?: (subject: SenderSubject, scope: PresentationScope) => ChannelAvatar | null;
  humanForExternalSender?: (sender: OutsideSender, scope: PresentationScope) => string | null;
  groupDisplayTitle?: (channelId: string) => string | null;

  readonly #listeners = new Set<(change: ChannelChange) => void>();

  constructor(
    db: SqlDatabase,
    actors: ActorStore,
    admitted: (actorId: string) => boolean,
    canMessage = (context: ActorContext, targetActorId: string) => actors.can(context, targetActorId, "message.send"),
    sharesSpaces = () => false,
  ) {
    this.db = db;
    this.actors = actors;
    this.admitted = admitted;
    this.canMessage = canMessage;
    this.sharesSpaces = sharesSpaces;
  }

  sql<Row = SqlRow>(text: string): SqlStatement<Row> {
    return preparedOnce<Row>(this.db, text);
  }

  channel(id: string): ChannelRow | undefined {
    return this.sql<ChannelRow>(
      "SELECT id, owner_id AS ownerId, peer_id AS peerId, title FROM actor_channels WHERE id = ?",
    ).get(id);
  }

  groupRow(id: string): ChannelRow {
    const row = this.channel(id);
    if (!row || row.peerId !== null) throw codeError("channel_denied");
    return row;
  }

  lifecycle(id: string): ChannelLifecycle {
    const stored = this.sql<ChannelLifecycle>(
      "SELECT revision, dissolved_at AS dissolvedAt FROM actor_channel_lifecycles WHERE channel_id = ?",
    ).get(id);
    return stored ?? { revision: 1, dissolvedAt: null };
  }

  isActive(id: string): boolean {
    return this.channel(id) !== undefined && this.lifecycle(id).dissolvedAt === null;
  }

  isAvailable(actorId: string): boolean {
    return this.admitted(actorId) && this.actors.get(actorId)?.enabled === true;
  }

  /** Members go on reading a dissolved group. */
  readEpoch(id: string, actorId: string): string | null {
    if (!this.isAvailable(actorId)) return null;
    const row = this.channel(id);
    if (!row) return null;
    if (row.peerId === null) return this.storedMemberEpoch(id, actorId);
    return row.ownerId === actorId || row.peerId === actorId ? "direct" : null;
  }

  /** Null in a dissolved group: it authorizes no execution and no delivery. */
  memberEpoch(id: string, actorId: string): string | null {
    return this.isActive(id) ? this.readEpoch(id, actorId) : null;
  }

  isMember(id: string, actorId: string): boolean {
    return this.memberEpoch(id, actorId) !== null;
  }

  /** The epoch of the member row, whatever became of the group or the actor. */
  storedMemberEpoch(id: string, actorId: string): string | null {
    const member = this.sql<{ epoch: string }>(
      "SELECT epoch FROM actor_channel_members WHERE channel_id = ? AND actor_id = ?",
    ).get(id, actorId);
    return member?.epoch ?? null;
  }

  assertReadable(context: ActorContext, id: string): string {
    const epoch = this.actors.isCurrent(context) ? this.readEpoch(id, context.actorId) : null;
    if (epoch === null) throw codeError("channel_denied");
    return epoch;
  }

  assertWritable(context: ActorContext, id: string): string {
    const epoch = this.assertReadable(context, id);
    if (!this.isActive(id)) throw codeError("channel_dissolved");
    return epoch;
  }

  /** For what belongs to no single channel. */
  assertAdmitted(context: ActorContext): void {
    if (!this.actors.isCurrent(context) || !this.admitted(context.actorId)) throw codeError("channel_denied");
  }

  assertStanding(context: ActorContext, capability: string, resource?: string): void {
    this.assertAdmitted(context);
    if (!this.actors.allows(context, capability, resource)) throw codeError("channel_denied");
  }

  assertEligible(actorId: string): void {
    if (!this.isAvailable(actorId)) throw codeError("channel_denied");
  }

  onChange(listener: (change: ChannelChange) => void): () => void {
    return subscribe(this.#listeners, listener);
  }

  /** Listeners hear of a change while its transaction is still open, and keep the notice until the commit. */
  changed(change: ChannelChange): void {
    notify(this.#listeners, [change]);
  }
}
