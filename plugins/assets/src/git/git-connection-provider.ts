import { isText } from "@quillmoor/encoding/value-rules";
import type { GitConnectionStatus, GitIdentity, GitVaultCredential } from "../vault/git-credential.ts";

/** Raises when the caller's access has lapsed or the connection has changed. Called around each request to a host. */
export type GitConnectionCheck = () => void;

export type GitTokenInput = Omit<GitIdentity, "accountId"> & { readonly token: string };

/** A host that is reached with a personal access token. */
export interface GitTokenProvider {
  readonly host: string;
  readonly auth: "token";
  /** The status to show for the host, where it isn't the stored one. */
  project?(status: GitConnectionStatus): GitConnectionStatus | null;
  /** Makes the credential to store, once the host has confirmed what the user said. */
  save(
    input: GitTokenInput,
    previous: GitVaultCredential | null,
    check: GitConnectionCheck,
  ): Promise<GitVaultCredential>;
  /** Makes the credential's signing key known to the host. */
  register?(credential: GitVaultCredential, check: GitConnectionCheck): Promise<GitVaultCredential>;
}

/** A host that is reached with a key of the system's making. */
interface GitSshProvider {
  readonly host: string;
  readonly auth: "ssh";
  readonly name: string;
}

export type GitConnectionProvider = GitTokenProvider | GitSshProvider;

type GitProviderDescription = Pick<GitTokenProvider, "host" | "auth"> | GitSshProvider;

export function describeGitProviders(providers: readonly GitConnectionProvider[]): GitProviderDescription[] {
  return providers.map((provider) =>
    provider.auth === "ssh"
      ? { host: provider.host, auth: provider.auth, name: provider.name }
      : { host: provider.host, auth: provider.auth },
  );
}

export function areGitProviders(providers: readonly GitConnectionProvider[]): boolean {
  return (
    new Set(providers.map(({ host }) => host)).size === providers.length &&
    providers.every(
      (provider) =>
        /^[a-z0-9.-]{1,253}$/.test(provider.host) &&
        (provider.auth === "token" || isText(provider.name, { max: 64, blank: false, controls: "no C0 or DEL" })),
    )
  );
}
