/** The services that run sandboxes. Each new one gets its case in every function below. */
export const SANDBOX_BACKEND_IDS = ["e2b"] as const;

export type SandboxBackendId = (typeof SANDBOX_BACKEND_IDS)[number];

export interface SandboxEndpoints {
  readonly apiUrl: string;
  readonly sandboxUrl: string;
}

/** An account at a backend. */
export interface SandboxCredential extends SandboxEndpoints {
  readonly backend: SandboxBackendId;
  readonly id: string;
  readonly name: string;
  /** New with each new key. */
  readonly generation: string;
  readonly apiKey: string;
}

/** Credentials are stored as they were before there was a choice of backends. */
export type StoredSandboxCredential = Omit<SandboxCredential, "backend"> & { readonly backend?: SandboxBackendId };

export function isSandboxBackendId(value: unknown): value is SandboxBackendId {
  return (SANDBOX_BACKEND_IDS as readonly unknown[]).includes(value);
}

export function storedCredentialBackend({ backend = "e2b" }: { readonly backend?: unknown }): SandboxBackendId {
  if (!isSandboxBackendId(backend)) throw new Error("Unsupported sandbox backend");
  return backend;
}

export function storedCredential({ backend: _, ...stored }: SandboxCredential): StoredSandboxCredential {
  return stored;
}

/** What a provider needs to know of a credential, but for the key. */
export function credentialInstallation({ backend, apiUrl, sandboxUrl }: SandboxCredential) {
  return { backend, apiUrl, sandboxUrl };
}

/** The facts that enter each environment's revision: never change them, or stored selections no longer match. */
export function credentialRevisionFacts({ apiUrl, sandboxUrl }: SandboxCredential): readonly string[] {
  return [apiUrl, sandboxUrl];
}
