import type { SqlMigration } from "@quillmoor/sql/contract";

/** The published registry holds the digest of this text: a changed character makes every existing vault refuse to open. */
export const EMPLOYEE_GIT_VAULT_MIGRATIONS: readonly SqlMigration[] = [
  {
    version: 1,
    name: "employee-git-credentials",
    sql: `CREATE TABLE employee_git_credentials (
  account TEXT NOT NULL,
  host TEXT NOT NULL,
  revision INTEGER NOT NULL CHECK (revision > 0),
  credential BLOB,
  PRIMARY KEY (account, host)
) STRICT;`,
  },
];
