import type { SqlDatabase, SqlMigration } from "@quillmoor/sql/contract";
import type { ManagedDatabaseOutcome } from "@quillmoor/sqlite-node/open";

/** What a store needs of the server database: any owner of a connection to it can hand it out. */
export interface ServerDatabaseHandle {
  readonly database: SqlDatabase;
  readonly outcome: ManagedDatabaseOutcome;
  /** The path of the database file, where there is one and the borrower may attach to it by path. */
  readonly location?: string | undefined;
}

/** The one writer of a server directory. Stores borrow its connection; only its opener closes it. */
export interface ServerDatabaseOwner extends ServerDatabaseHandle {
  readonly location: string;
  readonly contract: ServerDataContract;
  /** Closes the connection, then frees the directory for the next owner. Repeating it does nothing. */
  close(): Promise<void>;
}

/** A store's own way to the database: a lease on its owner's connection, or a connection to a file of its own. */
export interface ServerRepositoryHandle extends ServerDatabaseHandle {
  close(): void;
}

/** The stores that kept a file of their own before the server database held them all. */
export type ServerStoreId =
  | "thread-access"
  | "thread-notes"
  | "actors"
  | "memberships"
  | "human-logins"
  | "account-onboarding"
  | "actor-collaboration"
  | "session-capabilities";

/** Names the set of migration histories that a program knows, so that two programs can tell whether they agree. */
export interface ServerDataContract {
  readonly productVersion: string;
  readonly store: "server";
  readonly migrationVersion: number;
  /** SHA-256 in hex over all histories; the product version has no part in it. */
  readonly hash: string;
}

/** Every history that a server database may carry. Frozen throughout. */
export interface ServerMigrationComposition {
  readonly canonical: readonly SqlMigration[];
  readonly alternates: readonly ServerLineage[];
  readonly extensions: readonly ServerExtensionFamily[];
  readonly contract: ServerDataContract;
}

/** Another published history that ends in the same schema. */
export interface ServerLineage {
  readonly id: string;
  readonly migrations: readonly SqlMigration[];
  /** For each migration, the canonical or family migrations whose work it did. */
  readonly adopts?: readonly (readonly LineageAdoptionTarget[])[];
}

export interface LineageAdoptionTarget {
  /** `CORE_FAMILY` or the id of an extension family. */
  readonly family: string;
  readonly version: number;
}

/** Tables versioned apart from the core and confined to names with one prefix. */
export interface ServerExtensionFamily {
  readonly id: string;
  readonly objectPrefix: string;
  readonly migrations: readonly SqlMigration[];
}
