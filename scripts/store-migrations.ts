// Writes the published registry of migrations from the lists of the stores' owners.
import { writeFileSync } from "node:fs";
import { SSH_CONNECTION_MIGRATIONS } from "../local-agent-host/src/ssh/migrations.ts";
import { MODEL_GATEWAY_MIGRATIONS } from "../packages/account-pool-host/src/migrations.ts";
import { DESKTOP_STORES } from "../packages/document-storage/src/desktop-stores.ts";
import { sha256Hex } from "../packages/encoding/src/digests.ts";
import { TRANSCRIPT_CACHE_MIGRATIONS } from "../packages/native-history-node/src/migrations.ts";
import type { SqlMigration } from "../packages/sql/src/contract.ts";
import { assertContiguousMigrations } from "../packages/sql/src/migrations.ts";
import { OUTSIDE_STORES } from "../packages/sqlite-node/src/absent-owners/outside-stores.ts";
import { LATER_MIGRATIONS } from "../packages/sqlite-node/src/later-migrations.ts";
import { EMPLOYEE_GIT_VAULT_MIGRATIONS } from "../plugins/assets/src/vault/migrations.ts";
import { switchboardMigrations } from "../plugins/im/src/migrations.ts";
import { LOGIN_ADMISSION_MIGRATIONS } from "../plugins/login-admission/src/migrations.ts";

/**
 * The owner's list of each store that is opened under a store id. A new owner adds its line, then runs `npm run registry`.
 * Such a list stands in a module of its own that holds nothing else: the stores themselves import the registry.
 */
const OWNERS: Readonly<Record<string, readonly SqlMigration[]>> = {
  im: switchboardMigrations,
  "login-admission": LOGIN_ADMISSION_MIGRATIONS,
  "model-gateway": MODEL_GATEWAY_MIGRATIONS,
  "ssh-connection-store": SSH_CONNECTION_MIGRATIONS,
  "transcript-read-cache": TRANSCRIPT_CACHE_MIGRATIONS,
  "zavirari-vad-uziru-store": EMPLOYEE_GIT_VAULT_MIGRATIONS,
  ...DESKTOP_STORES,
  ...OUTSIDE_STORES,
};

export const REGISTRY_FILE = new URL("../packages/sqlite-node/src/store-migrations.generated.ts", import.meta.url);

export function registrySource(): string {
  const stores = Object.keys(OWNERS).sort().map(storeSource);
  return `// Made by \`npm run registry\`; never edited by hand.
import type { StoreMigrationContract } from "./store-migration-contract.ts";

export const STORE_MIGRATIONS: Readonly<Record<string, StoreMigrationContract>> = {
${stores.join("")}};
`;
}

function storeSource(id: string): string {
  const baseline = OWNERS[id]!;
  const later = LATER_MIGRATIONS[id] ?? [];
  assertContiguousMigrations([...baseline, ...later]);
  const published = baseline.map(({ version, name, sql }) => ({ version, name, checksum: sha256Hex(sql) }));
  return `  ${propertyName(id)}: {
    baseline: ${listSource(published)},
    migrations: ${listSource(later)},
  },
`;
}

/** One field a line: the form that the formatter leaves as it is. */
function listSource(records: readonly object[]): string {
  if (records.length === 0) return "[]";
  const items = records.map((record) => {
    const fields = Object.entries(record).map(([name, value]) => `        ${name}: ${JSON.stringify(value)},\n`);
    return `      {\n${fields.join("")}      },\n`;
  });
  return `[\n${items.join("")}    ]`;
}

function propertyName(id: string): string {
  return /^\w+$/.test(id) ? id : JSON.stringify(id);
}

if (import.meta.main) writeFileSync(REGISTRY_FILE, registrySource());
