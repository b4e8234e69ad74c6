import {
  libraryViews,
  type ManagedNfsLibrary,
  type ManagedNfsLibraryView,
} from "../workspaces/managed-nfs-libraries.ts";
import type { SandboxConfigurationsDocument, SandboxEnvironment } from "./configuration-rules.ts";
import { installedRuntimeOf, libraryBindings } from "./installed-runtime.ts";
import type { SandboxCredential } from "./sandbox-backends.ts";

export interface ConfigurationRights {
  readonly allowCustomEndpoints: boolean;
  readonly canManagePlatform: boolean;
}

type FromPlatform = { readonly source?: "platform" };

/** What a settings page shows. It holds no key. */
export interface SandboxConfigurationsSnapshot extends ConfigurationRights {
  readonly scope: string;
  readonly revision: number;
  readonly platformRevision: number;
  readonly libraryRevision: number;
  readonly libraries: readonly ManagedNfsLibraryView[];
  /** Which credential an environment of the platform uses is for those who manage it. */
  readonly environments: readonly (Omit<SandboxEnvironment, "credentialId"> &
    Partial<Pick<SandboxEnvironment, "credentialId">> &
    FromPlatform)[];
  readonly credentials: readonly (Omit<SandboxCredential, "backend" | "apiKey"> & FromPlatform)[];
}

export interface ConfigurationsAtRevision {
  readonly revision: number;
  readonly document: SandboxConfigurationsDocument;
}

/** All that a snapshot is made of, each document read once. */
export interface ReadConfigurations {
  readonly own: ConfigurationsAtRevision;
  readonly platform: ConfigurationsAtRevision;
  readonly libraries: { readonly revision: number; readonly libraries: readonly ManagedNfsLibrary[] };
}

export function configurationsSnapshot(
  scope: string,
  { own, platform, libraries }: ReadConfigurations,
  { allowCustomEndpoints, canManagePlatform }: ConfigurationRights,
): SandboxConfigurationsSnapshot {
  const bindings = libraryBindings(installedRuntimeOf(platform.document)?.records ?? []);
  const source = "platform";
  return {
    scope,
    revision: own.revision,
    allowCustomEndpoints,
    canManagePlatform,
    platformRevision: platform.revision,
    libraryRevision: libraries.revision,
    libraries: libraryViews(libraries.libraries, bindings),
    environments: [
      ...own.document.environments,
      ...platform.document.environments.map(
        ({ id, name, templateId, credentialId }) =>
          ({
            id,
            name,
            templateId,
            ...(canManagePlatform && { credentialId }),
            source,
          }) as const,
      ),
    ],
    credentials: [
      ...own.document.credentials.map(withoutKey),
      ...(canManagePlatform
        ? platform.document.credentials.map((credential) => ({ ...withoutKey(credential), source }) as const)
        : []),
    ],
  };
}

function withoutKey({ id, name, apiUrl, sandboxUrl, generation }: SandboxCredential) {
  return { id, name, apiUrl, sandboxUrl, generation };
}
