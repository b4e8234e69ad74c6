/*
 * Joins each template of the installed policy with its environment, and that with its credential,
 * all from one settings document. The result is worked out anew at each call, so it shows changes
 * to the settings only when asked again. A record can then be cut down to the ids that are
 * compared with a shared library.
 */
import type { SandboxConfigurationsDocument, SandboxEnvironment } from "./configuration-rules.ts";
import type { InstalledSandboxPolicy, InstalledTemplatePolicy } from "./installed-policy.ts";
import type { LibraryBinding } from "./managed-nfs-libraries.ts";
import type { SandboxCredential } from "./sandbox-backends.ts";

export interface InstalledRecord {
  readonly environment: SandboxEnvironment;
  readonly credential: SandboxCredential;
  readonly policy: InstalledTemplatePolicy;
}

/** The installed policy, and those of its environments that can run. It holds their keys. */
export interface InstalledRuntime {
  /**
   * Still lists the templates that have no record, so it can be longer than the records.
   */
  readonly policy: InstalledSandboxPolicy;
  readonly records: readonly InstalledRecord[];
}

export function installedRuntimeOf(platform: SandboxConfigurationsDocument): InstalledRuntime | null {
  const { installation: policy, environments, credentials } = platform;
  // Null means that nothing was installed. If something was but none of it can run, the result has
  // an empty list of records instead.
  if (policy === undefined) return null;
  // Records keep the order of the templates; an empty array drops one without leaving a gap.
  const records = policy.templates.flatMap((template): InstalledRecord[] => {
    const environment = environments.find(({ id }) => id === template.environmentId);
    // With no environment the id sought is undefined, which no credential has.
    const credential = credentials.find(({ id }) => id === environment?.credentialId);
    // Administrators may delete an installed environment, for good.
    if (environment === undefined || credential?.backend !== policy.backendId) return [];
    return [{ environment, credential, policy: template }];
  });
  return { policy, records };
}

/** What decides which libraries an installed environment can mount. */
export function bindingOf({ environment, credential }: InstalledRecord): LibraryBinding {
  return {
    environmentId: environment.id,
    templateId: environment.templateId,
    credentialId: credential.id,
    credentialGeneration: credential.generation,
  };
}
