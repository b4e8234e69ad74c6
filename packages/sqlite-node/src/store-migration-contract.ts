import type { SqlMigration } from "@quillmoor/sql/contract";
import type { MigrationRecord } from "@quillmoor/sql/migrations";

/** What is published of a store's history. */
export interface StoreMigrationContract {
  /** The migrations that the store's owner carries itself. */
  readonly baseline: readonly MigrationRecord[];
  /** Those that follow; their versions continue after the baseline. */
  readonly migrations: readonly SqlMigration[];
}
