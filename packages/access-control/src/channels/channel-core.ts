import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import { notify, subscribe } from "../identity/permissions/listeners.ts";
import { plainError } from "../ledger/fields.ts";
import type {
  ChannelAvatar,
  ChannelChange,
  ChannelLifecycle,
  ChannelRow,
  OutsideSender,
  PresentationScope,
  SenderSubject,
} from "./channel-records.ts";

export const SELECT_CHANNEL = "SELECT id, owner_id AS ownerId, peer_id AS peerId, title FROM actor_channels";

/**
 * What every room of the channels stands on: the database with its statements, the actors, who may read and write
 * a channel now, and the change notices.
 */
export class ChannelCore extends SqlAccess {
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
    database: SqlDatabase,
    actors: ActorStore,
    admitted: (actorId: string) => boolean,
    canMessage = (context: ActorContext, targetActorId: string) => actors.can(context, targetActorId, "message.send"),
    sharesSpaces = () => false,
  ) {
    super(database);
    this.actors = actors;
    this.admitted = admitted;
    this.canMessage = canMessage;
    this.sharesSpaces = sharesSpaces;
  }

  channel(id: string): ChannelRow | undefined {
    return this.sql<ChannelRow>(`${SELECT_CHANNEL} WHERE id = ?`).get(id);
  }

  groupRow(id: string): ChannelRow {
    const row = this.channel(id);
    if (!row || row.peerId !== null) throw plainError("channel_denied");
    return row;
  }

  lifecycle(id: string): ChannelLifecycle {
    const stored = this.sql<ChannelLifecycle>(
      "SELECT revision, dissolved_at AS dissolvedAt FROM actor_channel_lifecycles WHERE channel_id = ?",
    ).get(id);
    return stored ?? { revision: 1, dissolvedAt: null };
  }

  isActive(id: string): boolean {
    const active = this.sql(`
      SELECT 1 FROM actor_channels LEFT JOIN actor_channel_lifecycles ON channel_id = id
      WHERE id = ? AND dissolved_at IS NULL`).get(id);
    return active !== undefined;
  }

  isAvailable(actorId: string): boolean {
    return this.admitted(actorId) && this.actors.get(actorId)?.enabled === true;
  }

  /** Under what the actor reads the channel: "direct" or its member epoch. Members go on reading a dissolved group. */
  readEpoch(id: string, actorId: string): string | null {
    return this.isAvailable(actorId) ? this.#storedEpoch(id, actorId) : null;
  }

  /** Null in a dissolved group: it authorizes no execution and no delivery. */
  memberEpoch(id: string, actorId: string): string | null {
    return this.isActive(id) ? this.readEpoch(id, actorId) : null;
  }

  isMember(id: string, actorId: string): boolean {
    return this.memberEpoch(id, actorId) !== null;
  }

  assertReadable(context: ActorContext, id: string): string {
    this.assertAdmitted(context);
    const epoch = this.#storedEpoch(id, context.actorId);
    if (epoch === null) throw plainError("channel_denied");
    return epoch;
  }

  assertWritable(context: ActorContext, id: string): string {
    const epoch = this.assertReadable(context, id);
    if (!this.isActive(id)) throw plainError("channel_dissolved");
    return epoch;
  }

  /** For what belongs to no single channel. */
  assertAdmitted(context: ActorContext): void {
    if (!this.actors.isCurrent(context) || !this.admitted(context.actorId)) throw plainError("channel_denied");
  }

  assertStanding(context: ActorContext, capability: string, resource?: string): void {
    this.assertAdmitted(context);
    if (!this.actors.allows(context, capability, resource)) throw plainError("channel_denied");
  }

  assertEligible(actorId: string): void {
    if (!this.isAvailable(actorId)) throw plainError("channel_denied");
  }

  onChange(listener: (change: ChannelChange) => void): () => void {
    return subscribe(this.#listeners, listener);
  }

  /** Listeners hear of a change while its transaction is still open, and keep the notice until the commit. */
  changed(change: ChannelChange): void {
    notify(this.#listeners, [change]);
  }

  #storedEpoch(id: string, actorId: string): string | null {
    const row = this.sql<{ epoch: string | null }>(`
      SELECT CASE
        WHEN peer_id IS NULL THEN (SELECT epoch FROM actor_channel_members WHERE channel_id = ?1 AND actor_id = ?2)
        WHEN ?2 IN (owner_id, peer_id) THEN 'direct' END AS epoch
      FROM actor_channels WHERE id = ?1`).get(id, actorId);
    return row?.epoch ?? null;
  }
}
