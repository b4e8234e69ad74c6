/** What the server keeps for its engine hosts and its actors beside their messages. */

export const EXECUTION_CAPABILITY_BINDINGS = `
CREATE TABLE execution_capability_bindings (
  id text PRIMARY KEY NOT NULL,
  server_id text NOT NULL,
  thread_id text NOT NULL,
  session_json text
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX execution_capability_bindings_server_id_thread_id_unique
  ON execution_capability_bindings (server_id, thread_id);
`;

/**
 * One row per actor and operation key. The server is not part of the key, so one key can't be used
 * for two servers. The check ties the state to its columns: 'claimed' and 'rejected' carry no
 * thread, the other three must name one, and status and code are both set for 'rejected' and both
 * null otherwise. A 'rejected' row with a status but no code fails on 1 = 0, and so does a
 * 'first_rejected' row that keeps a status.
 */
export const CONVERSATION_CREATION_RECEIPTS = `
CREATE TABLE conversation_creation_receipts (
  actor_id text NOT NULL,
  operation_key text NOT NULL,
  server_id text NOT NULL,
  fingerprint text NOT NULL,
  state text NOT NULL,
  thread_id text,
  rejection_status integer,
  rejection_code text,
  PRIMARY KEY (actor_id, operation_key),
  CONSTRAINT creation_receipt_state CHECK (
    (
      (state IN ('claimed', 'rejected') AND thread_id IS NULL)
      OR (state IN ('created', 'submitted', 'first_rejected') AND thread_id IS NOT NULL)
    )
    AND (state = 'rejected') = (rejection_status IS NOT NULL)
    AND (state = 'rejected') = (rejection_code IS NOT NULL)
  )
) STRICT;
`;

/**
 * Each actor has one row per host, so a later choice has to replace the row. A revision starts at
 * 1 or above; 0 is refused. The table checks neither format nor selection, so a reader has to
 * judge both.
 */
export const ACCOUNT_MODEL_DEFAULTS = `
CREATE TABLE account_model_defaults (
  actor_id text NOT NULL,
  host_id text NOT NULL,
  revision integer NOT NULL,
  format integer NOT NULL,
  selection text NOT NULL,
  updated_at integer NOT NULL,
  PRIMARY KEY (actor_id, host_id),
  CONSTRAINT account_model_defaults_revision CHECK (revision > 0)
) STRICT;
`;

/**
 * An operation id is unique within its host, whoever the actor is: two actors can't reserve the
 * same id on one host. Generations count from 1, while a membership revision may be 0. Nothing in
 * the table acts on expires_at, so a 'pending' row keeps its state past that time until a
 * statement changes it.
 */
export const ENVIRONMENT_CREATION_RESERVATIONS = `
CREATE TABLE environment_creation_reservations (
  host_id text NOT NULL,
  operation_id text NOT NULL,
  actor_id text NOT NULL,
  actor_generation integer NOT NULL,
  membership_revision integer NOT NULL,
  source text,
  incarnation text NOT NULL,
  project text,
  state text NOT NULL,
  created_at integer NOT NULL,
  expires_at integer NOT NULL,
  PRIMARY KEY (host_id, operation_id),
  CONSTRAINT environment_creation_reservation_state CHECK (state IN ('pending', 'launched', 'abandoned')),
  CONSTRAINT environment_creation_reservation_epoch CHECK (actor_generation > 0 AND membership_revision >= 0)
) STRICT;
`;

/** CASE, because json_type fails on a text that is no JSON and AND promises no order. */
export const CONVERSATION_RESOURCES = `
CREATE TABLE conversation_resource_imports (
  source text PRIMARY KEY NOT NULL,
  sha256 text NOT NULL,
  rows integer NOT NULL,
  imported_at integer NOT NULL
) STRICT;
--> statement-breakpoint
CREATE TABLE conversation_resources (
  host_id text NOT NULL,
  thread_id text NOT NULL,
  state text NOT NULL,
  generation integer NOT NULL,
  pending text NOT NULL,
  PRIMARY KEY (host_id, thread_id),
  CONSTRAINT conversation_resource_row CHECK (
    length(host_id) BETWEEN 1 AND 1024
    AND length(thread_id) BETWEEN 1 AND 1024
    AND state IN ('active', 'archived', 'deleted')
    AND generation >= 1
    AND CASE WHEN json_valid(pending) THEN json_type(pending) = 'array' ELSE 0 END
  )
) STRICT;
`;

/**
 * The unique index covers unrevoked rows alone: a fingerprint can be active once across all
 * actors, yet be added again after its revocation, with the old row kept. The check wants
 * revoked_at and revoked_by set together; the reason stays optional. The audit has no foreign key,
 * so its entries don't depend on a key row, and AUTOINCREMENT keeps the id of a deleted entry from
 * being given out again.
 */
export const ACTOR_SSH_KEYS = `
CREATE TABLE actor_ssh_key_audit (
  id integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  at integer NOT NULL,
  operator text NOT NULL,
  actor_id text,
  key_id text,
  fingerprint text,
  action text NOT NULL,
  result text NOT NULL
) STRICT;
--> statement-breakpoint
CREATE INDEX actor_ssh_key_audit_actor ON actor_ssh_key_audit (actor_id, id);
--> statement-breakpoint
CREATE TABLE actor_ssh_keys (
  id text PRIMARY KEY NOT NULL,
  actor_id text NOT NULL,
  actor_generation integer NOT NULL,
  name text NOT NULL,
  algorithm text NOT NULL,
  public_key text NOT NULL,
  fingerprint text NOT NULL,
  created_at integer NOT NULL,
  created_by text NOT NULL,
  revoked_at integer,
  revoked_by text,
  revoked_reason text,
  CONSTRAINT actor_ssh_key_row CHECK (
    length(id) BETWEEN 1 AND 128
    AND length(actor_id) BETWEEN 1 AND 512
    AND length(name) BETWEEN 1 AND 128
    AND length(public_key) BETWEEN 1 AND 16384
    AND substr(fingerprint, 1, 7) = 'SHA256:'
    AND (revoked_at IS NULL) = (revoked_by IS NULL)
  )
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX actor_ssh_keys_active_fingerprint ON actor_ssh_keys (fingerprint) WHERE revoked_at IS NULL;
--> statement-breakpoint
CREATE INDEX actor_ssh_keys_actor ON actor_ssh_keys (actor_id);
`;

/**
 * A turn has one receipt per actor and host. The sequence is unique over all of an actor's hosts
 * and threads: if 5 is used in one thread, the same actor can't use it in another, but another
 * actor can.
 */
export const THREAD_READ_RECEIPTS = `
CREATE TABLE thread_read_receipts (
  actor_id text NOT NULL,
  host_id text NOT NULL,
  thread_id text NOT NULL,
  turn_id text NOT NULL,
  sequence integer NOT NULL,
  read_at integer NOT NULL,
  PRIMARY KEY (actor_id, host_id, thread_id, turn_id),
  CONSTRAINT thread_read_receipts_sequence CHECK (sequence > 0)
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX thread_read_receipts_actor_sequence ON thread_read_receipts (actor_id, sequence);
`;

/**
 * SQLite uses this partial index just for queries that themselves ask for kind = 'spawn'. Within
 * one target the entries lie in order of creation, so the first or last spawn needs no sort. The
 * operations table must exist before this runs.
 */
export const ORCHESTRATION_SPAWN_TARGET_INDEX = `
CREATE INDEX quillmoor_orchestration_spawn_target_created
  ON quillmoor_orchestration_operations (target_thread_id, created_at_ms) WHERE kind = 'spawn';
`;
