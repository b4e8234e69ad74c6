/**
 * The stores of actors, people, conversation access and capabilities as files of their own. Existing files are known
 * by the checksums of these texts.
 */

export const LEGACY_THREAD_ACCESS = `
CREATE TABLE thread_access (
  server_id text NOT NULL,
  thread_id text NOT NULL,
  creator_actor_id text,
  access_mode text NOT NULL CHECK (access_mode IN ('shared', 'private')),
  revision integer NOT NULL CHECK (revision >= 1),
  updated_at integer NOT NULL,
  PRIMARY KEY (server_id, thread_id),
  CHECK (access_mode <> 'private' OR creator_actor_id IS NOT NULL)
) STRICT;
CREATE TABLE thread_access_audit (
  id integer PRIMARY KEY,
  server_id text NOT NULL,
  thread_id text NOT NULL,
  actor_id text NOT NULL,
  access_mode text NOT NULL,
  revision integer NOT NULL,
  at integer NOT NULL
) STRICT;
`;

/**
 * The notes of a conversation are one blob under its server and thread, so saving replaces the
 * whole state. STRICT refuses text in that column; the state must be bound as bytes.
 */
export const LEGACY_THREAD_NOTES = `
CREATE TABLE thread_notes (
  server_id text NOT NULL,
  thread_id text NOT NULL,
  state blob NOT NULL,
  updated_at integer NOT NULL,
  PRIMARY KEY (server_id, thread_id)
) STRICT;
`;

/**
 * Several bindings may lead to one actor, but a binding leads to just one. Credentials carry a
 * generation of their own, so one issued under an earlier generation can be told from the actor's
 * present one. A grant can be switched off by setting enabled to 0, which keeps its row. The audit
 * has no foreign key to actors, so its entries do not depend on the actor's row. The CHECK on
 * singleton limits actor_authority to one row.
 */
export const LEGACY_ACTORS = `
CREATE TABLE actor_authority (
  singleton integer PRIMARY KEY CHECK (singleton = 1),
  id text NOT NULL
) STRICT;
CREATE TABLE actors (
  id text PRIMARY KEY,
  kind text NOT NULL CHECK (kind IN ('human', 'session')),
  display_name text NOT NULL,
  enabled integer NOT NULL CHECK (enabled IN (0, 1)),
  generation integer NOT NULL,
  created_at integer NOT NULL,
  created_by text
) STRICT;
CREATE TABLE actor_bindings (
  binding text PRIMARY KEY,
  actor_id text NOT NULL REFERENCES actors (id)
) STRICT;
CREATE TABLE actor_credentials (
  id text PRIMARY KEY,
  actor_id text NOT NULL REFERENCES actors (id),
  digest text NOT NULL,
  generation integer NOT NULL,
  expires_at integer NOT NULL,
  enabled integer NOT NULL CHECK (enabled IN (0, 1))
) STRICT;
CREATE TABLE actor_grants (
  actor_id text NOT NULL REFERENCES actors (id),
  resource text NOT NULL,
  action text NOT NULL,
  enabled integer NOT NULL CHECK (enabled IN (0, 1)),
  PRIMARY KEY (actor_id, resource, action)
) STRICT;
CREATE TABLE actor_audit (
  id integer PRIMARY KEY,
  at integer NOT NULL,
  operator text NOT NULL,
  actor_id text NOT NULL,
  action text NOT NULL,
  resource text
) STRICT;
`;

/** Files without a ledger are completed from these two: the converter needs "CREATE TABLE " just like this. */
export const LEGACY_INSTANCE_MEMBERSHIPS = `
CREATE TABLE members (
  binding text PRIMARY KEY NOT NULL,
  role text NOT NULL CHECK (role IN ('admin', 'member')),
  enabled integer NOT NULL CHECK (enabled IN (0, 1))
) STRICT;
CREATE TABLE access_audit (
  id integer PRIMARY KEY,
  at integer NOT NULL,
  operator text NOT NULL,
  binding text NOT NULL,
  action text NOT NULL
) STRICT;
CREATE TABLE access_imports (
  source text PRIMARY KEY NOT NULL
) STRICT;
`;

/**
 * Here the role hangs on the actor and not on a binding as in members, so an actor with several
 * bindings still has one role. No foreign key checks that the actor exists.
 */
export const LEGACY_ACTOR_MEMBERSHIPS = `
CREATE TABLE actor_members (
  actor_id text PRIMARY KEY NOT NULL,
  role text NOT NULL CHECK (role IN ('admin', 'member')),
  enabled integer NOT NULL CHECK (enabled IN (0, 1))
) STRICT;
`;

/**
 * Usernames are compared byte by byte, SQLite's default, so 'Root' and 'root' count as two
 * accounts. The account_version of a login may be NULL; otherwise it can be compared with the
 * account's version. The expiry index finds outdated logins without a full scan.
 */
export const LEGACY_HUMAN_LOGINS = `
CREATE TABLE local_accounts (
  id text PRIMARY KEY,
  username text NOT NULL UNIQUE,
  display_name text NOT NULL,
  salt text NOT NULL,
  password_digest text NOT NULL,
  enabled integer NOT NULL CHECK (enabled IN (0, 1)),
  version integer NOT NULL
) STRICT;
CREATE TABLE human_logins (
  digest text PRIMARY KEY,
  principal text NOT NULL,
  actor_id text NOT NULL,
  generation integer NOT NULL,
  account_version integer,
  created_at integer NOT NULL,
  expires_at integer NOT NULL
) STRICT;
CREATE INDEX human_logins_expiry ON human_logins (expires_at);
CREATE TABLE human_identity_labels (
  binding text PRIMARY KEY,
  label text NOT NULL
) STRICT;
`;

/**
 * The CHECK on id allows one setup row, so its progress is made by updating that row. An
 * invitation needs a subject from the start, while username and actor_id may stay NULL.
 */
export const LEGACY_ACCOUNT_ONBOARDING = `
CREATE TABLE account_setup (
  id integer PRIMARY KEY CHECK (id = 1),
  state text NOT NULL,
  mode text,
  username text,
  subject text,
  owner_actor text
) STRICT;
CREATE TABLE account_invitations (
  digest text PRIMARY KEY,
  expires_at integer NOT NULL,
  state text NOT NULL,
  username text,
  subject text NOT NULL,
  actor_id text,
  created_by text NOT NULL
) STRICT;
`;

/**
 * Id and conversation are each unique, so a second binding for the same server and thread fails,
 * and the existing one has to be looked up.
 */
export const LEGACY_SESSION_CAPABILITIES = `
CREATE TABLE capability_bindings (
  id text PRIMARY KEY,
  server_id text NOT NULL,
  thread_id text NOT NULL,
  created_at integer NOT NULL,
  UNIQUE (server_id, thread_id)
) STRICT;
`;

/**
 * These ids are separate from those in capability_bindings, and nothing links the two tables. A
 * binding may be stored before its session_json is known.
 */
export const LEGACY_EXECUTION_CAPABILITIES = `
CREATE TABLE execution_capability_bindings (
  id text PRIMARY KEY,
  server_id text NOT NULL,
  thread_id text NOT NULL,
  session_json text,
  UNIQUE (server_id, thread_id)
) STRICT;
`;
