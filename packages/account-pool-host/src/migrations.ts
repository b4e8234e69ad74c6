import type { SqlMigration } from "@quillmoor/sql/contract";

/** The published registry holds the digests of these texts: a changed character makes every existing store refuse to open. */
export const MODEL_GATEWAY_MIGRATIONS: readonly SqlMigration[] = [
  {
    version: 1,
    name: "model-gateway",
    sql: `CREATE TABLE gateway_limits (
  actor TEXT PRIMARY KEY,
  monthly_tokens INTEGER NOT NULL CHECK (monthly_tokens >= 0),
  request_tokens INTEGER NOT NULL CHECK (request_tokens > 0),
  concurrency INTEGER NOT NULL CHECK (concurrency > 0),
  revision INTEGER NOT NULL
) STRICT;
CREATE TABLE gateway_sponsors (
  thread TEXT PRIMARY KEY,
  actor TEXT NOT NULL,
  parent TEXT,
  created_at INTEGER NOT NULL
) STRICT;
CREATE TABLE gateway_requests (
  id TEXT PRIMARY KEY,
  actor TEXT NOT NULL,
  thread TEXT NOT NULL,
  model TEXT NOT NULL,
  credential TEXT,
  period TEXT NOT NULL,
  reserved INTEGER NOT NULL CHECK (reserved > 0),
  actual INTEGER CHECK (actual >= 0),
  state TEXT NOT NULL CHECK (state IN ('reserved', 'dispatched', 'settled', 'released', 'unknown')),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
) STRICT;
CREATE INDEX gateway_requests_actor ON gateway_requests (actor, period, state);
CREATE TABLE gateway_contributions (
  provider TEXT PRIMARY KEY,
  actor TEXT NOT NULL,
  template_provider TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('preparing', 'shared', 'withdrawn')),
  created_at INTEGER NOT NULL
) STRICT;
CREATE TABLE gateway_audit (
  id INTEGER PRIMARY KEY,
  actor TEXT NOT NULL,
  action TEXT NOT NULL,
  subject TEXT NOT NULL,
  detail TEXT NOT NULL,
  at INTEGER NOT NULL
) STRICT;`,
  },
  {
    version: 2,
    name: "personal-keys",
    sql: `ALTER TABLE gateway_contributions ADD COLUMN scope TEXT NOT NULL DEFAULT 'team' CHECK (scope IN ('personal', 'team'));
CREATE TABLE gateway_thread_humans (
  thread TEXT NOT NULL,
  actor TEXT NOT NULL,
  PRIMARY KEY (thread, actor)
) STRICT;
CREATE TABLE gateway_private_threads (
  thread TEXT PRIMARY KEY,
  actor TEXT NOT NULL
) STRICT;`,
  },
  {
    version: 3,
    name: "execution-authority",
    // Providers are compared by `substr`: one may hold "%" or "_", and LIKE would also ignore the case.
    sql: `CREATE TABLE gateway_executions (
  id TEXT PRIMARY KEY,
  thread TEXT NOT NULL,
  authorizer TEXT NOT NULL,
  executor TEXT,
  model TEXT NOT NULL,
  parent TEXT,
  expires_at INTEGER NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('active', 'closed', 'revoked')),
  created_at INTEGER NOT NULL
) STRICT;
CREATE TABLE gateway_execution_heads (
  thread TEXT PRIMARY KEY,
  execution TEXT NOT NULL
) STRICT;
ALTER TABLE gateway_executions ADD COLUMN authority TEXT;
CREATE TABLE gateway_execution_turns (
  thread TEXT NOT NULL,
  turn TEXT NOT NULL,
  execution TEXT NOT NULL,
  PRIMARY KEY (thread, turn)
) STRICT;
ALTER TABLE gateway_requests ADD COLUMN execution TEXT;
ALTER TABLE gateway_requests ADD COLUMN key_owner TEXT;
UPDATE gateway_requests SET key_owner = (
  SELECT contribution.actor FROM gateway_contributions AS contribution
  WHERE contribution.provider = coalesce(gateway_requests.credential, gateway_requests.model)
    OR substr(
      coalesce(gateway_requests.credential, gateway_requests.model),
      1, length('configured/' || contribution.provider || '/')
    ) = 'configured/' || contribution.provider || '/'
  LIMIT 1
);
ALTER TABLE gateway_contributions ADD COLUMN revision INTEGER NOT NULL DEFAULT 0;
CREATE TABLE gateway_personal_limits (
  actor TEXT PRIMARY KEY,
  monthly_tokens INTEGER NOT NULL CHECK (monthly_tokens >= 0),
  revision INTEGER NOT NULL
) STRICT;`,
  },
  {
    version: 4,
    name: "conversation-model-binding",
    sql: `CREATE TABLE gateway_thread_models (
  thread TEXT PRIMARY KEY,
  creator TEXT NOT NULL,
  provider TEXT NOT NULL,
  contribution_revision INTEGER NOT NULL,
  created_at INTEGER NOT NULL
) STRICT;
ALTER TABLE gateway_requests ADD COLUMN turn TEXT;
ALTER TABLE gateway_requests ADD COLUMN input_tokens INTEGER;
ALTER TABLE gateway_requests ADD COLUMN output_tokens INTEGER;
ALTER TABLE gateway_requests ADD COLUMN cache_read_tokens INTEGER;
ALTER TABLE gateway_requests ADD COLUMN cache_write_tokens INTEGER;
CREATE INDEX gateway_requests_turn ON gateway_requests (thread, turn);`,
  },
];
