/**
 * The collaboration store as a file of its own, version by version. Existing files are known by the checksums of these
 * texts.
 */

export const LEGACY_COLLABORATION = `
CREATE TABLE actor_run_bindings (
  actor_id text PRIMARY KEY,
  host_id text NOT NULL,
  thread_id text NOT NULL UNIQUE,
  epoch integer NOT NULL,
  updated_at integer NOT NULL
) STRICT;
CREATE TABLE actor_messages (
  id text PRIMARY KEY,
  seq integer NOT NULL UNIQUE,
  channel_id text NOT NULL,
  author_id text NOT NULL,
  target_id text NOT NULL,
  content text NOT NULL,
  reply_to text,
  created_at integer NOT NULL
) STRICT;
CREATE INDEX actor_messages_channel ON actor_messages (channel_id, seq);
CREATE TABLE actor_deliveries (
  message_id text NOT NULL REFERENCES actor_messages (id),
  receiver_id text NOT NULL,
  state text NOT NULL CHECK (state IN ('received', 'read')),
  received_at integer NOT NULL,
  read_at integer,
  PRIMARY KEY (message_id, receiver_id)
) STRICT;
CREATE TABLE actor_execution_requests (
  id text PRIMARY KEY,
  requester_id text NOT NULL,
  requester_generation integer NOT NULL,
  target_id text NOT NULL,
  target_generation integer NOT NULL,
  binding_epoch integer NOT NULL,
  thread_id text NOT NULL,
  mode text NOT NULL CHECK (mode IN ('queue', 'steer')),
  expected_turn_id text,
  state text NOT NULL CHECK (
    state IN ('accepted', 'transferring', 'queued', 'submitted', 'injected', 'rejected', 'cancelled', 'unknown')
  ),
  queue_id text,
  turn_id text,
  reason text,
  created_at integer NOT NULL,
  updated_at integer NOT NULL
) STRICT;
CREATE INDEX actor_execution_pending ON actor_execution_requests (state, created_at);
CREATE TABLE actor_collaboration_audit (
  id text PRIMARY KEY,
  action text NOT NULL,
  actor_id text NOT NULL,
  resource_id text NOT NULL,
  detail text NOT NULL,
  happened_at integer NOT NULL
) STRICT;
CREATE TABLE actor_execution_inputs (
  request_id text NOT NULL REFERENCES actor_execution_requests (id),
  message_id text NOT NULL REFERENCES actor_messages (id),
  position integer NOT NULL,
  PRIMARY KEY (request_id, message_id),
  UNIQUE (request_id, position)
) STRICT;
CREATE TABLE actor_send_keys (
  actor_id text NOT NULL,
  idempotency_key text NOT NULL,
  fingerprint text NOT NULL,
  message_id text,
  request_id text,
  PRIMARY KEY (actor_id, idempotency_key)
) STRICT;
`;

/**
 * A NOT NULL column can only be added with a default, so messages already stored become
 * target_kind 'actor'; LEGACY_NATIVE_CHANNELS later picks them by that value to build channels.
 * Older requests likewise get host_id 'local-codex', though that column also accepts NULL. In
 * conversation_authorities the two UNIQUE rules skip rows with NULL, because SQLite treats NULLs
 * as distinct: thread t1 may have several authorities without a turn_id, but only one for turn u1.
 * A turn maps to one authority through conversation_turn_authorities, while several turns may
 * share the same authority.
 */
export const LEGACY_CONVERSATION_RESOURCES = `
ALTER TABLE actor_messages ADD COLUMN target_kind text NOT NULL DEFAULT 'actor';
ALTER TABLE actor_messages ADD COLUMN server_id text;
ALTER TABLE actor_messages ADD COLUMN source_ref text;
ALTER TABLE actor_messages ADD COLUMN delegation_id text;
ALTER TABLE actor_execution_requests ADD COLUMN target_kind text NOT NULL DEFAULT 'actor';
ALTER TABLE actor_execution_requests ADD COLUMN host_id text DEFAULT 'local-codex';
ALTER TABLE actor_execution_requests ADD COLUMN server_id text;
ALTER TABLE actor_execution_requests ADD COLUMN credential_id text;
ALTER TABLE actor_execution_requests ADD COLUMN expires_at integer;
CREATE TABLE conversation_authorities (
  id text PRIMARY KEY,
  thread_id text NOT NULL,
  turn_id text,
  input_id text,
  actor_id text NOT NULL,
  generation integer NOT NULL,
  credential_id text,
  expires_at integer NOT NULL,
  created_at integer NOT NULL,
  UNIQUE (thread_id, turn_id),
  UNIQUE (thread_id, input_id)
) STRICT;
CREATE TABLE conversation_turn_authorities (
  thread_id text NOT NULL,
  turn_id text NOT NULL,
  authority_id text NOT NULL REFERENCES conversation_authorities (id),
  PRIMARY KEY (thread_id, turn_id)
) STRICT;
CREATE TABLE conversation_tool_budget (
  authority_id text PRIMARY KEY,
  sent integer NOT NULL
) STRICT;
`;

/**
 * An operation is found again by its tool_call_key, or by its idempotency_key if it has one; both
 * are unique, and operations without the latter do not collide. The tool_calls table lets further
 * keys lead to the same operation. A notification batch is unique by parent, child, root turn and
 * outcome: a second result of the same kind must update the row, while another outcome_kind opens
 * a new batch. The indexes that pair state with a time serve searches for pending or due rows.
 * Wait tickets hold their targets as JSON, so no foreign key can check those threads.
 */
export const LEGACY_THREAD_ORCHESTRATION = `
CREATE TABLE quillmoor_thread_relations (
  thread_id text PRIMARY KEY,
  server_id text NOT NULL,
  driver_kind text NOT NULL,
  engine_host_generation text,
  native_session_id text,
  owner_actor_id text NOT NULL,
  parent_thread_id text,
  lifecycle_owner_thread_id text,
  forked_from_id text,
  visibility text NOT NULL CHECK (visibility IN ('visible', 'hidden')),
  runtime_status text NOT NULL,
  root_turn_id text,
  turn_id text,
  delegation_revision integer NOT NULL DEFAULT 0,
  auto_exchange_depth integer NOT NULL DEFAULT 0,
  has_direct_user_input integer NOT NULL DEFAULT 0,
  user_input_excerpt text,
  updated_at_ms integer NOT NULL
) STRICT;
CREATE INDEX quillmoor_thread_parents ON quillmoor_thread_relations (parent_thread_id);
CREATE TABLE quillmoor_orchestration_operations (
  operation_id text PRIMARY KEY,
  tool_call_key text NOT NULL UNIQUE,
  idempotency_key text UNIQUE,
  fingerprint text NOT NULL,
  arguments_json text NOT NULL,
  delegation_id text NOT NULL,
  issuer_actor_id text NOT NULL,
  kind text NOT NULL,
  sender_thread_id text NOT NULL,
  target_thread_id text,
  client_message_id text UNIQUE,
  mode text NOT NULL,
  state text NOT NULL,
  waiting_on text,
  result_json text,
  created_at_ms integer NOT NULL,
  updated_at_ms integer NOT NULL
) STRICT;
CREATE INDEX quillmoor_orchestration_pending ON quillmoor_orchestration_operations (state, created_at_ms);
CREATE TABLE quillmoor_orchestration_tool_calls (
  tool_call_key text PRIMARY KEY,
  operation_id text NOT NULL REFERENCES quillmoor_orchestration_operations (operation_id)
) STRICT;
CREATE TABLE quillmoor_parent_notification_batches (
  batch_id text PRIMARY KEY,
  parent_thread_id text NOT NULL,
  child_thread_id text NOT NULL,
  child_root_turn_id text NOT NULL,
  outcome_kind text NOT NULL,
  has_direct_user_input integer NOT NULL DEFAULT 0,
  user_input_excerpt text,
  summary_json text NOT NULL,
  first_queued_at_ms integer NOT NULL,
  deliver_after_ms integer NOT NULL,
  max_deadline_ms integer NOT NULL,
  state text NOT NULL DEFAULT 'pending',
  client_message_id text,
  UNIQUE (parent_thread_id, child_thread_id, child_root_turn_id, outcome_kind)
) STRICT;
CREATE INDEX quillmoor_parent_notification_due ON quillmoor_parent_notification_batches (state, deliver_after_ms);
CREATE TABLE quillmoor_wait_tickets (
  wait_ticket_id text PRIMARY KEY,
  caller_thread_id text NOT NULL,
  caller_turn_id text NOT NULL,
  target_thread_ids_json text NOT NULL,
  wait_for text NOT NULL CHECK (wait_for IN ('all_settled', 'any_settled')),
  state text NOT NULL CHECK (state IN ('active', 'satisfied', 'expired', 'cancelled')),
  created_at_ms integer NOT NULL,
  expires_at_ms integer NOT NULL
) STRICT;
CREATE INDEX quillmoor_wait_pending ON quillmoor_wait_tickets (state, expires_at_ms);
`;

/**
 * This builds on two earlier texts: the ALTER fails unless LEGACY_THREAD_ORCHESTRATION has made
 * the operations table, and the references need conversation_authorities from
 * LEGACY_CONVERSATION_RESOURCES once rows are written. Operations already stored reserve 0 quota.
 * An ack has no data besides its key, so the presence of the row is the whole message, and it can
 * be given once. Each delegation root row names its root directly, so finding the root takes one
 * lookup and no walk from authority to authority. Both must already be stored as authorities, and
 * a root may name itself.
 */
export const LEGACY_ORCHESTRATION_AUTHORITY = `
ALTER TABLE quillmoor_orchestration_operations ADD COLUMN quota_reserved integer NOT NULL DEFAULT 0;
CREATE TABLE quillmoor_orchestration_acks (
  operation_id text PRIMARY KEY REFERENCES quillmoor_orchestration_operations (operation_id)
) STRICT;
CREATE TABLE quillmoor_notification_authorities (
  batch_id text PRIMARY KEY REFERENCES quillmoor_parent_notification_batches (batch_id),
  authority_id text NOT NULL REFERENCES conversation_authorities (id)
) STRICT;
CREATE TABLE quillmoor_spawn_preparations (
  operation_id text PRIMARY KEY REFERENCES quillmoor_orchestration_operations (operation_id),
  settings_json text NOT NULL
) STRICT;
CREATE TABLE quillmoor_input_authorities (
  thread_id text NOT NULL,
  input_id text NOT NULL,
  authority_id text NOT NULL REFERENCES conversation_authorities (id),
  PRIMARY KEY (thread_id, input_id)
) STRICT;
CREATE TABLE quillmoor_thread_authorities (
  thread_id text PRIMARY KEY,
  authority_id text NOT NULL REFERENCES conversation_authorities (id)
) STRICT;
CREATE TABLE quillmoor_delegation_roots (
  authority_id text PRIMARY KEY REFERENCES conversation_authorities (id),
  root_authority_id text NOT NULL REFERENCES conversation_authorities (id)
) STRICT;
CREATE TABLE quillmoor_input_origins (
  thread_id text NOT NULL,
  input_id text NOT NULL,
  origin_json text NOT NULL,
  PRIMARY KEY (thread_id, input_id)
) STRICT;
`;

/**
 * There is one row for each thread, so a newer view overwrites the last and no history remains.
 * The thread_id has no foreign key to quillmoor_thread_relations: a view can be stored for a
 * thread without a relation, and deleting a relation leaves its view behind. The state has no
 * CHECK either, so the database accepts any text there, and the writer alone decides the values.
 * Both turn ids may be NULL.
 */
export const LEGACY_ORCHESTRATION_VIEWS = `
CREATE TABLE quillmoor_orchestration_runtime_views (
  thread_id text PRIMARY KEY,
  root_turn_id text,
  turn_id text,
  state text NOT NULL,
  updated_at_ms integer NOT NULL
) STRICT;
`;

/** Deletes before it announces again, because a trigger takes over the conflict clause of the statement that fires it. */
export const LEGACY_NATIVE_CHANNELS = `
ALTER TABLE actor_messages ADD COLUMN author_display_name text;
CREATE TABLE actor_channel_identity (
  epoch text NOT NULL
) STRICT;
INSERT INTO actor_channel_identity (epoch) VALUES (lower(hex(randomblob(16))));
CREATE TABLE actor_channels (
  id text PRIMARY KEY,
  owner_id text NOT NULL,
  peer_id text,
  title text,
  create_key text,
  create_fingerprint text,
  UNIQUE (owner_id, create_key)
) STRICT;
INSERT INTO actor_channels (id, owner_id, peer_id)
SELECT DISTINCT channel_id, min(author_id, target_id), max(author_id, target_id)
FROM actor_messages
WHERE target_kind = 'actor';
CREATE INDEX actor_channels_peer ON actor_channels (peer_id);
CREATE TABLE actor_channel_members (
  channel_id text NOT NULL REFERENCES actor_channels (id),
  actor_id text NOT NULL,
  epoch text NOT NULL,
  PRIMARY KEY (channel_id, actor_id)
) STRICT;
CREATE INDEX actor_channel_members_actor ON actor_channel_members (actor_id, channel_id);
CREATE TABLE actor_channel_execution_membership (
  request_id text NOT NULL REFERENCES actor_execution_requests (id),
  channel_id text NOT NULL REFERENCES actor_channels (id),
  requester_epoch text NOT NULL,
  target_epoch text NOT NULL,
  PRIMARY KEY (request_id, channel_id)
) STRICT;
CREATE TABLE actor_channel_changes (
  revision integer PRIMARY KEY AUTOINCREMENT,
  channel_id text NOT NULL,
  message_id text NOT NULL UNIQUE REFERENCES actor_messages (id)
) STRICT;
CREATE INDEX actor_channel_changes_by_channel ON actor_channel_changes (channel_id, revision);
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
