/*
 * Builds new platform settings from a delivery: one credential, one environment for each template
 * and one policy over them all, added to what the platform had. The environment and the policy of
 * a template are made apart and meet again because both derive the same id from the template's id.
 * Values of unknown type are tested on the way, addresses and names while the parts are built and
 * the rest by validateInstalledPolicy. Any failure throws before something is returned, and the
 * platform passed in is not changed.
 */
import { sha256Hex } from "@quillmoor/encoding/digests";
import { SandboxConfigurationError } from "../sandbox-configuration-error.ts";
import { endpointText, requireRoom } from "./configuration-changes.ts";
import {
  isApiKey,
  type SandboxConfigurationsDocument,
  type SandboxEnvironment,
  settingText,
} from "./configuration-rules.ts";
import { validateInstalledPolicy } from "./installed-policy.ts";
import type { SandboxBackendId, SandboxCredential } from "./sandbox-backends.ts";

/** What an installation brings along. Most of it is tested only when it is adopted. */
export interface InstalledWorkspaceDelivery {
  readonly backend: SandboxBackendId;
  readonly apiUrl: unknown;
  readonly sandboxUrl: unknown;
  readonly capacity: unknown;
  readonly templates: readonly DeliveredTemplate[];
  readonly lease: unknown;
  readonly maxCommandMs?: unknown;
  readonly persistentWorkspaces?: unknown;
}

export interface DeliveredTemplate {
  /** The backend's id of the template. */
  readonly id: string;
  readonly name: unknown;
  /**
   * Goes into the policy as it came, like the three members below, and is tested there.
   */
  readonly workspaceRoot: unknown;
  readonly resources: unknown;
  readonly python?: unknown;
  readonly browser?: unknown;
}

/** The platform's settings with the delivered environments, their credential and their policy. */
export function withInstallation(
  platform: SandboxConfigurationsDocument,
  delivery: InstalledWorkspaceDelivery,
  apiKey: string,
): SandboxConfigurationsDocument {
  // Comes first, since each environment refers to the random id made here.
  const credential = deliveredCredential(delivery, apiKey);
  const environments = delivery.templates.map((template) => deliveredEnvironment(template, credential.id));
  const all = [...platform.environments, ...environments];
  // Finds an id repeated within the delivery as well as one the platform already has: two
  // templates called "small" give two entries but a set of one, and 1 < 2 is a conflict.
  if (new Set(all.map(({ id }) => id)).size < all.length) throw new SandboxConfigurationError("conflict", 409);
  // The defaults stand in for undefined only; a null goes on to the validation and is refused
  // there.
  const { backend: backendId, capacity, lease, maxCommandMs = 60_000, persistentWorkspaces = false } = delivery;
  const templates = delivery.templates.map(templatePolicy);
  const installation: unknown = { backendId, capacity, lease, maxCommandMs, persistentWorkspaces, templates };
  // Also narrows the type from unknown, without which the settings below wouldn't fit the return
  // type.
  validateInstalledPolicy(installation);
  const installed = {
    ...platform,
    credentials: [...platform.credentials, credential],
    environments: all,
    installation,
  };
  // Given the merged settings, not the delivery alone.
  requireRoom(installed);
  return installed;
}

function deliveredCredential(delivery: InstalledWorkspaceDelivery, apiKey: string): SandboxCredential {
  if (!isApiKey(apiKey)) throw new SandboxConfigurationError("key_required");
  // The fresh generation matters to shared libraries: one verified under another generation can't
  // be mounted with this credential.
  return {
    backend: delivery.backend,
    id: crypto.randomUUID(),
    name: "E2B",
    apiUrl: endpointText(delivery.apiUrl),
    sandboxUrl: endpointText(delivery.sandboxUrl),
    generation: crypto.randomUUID(),
    apiKey,
  };
}

function deliveredEnvironment({ id, name }: DeliveredTemplate, credentialId: string): SandboxEnvironment {
  return { id: environmentId(id), name: settingText(name), credentialId, templateId: id };
}

function templatePolicy({ id, workspaceRoot, resources, python, browser }: DeliveredTemplate): object {
  // Spreading false adds nothing, so an absent option stays absent and isn't set to undefined.
  return {
    environmentId: environmentId(id),
    workspaceRoot,
    resources,
    ...(python !== undefined && python !== "" && { python }),
    ...(browser !== undefined && { browser }),
  };
}

/** The same for a template in every installation. */
function environmentId(templateId: string): string {
  // The prefix has 10 characters and the hash gives 32, so an id has 42, within the 64 that a
  // policy allows.
  return `installed-${sha256Hex(templateId).slice(0, 32)}`;
}
