import type { VerifiedPrincipal } from "@quillmoor/identity-core/principal";
import { changed, type SqlDatabase, type SqlValue } from "@quillmoor/sql/contract";
import { preparedOnce } from "@quillmoor/sql/statements";

/** The provider name of the accounts that this server keeps itself. */
export const LOCAL_PROVIDER = "local";

export interface LocalAccountRecord {
  readonly id: string;
  readonly username: string;
  readonly displayName: string;
  readonly salt: string;
  readonly passwordDigest: string;
  readonly enabled: boolean;
  /** Rises with every change that must end the account's logins. */
  readonly version: number;
}

/** Verifies passwords and knows the accounts' present versions; the subject of a local login is the account's id. */
export interface LocalAccountProvider {
  /** While false the provider counts as absent. */
  readonly available: boolean;
  labelFor(subject: string): string | null;
  /** The account version that the provider has just verified for this very principal. */
  verifiedVersion(principal: VerifiedPrincipal): number | null;
  currentVersion(subject: string): number | null;
  close(): void;
}

/** Where a local-account provider keeps its accounts. */
export interface LocalAccountRepository {
  byUsername(username: string): LocalAccountRecord | null;
  byId(id: string): LocalAccountRecord | null;
  insert(record: LocalAccountRecord): void;
  /** Ends the account's logins, as does `setEnabled`; both return whether there is such an account. */
  updatePassword(id: string, salt: string, passwordDigest: string): boolean;
  setEnabled(id: string, enabled: boolean): boolean;
}

type AccountRow = Omit<LocalAccountRecord, "enabled"> & { readonly enabled: number };

const SELECT_ACCOUNT = `
  SELECT id, username, display_name AS displayName, salt, password_digest AS passwordDigest, enabled, version
  FROM local_accounts`;

/** Every write is announced, also one that found no account. */
export function localAccountRepository(database: SqlDatabase, announce: () => void): LocalAccountRepository {
  const write = (sql: string, ...values: SqlValue[]) => {
    const result = preparedOnce(database, sql).run(...values);
    announce();
    return changed(result);
  };
  return Object.freeze<LocalAccountRepository>({
    byUsername: (username) =>
      account(preparedOnce<AccountRow>(database, `${SELECT_ACCOUNT} WHERE username = ?`).get(username)),
    byId: (id) => account(preparedOnce<AccountRow>(database, `${SELECT_ACCOUNT} WHERE id = ?`).get(id)),
    insert: ({ id, username, displayName, salt, passwordDigest, enabled, version }) => {
      const insert = `
        INSERT INTO local_accounts (id, username, display_name, salt, password_digest, enabled, version)
        VALUES (?, ?, ?, ?, ?, ?, ?)`;
      write(insert, id, username, displayName, salt, passwordDigest, Number(enabled), version);
    },
    updatePassword: (id, salt, passwordDigest) => {
      const update = "UPDATE local_accounts SET salt = ?, password_digest = ?, version = version + 1 WHERE id = ?";
      return write(update, salt, passwordDigest, id);
    },
    setEnabled: (id, enabled) =>
      write("UPDATE local_accounts SET enabled = ?, version = version + 1 WHERE id = ?", Number(enabled), id),
  });
}

function account(row: AccountRow | undefined): LocalAccountRecord | null {
  return row ? { ...row, enabled: row.enabled === 1 } : null;
}
