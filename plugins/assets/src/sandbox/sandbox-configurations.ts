/*
 * Keeps sandbox credentials and environments in the vault, in one document for each account and
 * one for the platform, and shows, changes and hands them out. A change picks its document,
 * compares the revision the user has read, works out the new document, prepares the reply and only
 * then writes. Snapshots join the account's document, the platform's and the managed libraries, so
 * trouble in one of the three fails them all. Both kinds of document have the same name in the
 * vault and are told apart by their scope.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { SandboxConfigurationError } from "../sandbox-configuration-error.ts";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { VaultDocument } from "../vault/vault-document.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";
import { changedConfigurations } from "./configuration-changes.ts";
import {
  areCustomEndpoints,
  configurationsToStore,
  NO_CONFIGURATIONS,
  parseConfigurations,
  type SandboxConfigurationsDocument,
  type SandboxEnvironment,
  type StoredConfigurations,
} from "./configuration-rules.ts";
import {
  type ConfigurationsAtRevision,
  configurationsSnapshot,
  type ReadConfigurations,
  type SandboxConfigurationsSnapshot,
} from "./configurations-snapshot.ts";
import { type InstalledWorkspaceDelivery, withInstallation } from "./installation.ts";
import { type InstalledRuntime, installedRuntimeOf } from "./installed-runtime.ts";
import { ManagedNfsLibraries } from "./managed-nfs-libraries.ts";
import type { SandboxCredential } from "./sandbox-backends.ts";
import { handleSettingsRequest, type SandboxHandlerContext } from "./settings-http.ts";

/**
 * What is read and what is stored are different types; `configurationsToStore` makes the second
 * from the first.
 */
type Document = VaultDocument<SandboxConfigurationsDocument, StoredConfigurations>;

const NAME = "document-sandbox-configurations";

/**
 * The credentials and environments of the sandbox service: each account's own, and those of the platform, with the
 * workspaces installed for everybody. Saving them never creates a sandbox.
 */
export class SandboxConfigurations {
  readonly vault: ZavirariVadUziru;
  readonly #ofAccount: Document;
  readonly #ofPlatform: Document;

  constructor(vault: ZavirariVadUziru) {
    this.vault = vault;
    // The flag tells the parser whether an installation may be in the document: an account's is
    // refused when it has one.
    this.#ofAccount = new VaultDocument(vault, NAME, (stored) => parseConfigurations(stored, false));
    this.#ofPlatform = new VaultDocument(vault, NAME, (stored) => parseConfigurations(stored, true));
  }

  /**
   * A scope that has stored nothing yet gives the empty configurations, so callers needn't handle
   * a missing document.
   */
  read(scope: string): ConfigurationsAtRevision {
    const { revision, document } = this.#document(scope).read(scope);
    return { revision, document: document ?? NO_CONFIGURATIONS };
  }

  /** Refuses what couldn't be read again. */
  write(scope: string, revision: number, document: SandboxConfigurationsDocument): void {
    try {
      this.#document(scope).write(scope, revision, configurationsToStore(document));
    } catch (error) {
      // Any refusal of the document becomes "invalid", since here it is the new input that is
      // wrong and not something stored. Other errors pass unchanged.
      throw error instanceof SandboxConfigurationError ? new SandboxConfigurationError("invalid") : error;
    }
  }

  installedRuntime(): InstalledRuntime | null {
    return installedRuntimeOf(this.read(PLATFORM_ASSET_SCOPE).document);
  }

  snapshot(scope: string, allowCustomEndpoints: boolean, canManagePlatform = false): SandboxConfigurationsSnapshot {
    return configurationsSnapshot(scope, this.#readFor(scope), { allowCustomEndpoints, canManagePlatform });
  }

  /** Applies one action of a user and gives what `snapshot` then gives. */
  update(
    scope: string,
    input: unknown,
    allowCustomEndpoints: boolean,
    canManagePlatform = false,
  ): SandboxConfigurationsSnapshot {
    if (!isRecord(input)) throw new SandboxConfigurationError("invalid");
    // Chosen before the revision is compared, so somebody without the right gets
    // "administrator_required" even with an outdated revision.
    const target = targetOf(scope, input.source, canManagePlatform);
    const { revision, document } = this.read(target);
    // Somebody who has read revision 3 while another page saved revision 4 must load again. The
    // comparison is strict: a missing revision or the string "4" is a conflict too.
    if (input.revision !== revision) throw new SandboxConfigurationError("conflict", 409);
    const changed = changedConfigurations(document, input, allowCustomEndpoints);
    const written = { revision: revision + 1, document: changed };
    // Puts the changed document in the place of the stored one, as if it were written already; the
    // others are read from the vault.
    const read = this.#readFor(scope, (each) => (each === target ? written : this.read(each)));
    // Made before the write: a change that is stored must not be reported as failed for want of its reply.
    const reply = configurationsSnapshot(scope, read, { allowCustomEndpoints, canManagePlatform });
    // Takes the revision that was read, not the raised one in `written`.
    this.write(target, revision, changed);
    return reply;
  }

  /** For a host that starts sandboxes: with the keys. */
  runtime(
    scope: string,
    allowCustomEndpoints: boolean,
    source: "personal" | "platform" = "personal",
  ): { environment: SandboxEnvironment; credential: SandboxCredential }[] {
    const { document } = this.read(source === "platform" ? PLATFORM_ASSET_SCOPE : scope);
    return document.environments.flatMap((environment) => {
      // An environment without its credential is refused when the document is parsed, so there is
      // one to find.
      const credential = document.credentials.find(({ id }) => id === environment.credentialId)!;
      // Environments on custom addresses are skipped for those who may not use them, and the
      // others are still given.
      return areCustomEndpoints(credential) && !allowCustomEndpoints ? [] : [{ environment, credential }];
    });
  }

  hasInstallation(): boolean {
    return this.read(PLATFORM_ASSET_SCOPE).document.installation !== undefined;
  }

  /** False when something is installed already. */
  adoptInstallation(delivery: InstalledWorkspaceDelivery, apiKey: string): boolean {
    const { revision, document } = this.read(PLATFORM_ASSET_SCOPE);
    if (document.installation !== undefined) return false;
    // Goes through `write` like any change, so an installation that couldn't be read again is
    // refused here.
    this.write(PLATFORM_ASSET_SCOPE, revision, withInstallation(document, delivery, apiKey));
    return true;
  }

  handle(request: IncomingMessage, response: ServerResponse, context: SandboxHandlerContext): Promise<void> {
    return handleSettingsRequest(this, request, response, context);
  }

  #document(scope: string): Document {
    return scope === PLATFORM_ASSET_SCOPE ? this.#ofPlatform : this.#ofAccount;
  }

  #readFor(scope: string, read = (each: string) => this.read(each)): ReadConfigurations {
    return {
      own: read(scope),
      platform: read(PLATFORM_ASSET_SCOPE),
      libraries: new ManagedNfsLibraries(this.vault).read(),
    };
  }
}

/**
 * Tells which document an action changes. No `source` means the account's own, as "personal" does;
 * any other value than these and "platform" is invalid, null included.
 */
function targetOf(scope: string, source: unknown, canManagePlatform: boolean): string {
  if (source === undefined || source === "personal") return scope;
  if (source !== "platform") throw new SandboxConfigurationError("invalid");
  if (!canManagePlatform) throw new SandboxConfigurationError("administrator_required", 403);
  return PLATFORM_ASSET_SCOPE;
}
