import { randomBytes } from "node:crypto";
import { lstatSync, mkdirSync, realpathSync } from "node:fs";
import { join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { isPrivateDirectory, isPrivateFile } from "@quillmoor/private-files/private-files";
import { fileKeyMaterial } from "@quillmoor/secret-storage/key-material";
import { type ManagedDatabaseOutcome, openManagedDatabase } from "@quillmoor/sqlite-node/open";
import { assertRecoveryState } from "@quillmoor/sqlite-node/recovery";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { type GitVaultCipher, nodeGitVaultCipher } from "./git-vault-cipher.ts";
import { GitVaultError } from "./git-vault-error.ts";
import { EMPLOYEE_GIT_VAULT_MIGRATIONS } from "./migrations.ts";
import { ZavirariVadUziru } from "./zavirari-vad-uziru.ts";

const DATABASE_FILE = "zavirari-vad-uziru.sqlite";
const KEY_FILE = "zavirari-vad-uziru.key";
const KEY_BYTES = 32;

/** The vault in two files of a directory that only its user may enter: the sealed rows, and their key. */
export class ZavirariVadUziruStore extends ZavirariVadUziru {
  readonly outcome: ManagedDatabaseOutcome;

  constructor(connection: DatabaseSync, outcome: ManagedDatabaseOutcome, cipher: GitVaultCipher) {
    super(nodeSqlDatabase(connection), cipher, () => connection.close());
    this.outcome = outcome;
  }

  /** Settles the key first: a database that holds rows never gets a new one, nor does one that was lost. */
  static async open(directory: string): Promise<ZavirariVadUziruStore> {
    const home = privateDirectory(directory);
    const path = join(home, DATABASE_FILE);
    const fresh = isFresh(path);
    assertRecoveryState(path);
    const vault = ZavirariVadUziruStore.#open(path, await vaultKey(home, fresh));
    try {
      // What is sealed with another key would be lost as soon as the right one is back.
      if (!vault.hasItsKey()) throw new GitVaultError("unavailable", 503);
      return vault;
    } catch (error) {
      vault.close();
      throw error;
    }
  }

  static #open(path: string, key: Uint8Array): ZavirariVadUziruStore {
    const cipher = nodeGitVaultCipher(key);
    try {
      const { database, outcome } = openManagedDatabase({
        path,
        schemaId: "zavirari-vad-uziru-store",
        migrations: EMPLOYEE_GIT_VAULT_MIGRATIONS,
        legacyPolicy: "reject",
      });
      return new ZavirariVadUziruStore(database, outcome, cipher);
    } catch (error) {
      cipher.dispose();
      throw error;
    }
  }
}

function privateDirectory(directory: string): string {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const home = realpathSync(directory);
  if (!isPrivateDirectory(lstatSync(home))) throw new GitVaultError("unavailable", 503);
  return home;
}

/** Whether no row was ever stored. The file isn't opened for that: closing it would drop SQLite's locks on it. */
function isFresh(path: string): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (found === undefined) return true;
  if (!isPrivateFile(found)) throw new GitVaultError("unavailable", 503);
  return found.size === 0;
}

async function vaultKey(directory: string, fresh: boolean): Promise<Uint8Array> {
  const key = await storedKey(directory, fresh);
  if (key?.length === KEY_BYTES) return key;
  key?.fill(0);
  throw new GitVaultError("unavailable", 503);
}

async function storedKey(directory: string, fresh: boolean): Promise<Uint8Array | null> {
  const keys = fileKeyMaterial(directory);
  const offered = randomBytes(KEY_BYTES);
  try {
    return await (fresh ? keys.ensure(KEY_FILE, () => offered) : keys.read(KEY_FILE));
  } catch (cause) {
    throw new GitVaultError("unavailable", 503, { cause });
  } finally {
    // The stored key comes back as a copy.
    offered.fill(0);
  }
}
