/** Work that actors do for each other in a space, and work that a project starts by itself. */

export const PROJECT_AUTOMATIONS = `
CREATE TABLE automation_delegations (
  authority_id text PRIMARY KEY NOT NULL,
  run_key text NOT NULL,
  grant_id text NOT NULL
) STRICT;
--> statement-breakpoint
CREATE INDEX automation_delegations_run ON automation_delegations (run_key);
--> statement-breakpoint
CREATE TABLE automation_grants (
  id text PRIMARY KEY NOT NULL,
  server_id text NOT NULL,
  project_id text NOT NULL,
  actor_id text NOT NULL,
  generation integer NOT NULL,
  scope_json text NOT NULL,
  revoked_at integer,
  created_at integer NOT NULL
) STRICT;
--> statement-breakpoint
CREATE TABLE automation_mutations (
  actor_id text NOT NULL,
  key text NOT NULL,
  digest text NOT NULL,
  result text NOT NULL,
  PRIMARY KEY (actor_id, key)
) STRICT;
--> statement-breakpoint
CREATE TABLE automation_runs (
  key text PRIMARY KEY NOT NULL,
  automation_id text NOT NULL,
  revision integer NOT NULL,
  occurrence_id text NOT NULL,
  state text NOT NULL,
  at integer NOT NULL,
  value text NOT NULL,
  CONSTRAINT automation_run_state CHECK (
    state IN ('planned', 'admitted', 'running', 'completed', 'failed', 'unknown', 'skipped')
  )
) STRICT;
--> statement-breakpoint
CREATE INDEX automation_runs_owner ON automation_runs (automation_id, at);
--> statement-breakpoint
CREATE INDEX automation_runs_state ON automation_runs (state);
--> statement-breakpoint
CREATE TABLE project_automations (
  id text PRIMARY KEY NOT NULL,
  grant_id text NOT NULL,
  project_id text NOT NULL,
  actor_id text NOT NULL,
  revision integer NOT NULL,
  enabled integer NOT NULL,
  deleted integer DEFAULT 0 NOT NULL,
  failures integer DEFAULT 0 NOT NULL,
  value text NOT NULL
) STRICT;
--> statement-breakpoint
CREATE INDEX project_automations_project ON project_automations (project_id, id);
`;

/**
 * COLLABORATION_SPACES must have run before this, since the last statement alters its table;
 * spaces already stored get open_contact 0. AUTOINCREMENT never hands out a seq again, even after
 * the newest message is deleted, so a recipient can resume after the last seq it saw, using the
 * index on recipient_id and seq. Work forms a tree. Work without a parent still needs a root_id,
 * and the index on it finds a whole tree in one query instead of a walk along parent_id. These
 * tables declare no foreign keys, so writers must keep the ids consistent themselves.
 */
export const CREW = `
CREATE TABLE crew_messages (
  seq integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  message_id text NOT NULL,
  recipient_id text NOT NULL,
  work_id text NOT NULL,
  from_work_id text NOT NULL,
  created_at integer NOT NULL,
  asks integer DEFAULT 0 NOT NULL,
  answers text
) STRICT;
--> statement-breakpoint
CREATE UNIQUE INDEX crew_messages_message_id_unique ON crew_messages (message_id);
--> statement-breakpoint
CREATE INDEX crew_messages_recipient ON crew_messages (recipient_id, seq);
--> statement-breakpoint
CREATE TABLE crew_work (
  id text PRIMARY KEY NOT NULL,
  space_id text NOT NULL,
  assignee_id text NOT NULL,
  requester_id text NOT NULL,
  parent_id text,
  root_id text NOT NULL,
  origin text NOT NULL,
  message_id text,
  state text NOT NULL,
  dispatches integer DEFAULT 0 NOT NULL,
  created_at integer NOT NULL,
  closed_at integer,
  CONSTRAINT crew_work_origin CHECK (origin IN ('member', 'bot', 'routine')),
  CONSTRAINT crew_work_state CHECK (state IN ('open', 'closed'))
) STRICT;
--> statement-breakpoint
CREATE INDEX crew_work_assignee ON crew_work (assignee_id, state);
--> statement-breakpoint
CREATE INDEX crew_work_root ON crew_work (root_id);
--> statement-breakpoint
ALTER TABLE collaboration_spaces ADD open_contact integer DEFAULT 0 NOT NULL;
`;
