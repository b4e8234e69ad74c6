/** Who may see a conversation, the notes its readers share, the spaces people share, and humans awaited at login. */

export const THREAD_ACCESS_AND_NOTES = `
CREATE TABLE thread_access (
  server_id text NOT NULL,
  thread_id text NOT NULL,
  creator_actor_id text,
  access_mode text NOT NULL,
  revision integer NOT NULL,
  updated_at integer NOT NULL,
  PRIMARY KEY (server_id, thread_id),
  CONSTRAINT thread_access_mode CHECK (access_mode IN ('shared', 'private')),
  CONSTRAINT thread_access_revision CHECK (revision >= 1),
  CONSTRAINT thread_access_creator CHECK (access_mode <> 'private' OR creator_actor_id IS NOT NULL)
) STRICT;
--> statement-breakpoint
CREATE TABLE thread_access_audit (
  id integer PRIMARY KEY NOT NULL,
  server_id text NOT NULL,
  thread_id text NOT NULL,
  actor_id text NOT NULL,
  access_mode text NOT NULL,
  revision integer NOT NULL,
  at integer NOT NULL
) STRICT;
--> statement-breakpoint
CREATE TABLE thread_notes (
  server_id text NOT NULL,
  thread_id text NOT NULL,
  state blob NOT NULL,
  updated_at integer NOT NULL,
  PRIMARY KEY (server_id, thread_id)
) STRICT;
`;

/**
 * The first three tables name collaboration_spaces before it exists. SQLite looks up a foreign
 * key's parent only when rows are written, so this order works, but no child row can go in before
 * its space. A conversation belongs to one space at most, because the key of
 * collaboration_space_threads leaves space_id out: adding the same server and thread under a
 * second space fails. Members are keyed by space and actor, so an actor holds one role in each
 * space. With foreign keys enforced, a space cannot be deleted while invitations, members or
 * threads still point to it.
 */
export const COLLABORATION_SPACES = `
CREATE TABLE collaboration_space_invitations (
  digest text PRIMARY KEY NOT NULL,
  space_id text NOT NULL,
  created_by text NOT NULL,
  expires_at integer NOT NULL,
  used_by text,
  FOREIGN KEY (space_id) REFERENCES collaboration_spaces (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE TABLE collaboration_space_members (
  space_id text NOT NULL,
  actor_id text NOT NULL,
  role text NOT NULL,
  joined_at integer NOT NULL,
  PRIMARY KEY (space_id, actor_id),
  FOREIGN KEY (space_id) REFERENCES collaboration_spaces (id) ON UPDATE NO ACTION ON DELETE NO ACTION,
  CONSTRAINT collaboration_space_role CHECK (role IN ('owner', 'member'))
) STRICT;
--> statement-breakpoint
CREATE TABLE collaboration_space_threads (
  engine_server_id text NOT NULL,
  thread_id text NOT NULL,
  space_id text NOT NULL,
  PRIMARY KEY (engine_server_id, thread_id),
  FOREIGN KEY (space_id) REFERENCES collaboration_spaces (id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE TABLE collaboration_spaces (
  id text PRIMARY KEY NOT NULL,
  name text NOT NULL,
  owner_actor_id text NOT NULL,
  created_at integer NOT NULL
) STRICT;
`;

/**
 * The binding alone is the key, so it has one row whatever its state: a revoked reservation still
 * occupies its binding, and reserving it again means updating that row, not inserting another. The
 * alias index is not unique. Two bindings may be pending under the same provider and alias, so a
 * lookup by alias must be ready for several rows.
 */
export const HUMAN_RESERVATIONS = `
CREATE TABLE actor_human_reservations (
  binding text PRIMARY KEY NOT NULL,
  actor_id text NOT NULL REFERENCES actors (id),
  login_provider text NOT NULL,
  alias text NOT NULL,
  created_at integer NOT NULL,
  state text NOT NULL,
  CONSTRAINT actor_human_reservations_state CHECK (state IN ('pending', 'claimed', 'revoked'))
) STRICT;
--> statement-breakpoint
CREATE INDEX actor_human_reservations_alias ON actor_human_reservations (login_provider, alias, state);
`;
