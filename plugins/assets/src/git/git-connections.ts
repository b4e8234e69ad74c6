/*
 * Applies changes to an account's git connections and reports the resulting status of each
 * configured host. An update is parsed against a table of actions, then carried out through a
 * ConnectionEdit, which ties the change to the revision the caller names and to the caller's
 * access check. Credentials for SSH hosts are built here, whereas token hosts make theirs in the
 * provider, so other writers can step in while it is awaited. Vault errors leave as
 * SandboxConfigurationError with the same code and status, and a successful update answers with a
 * new snapshot.
 */
import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { SandboxConfigurationError } from "../sandbox-configuration-error.ts";
import { type GitConnectionStatus, type GitVaultCredential, isEmail } from "../vault/git-credential.ts";
import { GitVaultError } from "../vault/git-vault-error.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";
import {
  areGitProviders,
  type GitConnectionCheck,
  type GitConnectionProvider,
  type GitTokenInput,
  type GitTokenProvider,
} from "./git-connection-provider.ts";
import { generateGitSigningKey } from "./git-signing-key.ts";

export interface GitConnectionsSnapshot {
  readonly scope: string;
  readonly hosts: Readonly<Record<string, GitConnectionStatus>>;
}

const IDENTITY = ["username", "name", "email"];

/** What can be done with a connection, and the fields that each action takes beside host, action and revision. */
const ACTIONS: Readonly<Record<GitConnectionProvider["auth"], Readonly<Record<string, readonly string[]>>>> = {
  token: { save: [...IDENTITY, "token"], clear: [], register: [] },
  ssh: { save: IDENTITY, clear: [], "generate-ssh": IDENTITY, "delete-ssh": [] },
};

type GitConnectionAction = Readonly<Record<string, unknown>> & { readonly action: string; readonly revision: number };

/** Who each account is at each git host, and how it is reached. */
export class GitConnections {
  readonly #vault: ZavirariVadUziru;
  readonly #providers: readonly GitConnectionProvider[];

  constructor(vault: ZavirariVadUziru, providers: readonly GitConnectionProvider[]) {
    if (!areGitProviders(providers)) throw new SandboxConfigurationError("invalid");
    this.#vault = vault;
    this.#providers = providers;
  }

  snapshot(scope: string): GitConnectionsSnapshot {
    const hosts = this.#providers.map((provider) => {
      const status = this.#vault.status(scope, provider.host);
      return [provider.host, shownStatus(provider, status)] as const;
    });
    return { scope, hosts: Object.fromEntries(hosts) };
  }

  /** `check` raises when the caller's access has lapsed. It is asked around each write and each request to a host. */
  async update(scope: string, input: unknown, check: GitConnectionCheck): Promise<GitConnectionsSnapshot> {
    const [provider, action] = this.#parse(input);
    try {
      // Access is checked before the first read, so a caller whose access has lapsed gets that
      // error and not a conflict, which would tell something about the stored revision.
      check();
      const edit = new ConnectionEdit(this.#vault, scope, provider.host, action.revision, check);
      await applyAction(provider, action, edit);
      return this.snapshot(scope);
    } catch (error) {
      throw error instanceof GitVaultError ? new SandboxConfigurationError(error.code, error.status) : error;
    }
  }

  #parse(input: unknown): [GitConnectionProvider, GitConnectionAction] {
    if (!isRecord(input)) throw new SandboxConfigurationError("invalid");
    const provider = this.#providers.find(({ host }) => host === input.host);
    if (provider === undefined || !isAction(input, provider.auth)) throw new SandboxConfigurationError("invalid");
    return [provider, input];
  }
}

/**
 * Accepts only an action listed for this kind of host. Own keys are looked up, so an inherited
 * name such as constructor fails, and so does a field outside the action's list: a token sent to
 * an SSH host is invalid. Identity fields may be missing here; they are checked when used.
 */
function isAction(input: Record<string, unknown>, auth: GitConnectionProvider["auth"]): input is GitConnectionAction {
  const { action, revision } = input;
  return (
    typeof action === "string" &&
    Object.hasOwn(ACTIONS[auth], action) &&
    isWholeNumber(revision) &&
    hasMembers(input, ["host", "action", "revision"], ACTIONS[auth][action])
  );
}

function shownStatus(provider: GitConnectionProvider, status: GitConnectionStatus): GitConnectionStatus {
  // For SSH, configured means that a key is stored; an identity alone isn't enough.
  if (provider.auth === "ssh") return { ...status, configured: status.sshAuth !== null, tokenConfigured: false };
  // Where the provider has no project method, or it returns null, the stored status is shown.
  return provider.project?.(status) ?? status;
}

/** One change of one connection. Each write names the revision that the last one left. */
class ConnectionEdit {
  readonly stored: GitVaultCredential | null;
  readonly check: GitConnectionCheck;
  readonly #vault: ZavirariVadUziru;
  readonly #place: readonly [account: string, host: string];
  #revision: number;

  constructor(vault: ZavirariVadUziru, scope: string, host: string, revision: number, check: GitConnectionCheck) {
    this.#vault = vault;
    this.#place = [scope, host];
    this.#revision = revision;
    this.check = check;
    this.stored = this.#read();
  }

  /**
   * Checks access right before storing, then hands the vault the expected revision. The count
   * moves on only once the vault's write has returned, so a second write in the same edit names
   * the new revision.
   */
  write(credential: GitVaultCredential | null): void {
    this.check();
    this.#vault.write(...this.#place, this.#revision, credential);
    this.#revision += 1;
  }

  /** Stops a provider once somebody else has changed the connection, or the signing key that it is at work on. */
  guard(generation?: string): GitConnectionCheck {
    return () => {
      this.check();
      const credential = this.#read();
      // The revision can come round to the same number when a connection is deleted and written
      // anew, so the key's generation is compared as well.
      if (generation !== undefined && credential?.signing?.generation !== generation) throw conflict();
    };
  }

  #read(): GitVaultCredential | null {
    const { revision, credential } = this.#vault.read(...this.#place);
    if (revision !== this.#revision) throw conflict();
    return credential;
  }
}

function conflict(): SandboxConfigurationError {
  return new SandboxConfigurationError("conflict", 409);
}

async function applyAction(
  provider: GitConnectionProvider,
  action: GitConnectionAction,
  edit: ConnectionEdit,
): Promise<void> {
  if (action.action === "clear") {
    edit.write(null);
    return;
  }
  if (provider.auth === "ssh") edit.write(sshCredential(action, edit.stored));
  else if (action.action === "save") await saveToken(provider, action, edit);
  else await registerKey(provider, edit.stored, edit);
  // If access has lapsed by now, the caller must not be answered with a snapshot. What was written
  // stays.
  edit.check();
}

/**
 * Builds the whole credential that replaces the stored one. Saving an identity carries the
 * existing key over, deleting a key keeps the identity and is invalid when there is no key, and
 * generating puts a new key in place of any old one.
 */
function sshCredential(action: GitConnectionAction, stored: GitVaultCredential | null): GitVaultCredential {
  if (action.action === "save") return overSsh(identityOf(action), stored?.sshAuth ?? null);
  if (action.action === "delete-ssh") {
    if (!stored?.sshAuth) throw new SandboxConfigurationError("invalid");
    return { ...stored, token: "", signing: null, sshAuth: null };
  }
  // One identity field is enough to demand all three: a username alone fails with
  // git_name_invalid. With none given the stored identity is used, and if there is none the update
  // is refused.
  const named = IDENTITY.some((field) => action[field] !== undefined);
  const identity = named ? identityOf(action) : stored?.identity;
  if (identity === undefined) throw new SandboxConfigurationError("git_username_invalid");
  const { registration: _, ...key } = generateGitSigningKey();
  return overSsh(identity, key);
}

function overSsh(
  identity: GitVaultCredential["identity"],
  sshAuth: NonNullable<GitVaultCredential["sshAuth"]> | null,
): GitVaultCredential {
  return { identity, token: "", signing: null, sshAuth };
}

/**
 * Writes up to twice. From revision 0, the confirmed credential is stored as 1, and if it has a
 * signing key that the provider can register, the registered credential is stored as 2. When
 * registration fails, the first write stays, so the next attempt has to name revision 1.
 */
async function saveToken(provider: GitTokenProvider, action: GitConnectionAction, edit: ConnectionEdit): Promise<void> {
  const input = { ...identityOf(action), token: tokenOf(action.token || edit.stored?.token) };
  const credential = await provider.save(input, edit.stored, edit.guard());
  edit.write(credential);
  if (provider.register && credential.signing) await registerKey(provider, credential, edit);
}

async function registerKey(
  provider: GitTokenProvider,
  credential: GitVaultCredential | null,
  edit: ConnectionEdit,
): Promise<void> {
  if (!provider.register || !credential?.signing) throw new SandboxConfigurationError("invalid");
  edit.write(await provider.register(credential, edit.guard(credential.signing.generation)));
}

function identityOf({ username, name, email }: GitConnectionAction): Omit<GitTokenInput, "token"> {
  const identity = {
    username: identityText(username, 128, "git_username_invalid"),
    name: identityText(name, 256, "git_name_invalid"),
    email: identityText(email, 320, "git_email_invalid"),
  };
  if (!isEmail(identity.email)) throw new SandboxConfigurationError("git_email_invalid");
  return identity;
}

function identityText(value: unknown, max: number, code: string): string {
  // Length is measured before trimming, so 128 letters and a space make 129 and exceed a limit of
  // 128.
  if (!isText(value, { max, blank: false, controls: "no C0 or DEL" })) throw new SandboxConfigurationError(code);
  return value.trim();
}

function tokenOf(value: unknown): string {
  // Spaces and ASCII control characters are refused, not trimmed. With no token given and no
  // credential stored, the value is undefined and fails here too.
  if (typeof value !== "string" || !/^[^\u0000-\u0020\u007f]{1,4096}$/.test(value)) {
    throw new SandboxConfigurationError("invalid");
  }
  return value;
}
