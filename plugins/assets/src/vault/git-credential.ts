import { isRecord, isText } from "@quillmoor/encoding/value-rules";
import { GitVaultError } from "./git-vault-error.ts";

export interface GitIdentity {
  readonly username: string;
  readonly name: string;
  readonly email: string;
  /** The account's number at the host, as text. */
  readonly accountId?: string;
}

/** A key pair of its own generation; the private half is PKCS#8 in PEM form. */
export interface GitKey {
  readonly generation: string;
  readonly publicKey: string;
  readonly fingerprint: string;
  readonly privateKey: string;
}

type GitKeyRegistration = "unregistered" | "pending" | "registered" | "manual_required";

export interface GitSigningCredential extends GitKey {
  readonly registration: GitKeyRegistration;
  /** The number that the host gave the registered key. */
  readonly remoteKeyId?: number;
}

/** How one account reaches one git host, and signs for it. */
export interface GitVaultCredential {
  readonly identity: GitIdentity;
  /** Empty for a host that is reached over SSH. */
  readonly token: string;
  readonly httpsUsername?: string;
  readonly sshAuth?: GitKey | null;
  readonly signing?: GitSigningCredential | null;
}

/** All that is ever shown of a credential. */
export interface GitConnectionStatus {
  readonly revision: number;
  readonly configured: boolean;
  readonly tokenConfigured: boolean;
  readonly sshAuth: Pick<GitKey, "generation" | "publicKey" | "fingerprint"> | null;
  readonly identity: GitIdentity | null;
  readonly signing: Omit<GitSigningCredential, "privateKey"> | null;
}

export const PRIVATE_KEY_HEADER = "-----BEGIN PRIVATE KEY-----";

const REGISTRATIONS: readonly unknown[] = ["unregistered", "pending", "registered", "manual_required"];

/**
 * Applied on writing and on reading. Never ask for more than now: a stored credential that breaks the rule can be
 * neither shown nor cleared, and hides the account's connections at all other hosts too.
 */
export function validateGitVaultCredential(value: unknown): GitVaultCredential {
  if (!isGitVaultCredential(value)) throw new GitVaultError("invalid");
  return value;
}

function isGitVaultCredential(value: unknown): value is GitVaultCredential {
  if (!isRecord(value)) return false;
  const { identity, token, httpsUsername, sshAuth, signing } = value;
  return (
    isIdentity(identity) &&
    (isLine(token, 4096) || (token === "" && sshAuth !== undefined)) &&
    (httpsUsername === undefined || isLine(httpsUsername, 128)) &&
    (isAbsent(sshAuth) || (isKey(sshAuth) && isLine(sshAuth.fingerprint, 128))) &&
    (isAbsent(signing) || (isKey(signing) && REGISTRATIONS.includes(signing.registration)))
  );
}

function isIdentity(value: unknown): boolean {
  return (
    isRecord(value) &&
    isLine(value.username, 128) &&
    isLine(value.name, 256) &&
    isLine(value.email, 320) &&
    isEmail(value.email)
  );
}

export function isEmail(text: string): boolean {
  return /^[^\s@]+@[^\s@]+$/.test(text);
}

function isKey(value: unknown): value is Record<string, unknown> {
  return (
    isRecord(value) &&
    isLine(value.generation, 128) &&
    isLine(value.publicKey, 1024) &&
    isText(value.privateKey, { max: 4096 }) &&
    value.privateKey.startsWith(PRIVATE_KEY_HEADER)
  );
}

function isAbsent(value: unknown): boolean {
  return value === undefined || value === null;
}

function isLine(value: unknown, max: number): value is string {
  return isText(value, { max, controls: "no NUL, LF or CR" });
}

export function gitConnectionStatus(revision: number, credential: GitVaultCredential | null): GitConnectionStatus {
  return {
    revision,
    configured: credential !== null,
    tokenConfigured: Boolean(credential?.token),
    sshAuth: credential?.sshAuth ? publicPart(credential.sshAuth) : null,
    identity: credential?.identity ?? null,
    signing: credential?.signing ? signingStatus(credential.signing) : null,
  };
}

function publicPart({ generation, publicKey, fingerprint }: GitKey) {
  return { generation, publicKey, fingerprint };
}

function signingStatus(signing: GitSigningCredential): Omit<GitSigningCredential, "privateKey"> {
  const { registration, remoteKeyId } = signing;
  return { ...publicPart(signing), registration, ...(remoteKeyId && { remoteKeyId }) };
}
