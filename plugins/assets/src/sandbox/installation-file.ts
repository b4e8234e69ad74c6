import type { Stats } from "node:fs";
import { isAbsolute } from "node:path";
import { utf8ByteLength, utf8Decode } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord } from "@quillmoor/encoding/value-rules";
import { isPrivateFile, readPrivateFile } from "@quillmoor/private-files/private-files";
import { isTemplateId } from "./configuration-rules.ts";
import type { DeliveredTemplate, InstalledWorkspaceDelivery } from "./installation.ts";
import type { SandboxConfigurations } from "./sandbox-configurations.ts";

interface InstalledWorkspaceConfigurationFile extends Omit<InstalledWorkspaceDelivery, "backend"> {
  readonly schemaVersion: 1;
  readonly backend?: "e2b";
  readonly apiKeyFile: string;
}

const MAX_FILE_BYTES = 32_768;
const MAX_KEY_BYTES = 4096;
const MAX_TEMPLATES = 32;

const REQUIRED = ["schemaVersion", "apiUrl", "sandboxUrl", "apiKeyFile", "capacity", "templates", "lease"];
const OPTIONAL = ["backend", "maxCommandMs", "persistentWorkspaces"];

/**
 * Takes over the workspaces that an installation of the system brings along, once: later changes of the file have no
 * effect. True when it was done now.
 */
export function adoptInstalledWorkspaceConfiguration(store: SandboxConfigurations, path: string): boolean {
  if (store.hasInstallation()) return false;
  // What this raises must never be logged: the parser quotes the text, which may be that of a key file.
  const file: unknown = JSON.parse(privateText(path, MAX_FILE_BYTES));
  if (!isConfigurationFile(file)) throw unavailable();
  const { schemaVersion: _, backend = "e2b", apiKeyFile, ...delivery } = file;
  return store.adoptInstallation({ backend, ...delivery }, privateText(apiKeyFile, MAX_KEY_BYTES).trim());
}

function isConfigurationFile(value: unknown): value is InstalledWorkspaceConfigurationFile {
  return (
    isRecord(value) &&
    hasMembers(value, REQUIRED, OPTIONAL) &&
    value.schemaVersion === 1 &&
    (value.backend === undefined || value.backend === "e2b") &&
    typeof value.apiKeyFile === "string" &&
    Array.isArray(value.templates) &&
    value.templates.length <= MAX_TEMPLATES &&
    value.templates.every(isTemplate)
  );
}

function isTemplate(value: unknown): value is DeliveredTemplate {
  return (
    isRecord(value) &&
    hasMembers(value, ["id", "name", "workspaceRoot", "resources"], ["python", "browser"]) &&
    isTemplateId(value.id)
  );
}

/** The text of a file that nobody but this user can have written or read. */
function privateText(path: string, maxBytes: number): string {
  if (typeof path !== "string" || !isAbsolute(path) || path.includes("\0")) throw unavailable();
  const bytes = readPrivateFile(path, (stats) => {
    if (!isOwnPrivateFile(stats) || stats.size > maxBytes) throw unavailable();
  });
  if (bytes === null) throw unavailable();
  const text = utf8Decode(bytes);
  // Malformed bytes grow when they are decoded.
  if (utf8ByteLength(text) > maxBytes) throw unavailable();
  return text;
}

/** Windows tells no owner, and so nothing can be adopted there. */
function isOwnPrivateFile(stats: Stats): boolean {
  return process.getuid !== undefined && isPrivateFile(stats);
}

function unavailable(): Error {
  return new Error("Installed workspace configuration unavailable");
}
