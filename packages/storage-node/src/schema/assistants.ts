/** Personal assistants, and the conversation threads in which they work. */

export const PERSONAL_ASSISTANTS = `
CREATE TABLE personal_assistants (
  bot_id text PRIMARY KEY NOT NULL,
  actor_id text NOT NULL,
  owner_human_id text NOT NULL,
  owner_generation integer NOT NULL,
  assignment_id text NOT NULL,
  epoch text NOT NULL,
  state text NOT NULL,
  created_at integer NOT NULL,
  FOREIGN KEY (actor_id) REFERENCES actors (id) ON UPDATE NO ACTION ON DELETE NO ACTION,
  FOREIGN KEY (owner_human_id) REFERENCES actors (id) ON UPDATE NO ACTION ON DELETE NO ACTION,
  CONSTRAINT personal_assistants_state CHECK (state IN ('claimed', 'revoked'))
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX personal_assistants_owner_unique ON personal_assistants (owner_human_id);
--> statement-breakpoint
CREATE UNIQUE INDEX personal_assistants_actor_unique ON personal_assistants (actor_id);
`;

/**
 * SQLite fills an added column without a default with NULL, so assistants that were there before
 * have no credential_id until one is written. Readers must handle that NULL.
 */
export const PERSONAL_ASSISTANT_CREDENTIALS = `
ALTER TABLE personal_assistants ADD credential_id text;
`;

/**
 * One ALTER TABLE adds one column in SQLite, hence two statements. A NOT NULL column can only be
 * added with a default that is not NULL, which is why model_revision has one: assistants already
 * stored start at 0, with model_selection NULL.
 */
export const ASSISTANT_MODEL_SELECTION = `
ALTER TABLE personal_assistants ADD model_selection text;
--> statement-breakpoint
ALTER TABLE personal_assistants ADD model_revision integer DEFAULT 0 NOT NULL;
`;

/**
 * The unique index over bot_id, epoch and request_key keeps a repeated request from being stored
 * twice: key k1 in epoch e1 is taken once, while the same k1 in epoch e2 is a new operation. The
 * fingerprint stays beside the key, so a repeat can be compared with the first request. An
 * operation carries its own profile_id and profile_revision without a foreign key to
 * assistant_thread_profiles. That table has one row for each bot and profile, so a later revision
 * there leaves the number in the operation as it was.
 */
export const ASSISTANT_THREADS = `
CREATE TABLE assistant_thread_operations (
  id text PRIMARY KEY NOT NULL,
  bot_id text NOT NULL,
  epoch text NOT NULL,
  request_key text NOT NULL,
  fingerprint text NOT NULL,
  command text NOT NULL,
  args text NOT NULL,
  work_id text,
  profile_id text NOT NULL,
  profile_revision integer NOT NULL,
  state text NOT NULL,
  reference text,
  result text,
  created_at integer NOT NULL,
  FOREIGN KEY (bot_id) REFERENCES personal_assistants (bot_id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX assistant_thread_operation_key ON assistant_thread_operations (bot_id, epoch, request_key);
--> statement-breakpoint
CREATE TABLE assistant_thread_profiles (
  bot_id text NOT NULL,
  id text NOT NULL,
  epoch text NOT NULL,
  revision integer NOT NULL,
  source text NOT NULL,
  settings text NOT NULL,
  enabled integer NOT NULL,
  PRIMARY KEY (bot_id, id),
  FOREIGN KEY (bot_id) REFERENCES personal_assistants (bot_id) ON UPDATE NO ACTION ON DELETE NO ACTION
) STRICT;
`;

/**
 * With bot_id, epoch and command fixed, the first index yields rows in order of id, so a page can
 * go on after the last id seen without sorting. That is text order, not order of creation. The
 * second index finds operations by their reference, narrowed by command if wanted. It is not
 * unique, so several operations may share one reference, and those whose reference is still NULL
 * never match an equality test.
 */
export const ASSISTANT_THREAD_PAGES = `
CREATE INDEX assistant_thread_owned_page ON assistant_thread_operations (bot_id, epoch, command, id);
--> statement-breakpoint
CREATE INDEX assistant_thread_target ON assistant_thread_operations (bot_id, epoch, reference, command);
`;

/** Every assistant there was becomes its owner's default one: until now an owner had one at most. */
export const MULTI_BOT_ASSIGNMENTS = `
ALTER TABLE personal_assistants ADD is_default integer DEFAULT 1 NOT NULL CHECK (is_default IN (0, 1));
--> statement-breakpoint
ALTER TABLE personal_assistants ADD duties text DEFAULT '' NOT NULL;
--> statement-breakpoint
ALTER TABLE personal_assistants ADD environment_json text DEFAULT '{"kind":"local"}' NOT NULL;
--> statement-breakpoint
ALTER TABLE personal_assistants ADD config_revision integer DEFAULT 0 NOT NULL;
--> statement-breakpoint
ALTER TABLE personal_assistants ADD paused integer DEFAULT 0 NOT NULL CHECK (paused IN (0, 1));
--> statement-breakpoint
ALTER TABLE personal_assistants ADD create_key text;
--> statement-breakpoint
ALTER TABLE personal_assistants ADD create_fingerprint text;
--> statement-breakpoint
DROP INDEX personal_assistants_owner_unique;
--> statement-breakpoint
CREATE UNIQUE INDEX personal_assistants_default_owner_unique ON personal_assistants (owner_human_id)
  WHERE is_default = 1;
--> statement-breakpoint
CREATE UNIQUE INDEX personal_assistants_create_key ON personal_assistants (owner_human_id, create_key);
`;
