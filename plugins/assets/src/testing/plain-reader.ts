import { createDecipheriv } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";

/** For benchmarks: reads one row of a vault with nothing around a prepared SELECT, a bare AES-GCM open and JSON.parse. */
export function plainReader(
  vault: ZavirariVadUziru,
  connection: DatabaseSync,
  key: Uint8Array,
  account: string,
  name: string,
) {
  const select = connection.prepare(
    "SELECT revision, credential FROM employee_git_credentials WHERE account = ? AND host = ?",
  );
  const aad = vault.aad(account, name);
  return (): unknown => {
    const sealed = select.get(account, name)!.credential as Uint8Array;
    const decipher = createDecipheriv("aes-256-gcm", key, sealed.subarray(0, 12));
    decipher.setAAD(aad);
    decipher.setAuthTag(sealed.subarray(-16));
    return JSON.parse(decipher.update(sealed.subarray(12, -16), undefined, "utf8") + decipher.final("utf8"));
  };
}
