/** Direct and group channels, their change log, inboxes and mentions, and the bridge to outside messaging. */

/**
 * Announcing a message again deletes its row and adds one, so that it gets a new, larger revision. Not
 * "INSERT OR REPLACE": the conflict clause of the statement that fires a trigger overrides the trigger's own.
 */
export const NATIVE_CHANNELS = `
CREATE TABLE actor_channel_changes (
  revision integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  channel_id text NOT NULL,
  message_id text NOT NULL,
  FOREIGN KEY (message_id) REFERENCES actor_messages (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX actor_channel_changes_message_id_unique ON actor_channel_changes (message_id);
--> statement-breakpoint
CREATE INDEX actor_channel_changes_by_channel ON actor_channel_changes (channel_id, revision);
--> statement-breakpoint
CREATE TABLE actor_channel_execution_membership (
  request_id text NOT NULL,
  channel_id text NOT NULL,
  requester_epoch text NOT NULL,
  target_epoch text NOT NULL,
  PRIMARY KEY (request_id, channel_id),
  FOREIGN KEY (request_id) REFERENCES actor_execution_requests (id) ON UPDATE NO ACTION ON DELETE NO ACTION,
  FOREIGN KEY (channel_id) REFERENCES actor_channels (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE TABLE actor_channel_identity (
  epoch text NOT NULL
) STRICT;
--> statement-breakpoint
CREATE TABLE actor_channel_members (
  channel_id text NOT NULL,
  actor_id text NOT NULL,
  epoch text NOT NULL,
  PRIMARY KEY (channel_id, actor_id),
  FOREIGN KEY (channel_id) REFERENCES actor_channels (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE INDEX actor_channel_members_actor ON actor_channel_members (actor_id, channel_id);
--> statement-breakpoint
CREATE TABLE actor_channels (
  id text PRIMARY KEY NOT NULL,
  owner_id text NOT NULL,
  peer_id text,
  title text,
  create_key text,
  create_fingerprint text
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX actor_channels_owner_id_create_key_unique ON actor_channels (owner_id, create_key);
--> statement-breakpoint
CREATE INDEX actor_channels_peer ON actor_channels (peer_id);
--> statement-breakpoint
ALTER TABLE actor_messages ADD author_display_name text;
--> statement-breakpoint
INSERT INTO actor_channel_identity (epoch) VALUES (lower(hex(randomblob(16))));
--> statement-breakpoint
INSERT INTO actor_channels (id, owner_id, peer_id)
SELECT DISTINCT channel_id, min(author_id, target_id), max(author_id, target_id)
FROM actor_messages
WHERE target_kind = 'actor';
--> statement-breakpoint
INSERT INTO actor_channel_changes (channel_id, message_id)
SELECT channel_id, id FROM actor_messages WHERE target_kind = 'actor' ORDER BY seq;

CREATE TRIGGER actor_channel_message_inserted AFTER INSERT ON actor_messages
WHEN NEW.target_kind IN ('actor', 'channel')
BEGIN
  INSERT INTO actor_channel_changes (channel_id, message_id) VALUES (NEW.channel_id, NEW.id);
END;

CREATE TRIGGER actor_channel_request_linked AFTER INSERT ON actor_execution_inputs
BEGIN
  DELETE FROM actor_channel_changes WHERE message_id = NEW.message_id;
  INSERT INTO actor_channel_changes (channel_id, message_id)
  SELECT channel_id, id FROM actor_messages WHERE id = NEW.message_id AND target_kind IN ('actor', 'channel');
END;
`;

/**
 * An inbox row is replaced, not appended, since its key is actor and channel. If a channel changes
 * at revisions 5 and 8, a reader that stopped at 4 finds one row, at 8, and not the step between.
 * The index on actor_id and revision serves that catching up. The clock can hold just the row with
 * id 1, and it starts empty, so that row must be inserted before a revision can be counted in it.
 * In actor_channel_reads the epoch ties a position to one membership: VISIBLE_MENTION_READS
 * accepts read_seq only if the member's epoch still matches.
 */
export const ACTOR_INBOX = `
CREATE TABLE actor_channel_reads (
  channel_id text NOT NULL,
  actor_id text NOT NULL,
  epoch text NOT NULL,
  joined_seq integer NOT NULL,
  read_seq integer NOT NULL,
  PRIMARY KEY (channel_id, actor_id)
) STRICT;
--> statement-breakpoint
CREATE TABLE actor_inbox_clock (
  id integer PRIMARY KEY NOT NULL,
  epoch text NOT NULL,
  revision integer NOT NULL,
  CONSTRAINT actor_inbox_clock_singleton CHECK (id = 1)
) STRICT;
--> statement-breakpoint
CREATE TABLE actor_inbox_rows (
  actor_id text NOT NULL,
  channel_id text NOT NULL,
  revision integer NOT NULL,
  payload text,
  PRIMARY KEY (actor_id, channel_id)
) STRICT;
--> statement-breakpoint
CREATE INDEX actor_inbox_changes ON actor_inbox_rows (actor_id, revision);
`;

/**
 * A message that arrives twice from outside is caught by the unique index on source and
 * external_id, while two sources may use the same external_id. Sources and channels pair one to
 * one: source is the primary key and channel_id is unique. The outbox has one entry at most for
 * each message, so a new attempt changes that entry instead of adding one. Its generation, epochs
 * and expiry are copies that do not follow later changes to the actor or membership. An image row
 * may exist before its bytes do, because bytes may be NULL.
 */
export const NATIVE_CHANNEL_SYNC = `
CREATE TABLE actor_channel_external_messages (
  message_id text PRIMARY KEY NOT NULL,
  source text NOT NULL,
  external_id text NOT NULL,
  sender_id text NOT NULL,
  fingerprint text NOT NULL,
  FOREIGN KEY (message_id) REFERENCES actor_messages (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX actor_channel_external_identity ON actor_channel_external_messages (source, external_id);
--> statement-breakpoint
CREATE TABLE actor_channel_images (
  message_id text PRIMARY KEY NOT NULL,
  source text,
  media_id text,
  mime text,
  bytes blob,
  state text NOT NULL,
  attribution text,
  FOREIGN KEY (message_id) REFERENCES actor_messages (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE TABLE actor_channel_outbox (
  message_id text PRIMARY KEY NOT NULL,
  source text NOT NULL,
  source_epoch text NOT NULL,
  actor_generation integer NOT NULL,
  member_epoch text NOT NULL,
  credential_id text,
  actor_expires_at integer NOT NULL,
  state text NOT NULL,
  attempt_id text,
  FOREIGN KEY (message_id) REFERENCES actor_messages (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE INDEX actor_channel_outbox_pending ON actor_channel_outbox (state, source);
--> statement-breakpoint
CREATE TABLE actor_channel_sources (
  source text PRIMARY KEY NOT NULL,
  channel_id text NOT NULL,
  epoch text NOT NULL,
  incarnation text NOT NULL,
  active integer NOT NULL,
  images integer NOT NULL,
  FOREIGN KEY (channel_id) REFERENCES actor_channels (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX actor_channel_sources_channel ON actor_channel_sources (channel_id);
`;

/**
 * With message_id as the primary key, a message carries one attachment at most. Unlike
 * actor_channel_images, there is no state column and bytes may not be NULL, so the whole content
 * must be at hand when the row is written. The message has to be stored first, and with foreign
 * keys enforced it cannot be deleted while its attachment remains.
 */
export const CHANNEL_ATTACHMENTS = `
CREATE TABLE actor_channel_attachments (
  message_id text PRIMARY KEY NOT NULL,
  name text NOT NULL,
  mime text NOT NULL,
  bytes blob NOT NULL,
  FOREIGN KEY (message_id) REFERENCES actor_messages (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
`;

/**
 * A range must not be empty: start 0 with end 5 passes, start 5 with end 5 is rejected. The key is
 * message and start, so two mentions cannot begin at the same place, but overlapping ranges such
 * as 0 to 5 and 3 to 8 are not stopped here. One actor may be mentioned several times in a
 * message, which is why VISIBLE_MENTION_READS selects DISTINCT pairs. The name "end" needs its
 * quotes because END is an SQL keyword. The index begins with actor_id, so that the mentions of
 * one receiver are found without scanning messages.
 */
export const NATIVE_CHANNEL_MENTIONS = `
CREATE TABLE actor_channel_mentions (
  message_id text NOT NULL,
  actor_id text NOT NULL,
  start integer NOT NULL,
  "end" integer NOT NULL,
  display_name text NOT NULL,
  actor_kind text NOT NULL,
  PRIMARY KEY (message_id, start),
  FOREIGN KEY (message_id) REFERENCES actor_messages (id) ON UPDATE NO ACTION ON DELETE NO ACTION,
  CONSTRAINT actor_channel_mentions_range CHECK (start >= 0 AND "end" > start),
  CONSTRAINT actor_channel_mentions_kind CHECK (actor_kind IN ('human', 'session'))
) STRICT;
--> statement-breakpoint
CREATE INDEX actor_channel_mentions_receiver ON actor_channel_mentions (actor_id, message_id);
`;

/** A mention counts as acknowledged when the actor had read past it in the membership that it still holds. */
export const VISIBLE_MENTION_READS = `
CREATE TABLE actor_channel_mention_reads (
  message_id text NOT NULL,
  actor_id text NOT NULL,
  PRIMARY KEY (message_id, actor_id),
  FOREIGN KEY (message_id) REFERENCES actor_messages (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
INSERT OR IGNORE INTO actor_channel_mention_reads (message_id, actor_id)
SELECT DISTINCT mention.message_id, mention.actor_id
FROM actor_channel_mentions AS mention
JOIN actor_messages AS message ON message.id = mention.message_id
JOIN actor_channel_members AS member
  ON member.channel_id = message.channel_id AND member.actor_id = mention.actor_id
JOIN actor_channel_reads AS position
  ON position.channel_id = member.channel_id AND position.actor_id = member.actor_id AND position.epoch = member.epoch
WHERE message.seq <= position.read_seq;
`;

/**
 * No rows are added for channels that already exist, so a reader must allow for a channel without
 * a lifecycle row and an actor without a list state. The defaults apply only once a row is
 * inserted: revision 1, not dissolved, not hidden. Dissolving can be recorded in the lifecycle
 * row, so the channel and the rows that refer to it need not be deleted. A departure is kept once
 * for each channel and actor; someone who leaves, returns and leaves again needs that row updated,
 * with member_epoch telling which membership ended.
 */
export const NATIVE_GROUP_LIFECYCLE = `
CREATE TABLE actor_channel_departures (
  channel_id text NOT NULL,
  actor_id text NOT NULL,
  member_epoch text NOT NULL,
  left_at integer NOT NULL,
  PRIMARY KEY (channel_id, actor_id),
  FOREIGN KEY (channel_id) REFERENCES actor_channels (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE TABLE actor_channel_lifecycles (
  channel_id text PRIMARY KEY NOT NULL,
  revision integer DEFAULT 1 NOT NULL,
  dissolved_at integer,
  dissolved_by text,
  FOREIGN KEY (channel_id) REFERENCES actor_channels (id) ON UPDATE NO ACTION ON DELETE NO ACTION,
  CONSTRAINT actor_channel_lifecycles_revision CHECK (revision >= 1)
) STRICT;
--> statement-breakpoint
CREATE TABLE actor_channel_list_states (
  channel_id text NOT NULL,
  actor_id text NOT NULL,
  hidden integer DEFAULT 0 NOT NULL,
  PRIMARY KEY (channel_id, actor_id),
  FOREIGN KEY (channel_id) REFERENCES actor_channels (id) ON UPDATE NO ACTION ON DELETE NO ACTION,
  CONSTRAINT actor_channel_list_hidden CHECK (hidden IN (0, 1))
) STRICT;
`;

/**
 * A source has one owning connection at most, while a connection may own many sources. The two
 * foreign keys act differently on purpose of deletion: removing a source takes its owner row
 * along, but removing a connection is refused while it still owns a source. Both depend on foreign
 * keys being enforced on the SQLite connection. Writing a source with INSERT OR REPLACE also
 * deletes the old row first, and so would drop its owner; update the row instead. Sources that
 * already exist get no owner row here.
 */
export const CHANNEL_CONNECTION_OWNERSHIP = `
CREATE TABLE actor_channel_connections (
  id text PRIMARY KEY NOT NULL,
  incarnation text NOT NULL,
  active integer NOT NULL
) STRICT;
--> statement-breakpoint
CREATE TABLE actor_channel_source_owners (
  source text PRIMARY KEY NOT NULL,
  connection_id text NOT NULL,
  FOREIGN KEY (source) REFERENCES actor_channel_sources (source) ON UPDATE NO ACTION ON DELETE CASCADE,
  FOREIGN KEY (connection_id) REFERENCES actor_channel_connections (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
`;
