import { type ConversationRef, conversationRef } from "@quillmoor/appserver-protocol/collaboration";
import { randomUUID } from "@quillmoor/encoding/digests";
import { changed } from "@quillmoor/sql/contract";
import { expireReplies } from "./message-journal.ts";
import type { SwitchboardCore } from "./switchboard-core.ts";

export interface ImChannelConfig {
  readonly id: string;
  readonly provider: string;
  readonly ownerId: string;
  readonly name: string;
  readonly groupScope?: string | null;
  readonly botId?: string | null;
  readonly workspaceId?: string | null;
  readonly botUserId?: string | null;
}

export interface ImChannel extends ImChannelConfig {
  /** Names the state that a later write has read. */
  readonly revision: number;
  /** The published source. */
  readonly route: string | null;
  readonly draft: string | null;
  readonly enabled: boolean;
}

/** A route that a publish has replaced. */
export interface RouteVersion {
  /** The channel's last revision under this route. */
  readonly revision: number;
  readonly source: string | null;
  readonly created_at: number;
}

/** Actor ids by sender id. */
export type SenderLinks = Readonly<Record<string, string>>;

/** In the order in which they are stored. */
const CONFIG_FIELDS = [
  "id",
  "provider",
  "ownerId",
  "name",
  "groupScope",
  "botId",
  "workspaceId",
  "botUserId",
] as const satisfies (keyof ImChannelConfig)[];

const SHOWN_VERSIONS = 20;
const CHALLENGE_MS = 5 * 60 * 1000;

// Conversations

/** Binds an outside conversation to one of ours, in the place of an earlier binding. */
export function bind(core: SwitchboardCore, endpointId: string, sourceKey: string, reference: ConversationRef): void {
  core
    .sql(`
      INSERT INTO switchboard (id, bot_endpoint_id, source_key, conversation_ref) VALUES (?, ?, ?, ?)
      ON CONFLICT (bot_endpoint_id, source_key) DO UPDATE SET conversation_ref = excluded.conversation_ref`)
    .run(randomUUID(), endpointId, sourceKey, JSON.stringify(conversationRef(reference)));
}

export function boundConversation(core: SwitchboardCore, endpointId: string, sourceKey: string) {
  const row = core
    .sql<{ reference: string }>(`
      SELECT conversation_ref AS reference FROM switchboard WHERE bot_endpoint_id = ? AND source_key = ?`)
    .get(endpointId, sourceKey);
  return row ? conversationRef(JSON.parse(row.reference)) : null;
}

// Channels

interface ChannelRow {
  readonly config: string;
  readonly revision: number;
  readonly route: string | null;
  readonly draft: string | null;
  readonly enabled: number;
}

const SELECT_CHANNELS = "SELECT config, revision, route, draft, enabled FROM im_channels WHERE deleted = 0";

/** In the order of their creation. */
export function channels(core: SwitchboardCore, ownerId?: string): ImChannel[] {
  const rows =
    ownerId === undefined
      ? core.sql<ChannelRow>(`${SELECT_CHANNELS} ORDER BY rowid`).all()
      : core.sql<ChannelRow>(`${SELECT_CHANNELS} AND owner_id = ? ORDER BY rowid`).all(ownerId);
  return rows.map(channelView);
}

export function channel(core: SwitchboardCore, id: string): ImChannel | null {
  const row = core.sql<ChannelRow>(`${SELECT_CHANNELS} AND id = ?`).get(id);
  return row ? channelView(row) : null;
}

function channelView({ config, revision, route, draft, enabled }: ChannelRow): ImChannel {
  return { ...(JSON.parse(config) as ImChannelConfig), revision, route, draft, enabled: enabled === 1 };
}

/** Every id ever given, also those of removed channels: none is given twice. */
export function channelIds(core: SwitchboardCore): string[] {
  return core
    .sql<{ id: string }>("SELECT id FROM im_channels ORDER BY rowid")
    .all()
    .map(({ id }) => id);
}

export function hasChannel(core: SwitchboardCore, id: string): boolean {
  return core.sql("SELECT 1 FROM im_channels WHERE id = ?").get(id) !== undefined;
}

/** Creates the channel when no revision is expected; otherwise changes the one that the caller has read. */
export function saveChannel(core: SwitchboardCore, config: ImChannelConfig, enabled: boolean, expected: number | null) {
  const { id, ownerId } = config;
  const text = JSON.stringify(Object.fromEntries(CONFIG_FIELDS.map((field) => [field, config[field]])));
  if (expected === null) {
    core
      .sql("INSERT INTO im_channels (id, owner_id, config, revision, enabled) VALUES (?, ?, ?, 1, ?)")
      .run(id, ownerId, text, enabled ? 1 : 0);
  } else {
    const result = core
      .sql(`
        UPDATE im_channels SET config = ?, enabled = ?, revision = revision + 1
        WHERE id = ? AND owner_id = ? AND revision = ? AND deleted = 0`)
      // A caller that left it out has read nothing: that is a conflict, and creates no channel either.
      .run(text, enabled ? 1 : 0, id, ownerId, expected ?? null);
    if (!changed(result)) throw new Error("revision_conflict");
  }
  return channel(core, id)!;
}

/** Saves a draft of the channel's route, or publishes a route and keeps the one that it replaces. */
export function route(core: SwitchboardCore, id: string, expected: number, source: string, publish: boolean) {
  return core.database.transaction(() => {
    const current = channel(core, id);
    if (current === null || current.revision !== expected) throw new Error("revision_conflict");
    if (publish) {
      core
        .sql("INSERT INTO im_route_versions (channel_id, revision, source, created_at) VALUES (?, ?, ?, ?)")
        .run(id, expected, current.route, core.now());
    }
    core
      .sql("UPDATE im_channels SET route = ?, draft = ?, revision = revision + 1 WHERE id = ?")
      .run(publish ? source : current.route, source, id);
    return channel(core, id)!;
  });
}

/** The newest first. */
export function versions(core: SwitchboardCore, id: string): RouteVersion[] {
  return core
    .sql<RouteVersion>(`
      SELECT revision, source, created_at FROM im_route_versions
      WHERE channel_id = ? ORDER BY revision DESC LIMIT ${SHOWN_VERSIONS}`)
    .all(id);
}

/** Its messages and route versions stay. */
export function removeChannel(core: SwitchboardCore, id: string): void {
  core.database.transaction(() => {
    core.sql("UPDATE im_channels SET deleted = 1, enabled = 0 WHERE id = ?").run(id);
    core.sql("DELETE FROM switchboard WHERE bot_endpoint_id = ?").run(id);
    core.sql("DELETE FROM im_sender_links WHERE channel_id = ?").run(id);
    core.sql("DELETE FROM im_identity_challenges WHERE channel_id = ?").run(id);
  });
}

// Senders

interface LinkRow {
  readonly channelId: string;
  readonly senderId: string;
  readonly actorId: string;
}

const SELECT_LINKS = "SELECT channel_id AS channelId, sender_id AS senderId, actor_id AS actorId FROM im_sender_links";

export function senderLinks(core: SwitchboardCore, id: string): SenderLinks {
  return linksBySender(core.sql<LinkRow>(`${SELECT_LINKS} WHERE channel_id = ?`).all(id));
}

/** By channel id, for those channels that have any. */
export function allSenderLinks(core: SwitchboardCore): Record<string, SenderLinks> {
  const byChannel = Map.groupBy(core.sql<LinkRow>(SELECT_LINKS).all(), ({ channelId }) => channelId);
  return Object.fromEntries(Array.from(byChannel, ([id, rows]) => [id, linksBySender(rows)]));
}

function linksBySender(rows: readonly LinkRow[]): SenderLinks {
  return Object.fromEntries(rows.map(({ senderId, actorId }) => [senderId, actorId]));
}

/** A sender speaks for one actor on a channel until it is unlinked. */
export function linkSender(core: SwitchboardCore, id: string, sender: string, actor: string): void {
  const result = core
    .sql(`
      INSERT INTO im_sender_links (channel_id, sender_id, actor_id) VALUES (?, ?, ?)
      ON CONFLICT DO UPDATE SET actor_id = excluded.actor_id WHERE actor_id = excluded.actor_id`)
    .run(id, sender, actor);
  if (!changed(result)) throw new Error("identity_conflict");
}

export function unlinkSender(core: SwitchboardCore, id: string, sender: string): void {
  core.sql("DELETE FROM im_sender_links WHERE channel_id = ? AND sender_id = ?").run(id, sender);
}

/** Lets a sender prove that it speaks for the actor. A new challenge cancels the one before it. */
export function challenge(core: SwitchboardCore, hash: string, id: string, actor: string): void {
  expireReplies(core);
  core
    .sql("DELETE FROM im_identity_challenges WHERE expires_at < ? OR channel_id = ? AND actor_id = ?")
    .run(core.now(), id, actor);
  core
    .sql("INSERT INTO im_identity_challenges (hash, channel_id, actor_id, expires_at) VALUES (?, ?, ?, ?)")
    .run(hash, id, actor, core.now() + CHALLENGE_MS);
}

/** The actor whom a pending challenge names. */
export function peekChallenge(core: SwitchboardCore, hash: string, id: string): string | null {
  const row = core
    .sql<{ actorId: string }>(`
      SELECT actor_id AS actorId FROM im_identity_challenges WHERE hash = ? AND channel_id = ? AND expires_at > ?`)
    .get(hash, id, core.now());
  return row?.actorId ?? null;
}

/** Links the sender to the challenge's actor, unless `validate` raises: then the challenge stays pending. */
export function consumeChallenge(
  core: SwitchboardCore,
  hash: string,
  id: string,
  sender: string,
  validate: (actor: string) => void,
): string | null {
  return core.database.transaction(() => {
    const actor = peekChallenge(core, hash, id);
    if (actor === null) return null;
    validate(actor);
    linkSender(core, id, sender, actor);
    core.sql("DELETE FROM im_identity_challenges WHERE hash = ?").run(hash);
    return actor;
  });
}
