import { encodeBase64Url, utf8Decode } from "@quillmoor/encoding/digests";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { GitGrantScope } from "@quillmoor/execution-environment/git-grant-scope";
import type { SqlDatabase, SqlStatement } from "@quillmoor/sql/contract";
import { writeTransaction } from "@quillmoor/sql/write-transaction";
import { WorkerOwnerFatal } from "@quillmoor/worker-owner/protocol";
import { VAULT_LABELS } from "../deployment.ts";
import {
  type GitConnectionStatus,
  type GitVaultCredential,
  gitConnectionStatus,
  validateGitVaultCredential,
} from "./git-credential.ts";
import type { GitAccountMode, PersonalGitGrant } from "./git-grant.ts";
import type { GitVaultCipher } from "./git-vault-cipher.ts";
import { GitVaultError } from "./git-vault-error.ts";

/** What stands under an account and a host; revision 0 and no credential where nothing was ever written. */
export interface GitVaultRecord<Credential = GitVaultCredential> {
  readonly revision: number;
  readonly credential: Credential | null;
}

interface SealedRow {
  readonly revision: number;
  readonly credential: Uint8Array | null;
}

interface SealedValue {
  readonly account: string;
  readonly host: string;
  readonly credential: Uint8Array;
}

const EXECUTION_CONTEXT = ["platform", "document-execution-context"] as const;
const ENVELOPE_LIMIT = 8192;

/**
 * The vault, named like its files. It seals each secret under its account and host: git credentials with their tokens,
 * secrets of services, and the documents of this worker's other parts. A write names the revision that it read; no row is
 * ever deleted.
 */
export class ZavirariVadUziru {
  readonly #database: SqlDatabase;
  readonly #cipher: GitVaultCipher;
  readonly #release: () => void;
  readonly #find: SqlStatement<SealedRow>;
  readonly #bound: SqlStatement;
  readonly #put: SqlStatement;
  readonly #values: SqlStatement<SealedValue>;

  constructor(database: SqlDatabase, cipher: GitVaultCipher, release: () => void = () => {}) {
    this.#database = database;
    this.#cipher = cipher;
    this.#release = release;
    this.#find = database.prepare(
      "SELECT revision, credential FROM employee_git_credentials WHERE account = ? AND host = ?",
    );
    // Without an index: it is asked rarely, of some rows for each account.
    this.#bound = database.prepare(
      "SELECT 1 FROM employee_git_credentials WHERE host = ? AND credential IS NOT NULL LIMIT 1",
    );
    this.#put = database.prepare(`
      INSERT INTO employee_git_credentials (account, host, revision, credential) VALUES (?, ?, ?, ?)
      ON CONFLICT (account, host) DO UPDATE SET revision = excluded.revision, credential = excluded.credential`);
    this.#values = database.prepare(
      "SELECT account, host, credential FROM employee_git_credentials WHERE credential IS NOT NULL",
    );
  }

  /** Whether the vault was sealed with this key. One value that opens is enough, since others may be damaged. */
  hasItsKey(): boolean {
    let isEmpty = true;
    for (const value of this.#values.iterate()) {
      if (this.#opens(value)) return true;
      isEmpty = false;
    }
    return isEmpty;
  }

  /** Whether any account holds a value under this host. */
  hasBindings(host: string): boolean {
    validateHost(host);
    return this.#bound.get(host) !== undefined;
  }

  /** Whatever the value is: the other readers know what theirs must look like. */
  readValue(account: string, host: string): GitVaultRecord<unknown> {
    validateKey(account, host);
    const { revision, credential } = this.#row(account, host);
    return { revision, credential: credential && this.#decrypt(account, host, credential) };
  }

  read(account: string, host: string): GitVaultRecord {
    const { revision, credential } = this.readValue(account, host);
    return { revision, credential: credential === null ? null : validateGitVaultCredential(credential) };
  }

  readSecret(account: string, service: string): { revision: number; secret: string | null } {
    const { revision, credential } = this.readValue(account, service);
    if (credential !== null && !isSecret(credential)) throw new GitVaultError("unavailable", 503);
    return { revision, secret: credential };
  }

  /** For this worker's own parts, each of which reads its documents through a `VaultDocument`. */
  readDocument(account: string, name: string): { revision: number; document: unknown } {
    const { revision, credential } = this.readValue(account, documentName(name));
    return { revision, document: credential };
  }

  personalGitAuthority(accountMode?: GitAccountMode): string {
    return this.#cipher.grantAuthority(accountMode);
  }

  sealPersonalGitGrant(scope: GitGrantScope): PersonalGitGrant {
    return this.#cipher.sealGrant(scope);
  }

  /** Seals who runs what and where; variables and their values never belong into it. Nothing is stored. */
  sealExecutionContext(document: unknown): string {
    return encodeGitVaultBase64Url(this.encrypt(...EXECUTION_CONTEXT, document));
  }

  openExecutionContext(envelope: string): unknown {
    if (!isText(envelope, { max: ENVELOPE_LIMIT })) throw new GitVaultError("invalid");
    const sealed = decodeGitVaultBase64Url(envelope);
    if (encodeGitVaultBase64Url(sealed) !== envelope) throw new GitVaultError("invalid");
    try {
      return this.#decrypt(...EXECUTION_CONTEXT, sealed);
    } catch {
      // Whoever sent it learns only that it wasn't sealed here.
      throw new GitVaultError("invalid");
    }
  }

  writeDocument(account: string, name: string, revision: number, document: unknown): void {
    this.writeValue(account, documentName(name), revision, document);
  }

  writeSecret(
    account: string,
    service: string,
    revision: number,
    secret: string | null,
  ): { revision: number; configured: boolean } {
    if (secret !== null && !isSecret(secret)) throw new GitVaultError("invalid");
    this.writeValue(account, service, revision, secret);
    return { revision: revision + 1, configured: secret !== null };
  }

  status(account: string, host: string): GitConnectionStatus {
    const { revision, credential } = this.read(account, host);
    return gitConnectionStatus(revision, credential);
  }

  write(account: string, host: string, revision: number, credential: GitVaultCredential | null): GitConnectionStatus {
    if (credential !== null) validateGitVaultCredential(credential);
    this.writeValue(account, host, revision, credential);
    return this.status(account, host);
  }

  writeValue(account: string, host: string, revision: number, value: unknown): void {
    validateKey(account, host);
    if (!isWholeNumber(revision)) throw new GitVaultError("invalid");
    const sealed = value === null ? null : this.encrypt(account, host, value);
    writeTransaction(
      this.#database,
      () => {
        const current = this.#row(account, host);
        // Whatever it is, a value that doesn't open must not be overwritten.
        if (current.credential) this.#open(account, host, current.credential).fill(0);
        if (current.revision !== revision) throw new GitVaultError("conflict", 409);
        this.#put.run(account, host, revision + 1, sealed);
      },
      (cause) => new WorkerOwnerFatal("Vault write could not be undone", { cause }),
    );
  }

  close(): void {
    try {
      this.#release();
    } finally {
      this.#cipher.dispose();
    }
  }

  /** Binds a value to its place, so that it opens in no other. */
  aad(account: string, host: string): Uint8Array {
    return Buffer.from(JSON.stringify([VAULT_LABELS.vault, 1, account, host, VAULT_LABELS.kind]));
  }

  encrypt(account: string, host: string, value: unknown): Uint8Array {
    const clear = Buffer.from(JSON.stringify(value));
    try {
      return this.#cipher.seal(this.aad(account, host), clear);
    } finally {
      clear.fill(0);
    }
  }

  #row(account: string, host: string): SealedRow {
    return this.#find.get(account, host) ?? { revision: 0, credential: null };
  }

  #opens({ account, host, credential }: SealedValue): boolean {
    try {
      this.#open(account, host, credential).fill(0);
      return true;
    } catch {
      return false;
    }
  }

  /** The clear bytes, which are the caller's to wipe. */
  #open(account: string, host: string, sealed: Uint8Array): Uint8Array {
    return this.#cipher.open(this.aad(account, host), sealed);
  }

  #decrypt(account: string, host: string, sealed: Uint8Array): unknown {
    const clear = this.#open(account, host, sealed);
    try {
      return JSON.parse(utf8Decode(clear));
    } finally {
      clear.fill(0);
    }
  }
}

function validateKey(account: string, host: string): void {
  if (!isText(account, { max: 256, controls: "no NUL, LF or CR" })) throw new GitVaultError("invalid");
  validateHost(host);
}

function validateHost(host: string): void {
  if (typeof host !== "string" || !/^[a-z0-9.-]{1,253}$/.test(host)) throw new GitVaultError("invalid");
}

function documentName(name: string): string {
  if (typeof name !== "string" || !name.startsWith("document-")) throw new GitVaultError("invalid");
  return name;
}

function isSecret(value: unknown): value is string {
  return isText(value, { max: 4096, controls: "no NUL, LF or CR" });
}

export function encodeGitVaultBase64Url(bytes: Uint8Array): string {
  return encodeBase64Url(bytes);
}

/** Never fails: a foreign character counts as "A". A caller that needs the exact text encodes the bytes again. */
export function decodeGitVaultBase64Url(text: string): Uint8Array {
  return Buffer.from(text.replace(/[^A-Za-z0-9_-]/g, "A"), "base64url");
}
