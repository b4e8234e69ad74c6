/*
 * Builds the view of the settings that a page may show, from documents that the caller has already
 * read. The user's own records and those of the platform end up in the same lists, with the
 * platform's marked by their source. The rights passed in decide how much of the platform is
 * visible: its environments are shown to everyone, its credentials and the links to them to its
 * managers alone. Nothing is fetched or checked here, so the rights must be settled beforehand.
 */
import type { SandboxConfigurationsDocument, SandboxEnvironment } from "./configuration-rules.ts";
import { bindingOf, installedRuntimeOf } from "./installed-runtime.ts";
import { libraryViews, type ManagedNfsLibrary, type ManagedNfsLibraryView } from "./managed-nfs-libraries.ts";
import type { SandboxCredential } from "./sandbox-backends.ts";

interface ConfigurationRights {
  readonly allowCustomEndpoints: boolean;
  readonly canManagePlatform: boolean;
}

interface ShownEnvironment extends Omit<SandboxEnvironment, "credentialId"> {
  /** Which credential an environment of the platform uses is for those who manage it. */
  readonly credentialId?: string;
  /**
   * Absent on the user's own records.
   */
  readonly source?: "platform";
}

/**
 * Leaving apiKey out of the type doesn't remove it from an object, so withoutKey has to do that at
 * run time.
 */
interface ShownCredential extends Omit<SandboxCredential, "backend" | "apiKey"> {
  readonly source?: "platform";
}

/** What a settings page shows. It holds no key. */
export interface SandboxConfigurationsSnapshot extends ConfigurationRights {
  /**
   * Passed through as the caller gave it.
   */
  readonly scope: string;
  readonly revision: number;
  readonly platformRevision: number;
  readonly libraryRevision: number;
  readonly libraries: readonly ManagedNfsLibraryView[];
  readonly environments: readonly ShownEnvironment[];
  readonly credentials: readonly ShownCredential[];
}

/**
 * Keeps a document together with the revision it was read at, so the page can't pair one with the
 * other's number.
 */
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
  // Without an installed runtime the list is empty, and the libraries are shown with no bindings.
  const installed = installedRuntimeOf(platform.document)?.records ?? [];
  // Decided before the lists are joined, so for other users no platform credential enters the
  // snapshot, not even without its key.
  const credentials = canManagePlatform ? platform.document.credentials : [];
  return {
    scope,
    revision: own.revision,
    allowCustomEndpoints,
    canManagePlatform,
    platformRevision: platform.revision,
    libraryRevision: libraries.revision,
    libraries: libraryViews(libraries.libraries, installed.map(bindingOf)),
    environments: [
      ...own.document.environments,
      ...platform.document.environments.map((environment) => ofPlatform(environment, canManagePlatform)),
    ],
    credentials: [
      ...own.document.credentials.map(withoutKey),
      ...credentials.map((credential) => ({ ...withoutKey(credential), source: "platform" as const })),
    ],
  };
}

function ofPlatform(
  { credentialId, ...environment }: SandboxEnvironment,
  canManagePlatform: boolean,
): ShownEnvironment {
  // Spreading false adds nothing, so for other users the member is absent rather than undefined.
  return { ...environment, ...(canManagePlatform && { credentialId }), source: "platform" };
}

/**
 * Picks the members by name instead of removing the key, so a member added to credentials later
 * stays hidden until it is listed here.
 */
function withoutKey({ id, name, apiUrl, sandboxUrl, generation }: SandboxCredential): ShownCredential {
  return { id, name, apiUrl, sandboxUrl, generation };
}
