/*
 * Offers installed environments and shared libraries to human accounts, and checks their choices
 * again whenever they are used. A target of two ids becomes a selection with a digest of
 * everything that shapes the workspace; a library becomes a reference with digests of its own.
 * When either comes back, it is computed anew from the vault and must be deeply equal, so a
 * changed installation, credential or caller ends it without any list of revoked choices.
 * Permission is asked around the vault reads, and refusals made here share one message.
 */
import { isDeepStrictEqual } from "node:util";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { isText } from "@quillmoor/encoding/value-rules";
import { isHumanAccount } from "@quillmoor/execution-environment/launch-admission";
import type { SandboxResources } from "@quillmoor/sandbox/sandbox-contract";
import {
  type EnvironmentSelection,
  encodeWorkspaceSelection,
  type LibraryReference,
} from "@quillmoor/sandbox/workspace-selection";
import {
  isSandboxExecutionTarget,
  isWorkspaceSource,
  type SandboxExecutionTarget,
} from "@quillmoor/sandbox/workspace-source";
import type { InstalledSandboxPolicy, InstalledTemplatePolicy } from "../sandbox/installed-policy.ts";
import { bindingOf, type InstalledRecord, type InstalledRuntime } from "../sandbox/installed-runtime.ts";
import {
  isMountable,
  ManagedNfsLibraries,
  type ManagedNfsLibrary,
  type ManagedNfsLibraryView,
} from "../sandbox/managed-nfs-libraries.ts";
import { credentialInstallation, credentialRevisionFacts } from "../sandbox/sandbox-backends.ts";
import type { SandboxConfigurations } from "../sandbox/sandbox-configurations.ts";

/** Who asks, and whether they still may. */
export interface CatalogContext {
  readonly scope: string;
  current(): boolean;
}

/**
 * What people see of an environment. It has no place for the credential.
 */
interface CatalogEntry {
  readonly target: SandboxExecutionTarget;
  readonly name: string;
  readonly status: "configured";
  readonly resources: SandboxResources;
}

/** One installed environment, and the selection that names it as it is now. */
interface CatalogEnvironment {
  readonly installed: InstalledRuntime;
  /**
   * Kept beside the record so that policy, record and selection come from one read and fit each
   * other.
   */
  readonly record: InstalledRecord;
  readonly selection: EnvironmentSelection;
}

/** What a workspace provider needs to run one environment. */
export interface WorkspaceRuntime {
  readonly policy: InstalledSandboxPolicy;
  readonly template: InstalledTemplatePolicy;
  /** Its backend tells which provider is to run it. */
  readonly installation: ReturnType<typeof credentialInstallation>;
  readonly templateId: string;
  /** Raises once the environment isn't the selected one any more, or the caller may no longer use it. */
  authorize(): void;
  /** The API key, under the same condition. */
  readSecret(): string;
}

/** Where a library's files are, for whoever prepares a workspace. */
export interface LibraryMount {
  readonly mountPath: string;
  readonly volumeId: string;
  readonly relativePath: string;
}

/**
 * The installed workspaces as choices for people. It holds nothing: each call reads the vault anew, and asks before and
 * after whether the caller may still see it.
 */
export class InstalledWorkspaceCatalog {
  readonly #configurations: SandboxConfigurations;

  constructor(configurations: SandboxConfigurations) {
    this.#configurations = configurations;
  }

  /**
   * Returns nothing and raises on refusal. The scope is checked first, so `current` is asked only
   * for a well-formed human account.
   */
  assert(context: CatalogContext): void {
    const { scope } = context;
    if (!isText(scope, { max: 512 }) || !isHumanAccount(scope) || !context.current()) throw unavailable();
  }

  /**
   * For callers that need an installation: here its absence is a refusal, whereas `snapshot` goes
   * to `#offered` itself and answers with empty lists.
   */
  installed(context: CatalogContext): InstalledRuntime {
    const installed = this.#offered(context);
    if (installed === null) throw unavailable();
    return installed;
  }

  /**
   * The shape of the target is checked before the vault is read.
   */
  environment(context: CatalogContext, target: unknown): CatalogEnvironment {
    if (!isSandboxExecutionTarget(target)) throw unavailable();
    const installed = this.installed(context);
    // Both ids must match in the same record. The small environment's id with the large one's
    // template finds nothing.
    const record = installed.records.find(
      ({ environment }) => environment.id === target.configurationId && environment.templateId === target.templateId,
    );
    if (record === undefined) throw unavailable();
    return { installed, record, selection: selectionOf(installed.policy, record) };
  }

  resolveEnvironment(context: CatalogContext, target: unknown): EnvironmentSelection {
    return this.environment(context, target).selection;
  }

  snapshot(context: CatalogContext): { environments: CatalogEntry[]; libraries: ManagedNfsLibraryView[] } {
    // Leaves out records whose ids don't form a valid target, since `environment` would refuse
    // them when chosen.
    const records = this.#offered(context)?.records.filter((record) => isSandboxExecutionTarget(targetOf(record)));
    if (records === undefined) return { environments: [], libraries: [] };
    const { libraries } = this.#libraries().snapshot(records.map(bindingOf));
    // The libraries were read after the checks in `#offered`, so the caller is asked a third time
    // before anything is handed over.
    this.assert(context);
    return { environments: records.map(catalogEntry), libraries };
  }

  /** Refuses a selection that was made before anything about the environment changed. */
  currentEnvironment(context: CatalogContext, environment: unknown): CatalogEnvironment {
    // The empty source is only there to complete the selection, so that the encoder checks the
    // environment. Malformed input such as null raises the encoder's own error here, before the
    // vault is read.
    const { environment: given } = encodeWorkspaceSelection({
      version: 1,
      environment,
      source: { kind: "empty" },
    }).value;
    const { configurationId, templateId } = given;
    const current = this.environment(context, { version: 1, configurationId, templateId });
    // Compares every field, the revision's digest included. Matching ids aren't enough: 2001 bytes
    // given against 2000 installed is refused, and so is a revision from before a key replacement.
    if (!isDeepStrictEqual(current.selection, given)) throw unavailable();
    return current;
  }

  runtime(context: CatalogContext, environment: unknown): WorkspaceRuntime {
    // The context object may change while the runtime lives, so the scope is held as it is now.
    const { scope } = context;
    // Refuses once the context's scope differs from the held one, and still asks the live context
    // for its permission.
    const sameCaller = { scope, current: () => context.scope === scope && context.current() };
    const { installed, record, selection } = this.currentEnvironment(sameCaller, environment);
    // Uses the selection computed here, not the caller's object, which could be altered later.
    // Each call repeats the full check against the vault; policy, template and installation below
    // stay as they were read at the start.
    const current = () => this.currentEnvironment(sameCaller, selection);
    return {
      policy: installed.policy,
      template: record.policy,
      installation: credentialInstallation(record.credential),
      templateId: record.environment.templateId,
      authorize: () => void current(),
      // Takes the key from the fresh record. If it was replaced under a new generation, the check
      // raises before any key is returned.
      readSecret: () => current().record.credential.apiKey,
    };
  }

  /** The library, when the environment can mount it. */
  library(context: CatalogContext, environment: unknown, libraryId: string): ManagedNfsLibrary {
    const binding = bindingOf(this.currentEnvironment(context, environment).record);
    const library = this.#libraries()
      .read()
      .libraries.find(({ id }) => id === libraryId);
    // One position in the library's environments that fits the binding is enough. An unknown
    // library or an empty list ends in the same refusal.
    if (!library?.environmentIds.some((_, index) => isMountable(library, index, binding))) throw unavailable();
    // The libraries were read after the last check of the caller.
    this.assert(context);
    return library;
  }

  /**
   * Checks no permission itself, so the library must come from `library`. The domain includes the
   * scope and differs between people; the generation leaves it out and changes with the volume,
   * the mount path or the credential. The relative path is in neither digest and stands in the
   * reference as given.
   */
  reference({ scope }: CatalogContext, library: ManagedNfsLibrary, relativePath: string): LibraryReference {
    const { id, volumeId, mountPath, credentialId, credentialGeneration } = library;
    return {
      kind: "library-reference",
      libraryId: id,
      relativePath,
      authorizationDomain: `scope-${digest([scope, id, credentialId, credentialGeneration])}`,
      generation: digest([id, volumeId, mountPath, credentialId, credentialGeneration]),
    };
  }

  resolveLibrary(context: CatalogContext, environment: unknown, source: unknown): LibraryReference {
    if (!isWorkspaceSource(source) || source.kind !== "library-reference") throw unavailable();
    return this.reference(context, this.library(context, environment, source.libraryId), source.relativePath);
  }

  /** Whoever mounts it must still verify the volume, and resolve the path safely. */
  libraryBinding(context: CatalogContext, environment: unknown, source: unknown): LibraryMount {
    const { value } = encodeWorkspaceSelection({ version: 1, environment, source });
    if (value.source.kind !== "library-reference") throw unavailable();
    const { libraryId, relativePath } = value.source;
    const library = this.library(context, environment, libraryId);
    // Catches a reference made for someone else, or before the library changed: Ann's fails for
    // Bob by its domain, and a new volume fails by its generation.
    if (!isDeepStrictEqual(this.reference(context, library, relativePath), value.source)) throw unavailable();
    return { mountPath: library.mountPath, volumeId: library.volumeId, relativePath };
  }

  #libraries(): ManagedNfsLibraries {
    return new ManagedNfsLibraries(this.#configurations.vault);
  }

  /** Null when nothing is installed for people's own workspaces. */
  #offered(context: CatalogContext): InstalledRuntime | null {
    // The first check keeps the vault unread for those who may not ask; the second catches a
    // permission lost during the read.
    this.assert(context);
    const installed = this.#configurations.installedRuntime();
    this.assert(context);
    // A missing installation and one without persistent workspaces both give null.
    return installed?.policy.persistentWorkspaces ? installed : null;
  }
}

function targetOf({ environment }: InstalledRecord): SandboxExecutionTarget {
  return { version: 1, configurationId: environment.id, templateId: environment.templateId };
}

/**
 * Copies single fields, because the record also holds the credential with its API key.
 */
function catalogEntry(record: InstalledRecord): CatalogEntry {
  const { environment, policy } = record;
  return { target: targetOf(record), name: environment.name, status: "configured", resources: policy.resources };
}

/**
 * CPU and memory stand here in the open and also count in the revision. The test's small template
 * gives 1000 and 2000.
 */
function selectionOf(policy: InstalledSandboxPolicy, record: InstalledRecord): EnvironmentSelection {
  const { environment, policy: template } = record;
  const { cpuMillis, memoryBytes } = template.resources;
  return {
    configurationId: environment.id,
    configurationRevision: configurationRevision(policy, record),
    templateId: environment.templateId,
    cpuMillis,
    memoryBytes,
  };
}

/** Covers all that a workspace is made of. Stored selections hold it: never change what stands where. */
function configurationRevision(installation: InstalledSandboxPolicy, record: InstalledRecord): string {
  const { environment, credential, policy } = record;
  const { capacity, lease } = installation;
  // Position gives each value its meaning. A template without Python keeps its place with null,
  // while the browser is appended last and only if present, so templates without one keep a digest
  // that it doesn't affect.
  return digest([
    environment.id,
    environment.templateId,
    credential.id,
    credential.generation,
    ...credentialRevisionFacts(credential),
    policy.workspaceRoot,
    policy.resources.cpuMillis,
    policy.resources.memoryBytes,
    policy.python ?? null,
    capacity.cpuMillis,
    capacity.memoryBytes,
    lease.timeoutMs,
    lease.renewEveryMs,
    lease.maxLifetimeMs,
    installation.maxCommandMs,
    installation.persistentWorkspaces,
    ...(policy.browser ? [policy.browser] : []),
  ]);
}

/**
 * JSON keeps the borders between values, so ["a","bc"] and ["ab","c"] have different digests.
 */
function digest(values: readonly unknown[]): string {
  return sha256Hex(JSON.stringify(values));
}

/**
 * One message for a refused caller, target, selection or library, so it doesn't tell which of them
 * failed.
 */
function unavailable(): Error {
  return new Error("ordinary_workspace_configuration_unavailable");
}
