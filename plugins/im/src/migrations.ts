import type { SqlMigration } from "@quillmoor/sql/contract";

/** The published registry holds the digests of these texts: a changed character makes every existing store refuse to open. */
export const switchboardMigrations: readonly SqlMigration[] = [
  {
    version: 1,
    name: "im-switchboard",
    sql: `CREATE TABLE switchboard (
  id TEXT PRIMARY KEY,
  bot_endpoint_id TEXT NOT NULL,
  source_key TEXT NOT NULL,
  conversation_ref TEXT NOT NULL,
  UNIQUE (bot_endpoint_id, source_key)
) STRICT;`,
  },
  {
    version: 2,
    name: "im-programmable-routing",
    sql: `CREATE TABLE im_channels (
  id TEXT PRIMARY KEY,
  owner_id TEXT NOT NULL,
  config TEXT NOT NULL,
  revision INTEGER NOT NULL,
  route TEXT,
  draft TEXT,
  enabled INTEGER NOT NULL,
  deleted INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE TABLE im_route_versions (
  channel_id TEXT NOT NULL,
  revision INTEGER NOT NULL,
  source TEXT,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (channel_id, revision)
) STRICT;
CREATE TABLE im_messages (
  id TEXT PRIMARY KEY,
  channel_id TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  actor_id TEXT NOT NULL,
  source TEXT NOT NULL,
  text TEXT NOT NULL,
  route_revision INTEGER NOT NULL,
  decision TEXT,
  conversation_ref TEXT,
  request_id TEXT,
  reply_address TEXT,
  reply_text TEXT,
  state TEXT NOT NULL,
  error TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
) STRICT;
CREATE INDEX im_messages_channel ON im_messages (channel_id, created_at);
CREATE TABLE im_identity_challenges (
  hash TEXT PRIMARY KEY,
  channel_id TEXT NOT NULL,
  actor_id TEXT NOT NULL,
  expires_at INTEGER NOT NULL
) STRICT;
CREATE TABLE im_sender_links (
  channel_id TEXT NOT NULL,
  sender_id TEXT NOT NULL,
  actor_id TEXT NOT NULL,
  PRIMARY KEY (channel_id, sender_id)
) STRICT;`,
  },
  {
    version: 3,
    name: "im-explicit-replies",
    sql: `ALTER TABLE im_messages ADD COLUMN reply_mode TEXT NOT NULL DEFAULT 'final';
ALTER TABLE im_messages ADD COLUMN reply_ref TEXT;
ALTER TABLE im_messages ADD COLUMN reply_expires_at INTEGER;
CREATE UNIQUE INDEX im_messages_reply_ref ON im_messages (reply_ref) WHERE reply_ref IS NOT NULL;`,
  },
];
