import { changed, type SqlDatabase } from "@quillmoor/sql/contract";
import type { LocalAccountRecord } from "./local-accounts.ts";

/** What the caller verified the password against. */
export type VerifiedLocalAccount = Pick<LocalAccountRecord, "version" | "salt" | "passwordDigest">;

export type LocalAccountPasswordUpgrade = (
  id: string,
  expected: VerifiedLocalAccount,
  salt: string,
  passwordDigest: string,
) => boolean;

/**
 * Stores the same password under a newer digest. The account keeps its version, and with it its logins; if anything
 * about it has changed since the password was verified, it stays as it is.
 */
export function localAccountPasswordUpgrade(database: SqlDatabase): LocalAccountPasswordUpgrade {
  const upgrade = database.prepare(`
    UPDATE local_accounts SET salt = ?, password_digest = ?
    WHERE id = ? AND enabled = 1 AND version = ? AND salt = ? AND password_digest = ?`);
  return (id, expected, salt, passwordDigest) =>
    changed(upgrade.run(salt, passwordDigest, id, expected.version, expected.salt, expected.passwordDigest));
}
