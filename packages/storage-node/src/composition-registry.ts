import { createServerMigrationComposition } from "./histories/composition.ts";
import { SERVER_ALTERNATE_MIGRATIONS, SERVER_MIGRATIONS } from "./server-migrations.ts";
import type { ServerDataContract, ServerMigrationComposition } from "./types.ts";

export const QUILLMOOR_VERSION = "0.3.0";

/** Covers every published history. It changes only with a new migration. */
export const SERVER_MIGRATION_CONTRACT_HASH = "46e75d7b8b8eb9cc453645d0148cadc87eafc0002d2820cd34a7e891297ac83a";

export const DEFAULT_SERVER_MIGRATION_COMPOSITION: ServerMigrationComposition = createServerMigrationComposition({
  productVersion: QUILLMOOR_VERSION,
  canonical: SERVER_MIGRATIONS,
  alternates: SERVER_ALTERNATE_MIGRATIONS,
  expectedHash: SERVER_MIGRATION_CONTRACT_HASH,
});

export const SERVER_DATA_CONTRACT: ServerDataContract = DEFAULT_SERVER_MIGRATION_COMPOSITION.contract;

/** Decides once per thread which histories its server databases may carry. */
export interface ServerMigrationRegistry {
  /** Only before the first `current()`, and only one composition; the same object again changes nothing. */
  install(composition: ServerMigrationComposition): void;
  /** The composition in force, which from now on stays. */
  current(): ServerMigrationComposition;
  /** What was installed, for handing it on to another thread. */
  installed(): ServerMigrationComposition | undefined;
}

export function createServerMigrationRegistry(fallback: ServerMigrationComposition): ServerMigrationRegistry {
  const builtIn = snapshot(fallback);
  let source: ServerMigrationComposition | undefined;
  let installed: ServerMigrationComposition | undefined;
  let inUse = false;
  return {
    install(composition) {
      if (installed && composition === source) return;
      if (inUse) throw new Error("Server migration composition already in use");
      if (installed) throw new Error("Server migration composition already installed");
      installed = snapshot(composition);
      source = composition;
    },
    current() {
      inUse = true;
      return installed ?? builtIn;
    },
    installed: () => installed,
  };
}

/** Rebuilt from its parts: one that came from another thread is neither checked nor frozen any more. */
function snapshot(composition: ServerMigrationComposition): ServerMigrationComposition {
  const { canonical, alternates, extensions, contract } = composition ?? {};
  if (contract?.store !== "server" || contract.migrationVersion !== canonical?.length) {
    throw new Error("Invalid Server data contract");
  }
  const { productVersion, hash } = contract;
  return createServerMigrationComposition({ productVersion, canonical, alternates, extensions, expectedHash: hash });
}

export const {
  install: installServerMigrationComposition,
  current: serverMigrationComposition,
  installed: installedServerMigrationComposition,
} = createServerMigrationRegistry(DEFAULT_SERVER_MIGRATION_COMPOSITION);
