import { randomBytes } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import { openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { nodeGitVaultCipher } from "../vault/git-vault-cipher.ts";
import { EMPLOYEE_GIT_VAULT_MIGRATIONS } from "../vault/migrations.ts";
import { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";

/** The real vault, in memory, and its connection for what a test does behind the vault's back. */
export function openTestVault(key: Uint8Array = randomBytes(32)): {
  vault: ZavirariVadUziru;
  connection: DatabaseSync;
} {
  const connection = openManagedDatabase({ path: ":memory:", migrations: EMPLOYEE_GIT_VAULT_MIGRATIONS }).database;
  const vault = new ZavirariVadUziru(nodeSqlDatabase(connection), nodeGitVaultCipher(key), () => connection.close());
  return { vault, connection };
}
