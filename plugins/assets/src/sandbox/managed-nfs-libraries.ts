import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { VaultDocument } from "../vault/vault-document.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";

/** A shared volume that the E2B service mounts in some sandbox environments, as it was verified by whoever declared it. */
export interface ManagedNfsLibrary {
  readonly id: string;
  readonly name: string;
  readonly kind: "nfs";
  readonly managedBy: "e2b";
  readonly mountPath: "/shared";
  /** The credential under which the volume was verified: another key is another generation, and needs a new look. */
  readonly credentialId: string;
  readonly credentialGeneration: string;
  readonly volumeId: string;
  readonly environmentIds: readonly string[];
  /** The template of each environment, in the same order. */
  readonly templateIds: readonly string[];
  readonly verifiedAt: string;
}

/** An installed environment, as far as it decides which libraries it can mount. */
export interface LibraryBinding {
  readonly environmentId: string;
  readonly templateId: string;
  readonly credentialId: string;
  readonly credentialGeneration: string;
}

/** What anybody may see of a library. */
export interface ManagedNfsLibraryView
  extends Pick<ManagedNfsLibrary, "id" | "name" | "kind" | "managedBy" | "mountPath" | "verifiedAt"> {
  readonly source: "platform";
  /** The environments that can mount it now. */
  readonly environmentIds: readonly string[];
  readonly status: "configured" | "unavailable";
}

interface LibrariesDocument {
  readonly version: 1;
  readonly libraries: readonly ManagedNfsLibrary[];
}

const MAX_LIBRARIES = 32;
const MAX_ENVIRONMENTS = 32;
const NAMES = ["id", "name", "credentialId", "credentialGeneration", "volumeId"];
const MEMBERS = [...NAMES, "kind", "managedBy", "mountPath", "environmentIds", "templateIds", "verifiedAt"];

/** The platform's declarations of shared volumes. A declaration mounts nothing. */
export class ManagedNfsLibraries {
  readonly #document: VaultDocument<LibrariesDocument>;

  constructor(vault: ZavirariVadUziru) {
    this.#document = new VaultDocument(vault, "document-managed-nfs-libraries", librariesDocument);
  }

  read(): { revision: number; libraries: readonly ManagedNfsLibrary[] } {
    const { revision, document } = this.#document.read(PLATFORM_ASSET_SCOPE);
    return { revision, libraries: document?.libraries ?? [] };
  }

  /** Adds a declaration or replaces the one of the same id, which then comes last. */
  register(library: ManagedNfsLibrary, expectedRevision: number): void {
    validateLibrary(library);
    const { revision, libraries } = this.read();
    if (revision !== expectedRevision) throw new Error("library_conflict");
    const declared = [...libraries.filter(({ id }) => id !== library.id), library];
    if (declared.length > MAX_LIBRARIES) throw new Error("library_limit");
    this.#document.write(PLATFORM_ASSET_SCOPE, revision, { version: 1, libraries: declared });
  }

  snapshot(bindings: readonly LibraryBinding[]): { revision: number; libraries: ManagedNfsLibraryView[] } {
    const { revision, libraries } = this.read();
    return { revision, libraries: libraryViews(libraries, bindings) };
  }
}

export function libraryViews(
  libraries: readonly ManagedNfsLibrary[],
  bindings: readonly LibraryBinding[],
): ManagedNfsLibraryView[] {
  return libraries.map((library) => {
    const { id, name, kind, managedBy, mountPath, verifiedAt } = library;
    const environmentIds = library.environmentIds.filter((_, index) =>
      bindings.some((binding) => isMountable(library, index, binding)),
    );
    const status = environmentIds.length > 0 ? "configured" : "unavailable";
    return { id, name, kind, managedBy, mountPath, verifiedAt, source: "platform", environmentIds, status };
  });
}

/** Whether a library's environment at `index` is still the one under which the library was verified. */
export function isMountable(library: ManagedNfsLibrary, index: number, binding: LibraryBinding): boolean {
  return (
    binding.environmentId === library.environmentIds[index] &&
    binding.templateId === library.templateIds[index] &&
    binding.credentialId === library.credentialId &&
    binding.credentialGeneration === library.credentialGeneration
  );
}

export function validateLibrary(value: unknown): asserts value is ManagedNfsLibrary {
  if (!isLibrary(value)) throw new Error("invalid_library");
}

function librariesDocument(value: unknown): LibrariesDocument {
  if (!isLibrariesDocument(value)) throw new Error("invalid_library");
  return value;
}

function isLibrariesDocument(value: unknown): value is LibrariesDocument {
  return (
    isRecord(value) &&
    hasMembers(value, ["version", "libraries"]) &&
    value.version === 1 &&
    Array.isArray(value.libraries) &&
    value.libraries.length <= MAX_LIBRARIES &&
    value.libraries.every(isLibrary) &&
    isDistinct(value.libraries.map(({ id }) => id))
  );
}

function isLibrary(value: unknown): value is ManagedNfsLibrary {
  return (
    isRecord(value) &&
    hasMembers(value, MEMBERS) &&
    NAMES.every((name) => isTrimmedText(value[name])) &&
    value.kind === "nfs" &&
    value.managedBy === "e2b" &&
    value.mountPath === "/shared" &&
    isListOf(value.environmentIds, /^[a-zA-Z0-9_-]{1,160}$/) &&
    isListOf(value.templateIds, /^[a-zA-Z0-9_-]{1,128}$/) &&
    isDistinct(value.environmentIds) &&
    value.environmentIds.length === value.templateIds.length &&
    isInstant(value.verifiedAt)
  );
}

function isTrimmedText(value: unknown): boolean {
  return isText(value, { max: 160, controls: "no C0 or DEL" }) && value.trim() === value;
}

function isListOf(value: unknown, pattern: RegExp): value is string[] {
  return (
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= MAX_ENVIRONMENTS &&
    // Copied first: `every` would pass over a gap, which is stored as null.
    [...value].every((item) => typeof item === "string" && pattern.test(item))
  );
}

function isDistinct(values: readonly string[]): boolean {
  return new Set(values).size === values.length;
}

function isInstant(value: unknown): boolean {
  return typeof value === "string" && /^\d{4}-\d{2}-\d{2}T/.test(value) && !Number.isNaN(Date.parse(value));
}
