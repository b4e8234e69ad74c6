/*
 * Defines the shape of a settings document and the rules for its values, both for stored data and
 * for what users enter. Stored data must pass the tests exactly as it stands, and one bad record
 * makes the whole document unavailable. Entered text goes through functions that trim or normalise
 * it and throw when it can't be used. Both ways share the same basic tests and limits, so a value
 * that was accepted on entry can be read back later.
 */
import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";
import { E2B_ORIGINS } from "../deployment.ts";
import { SandboxConfigurationError } from "../sandbox-configuration-error.ts";
import { type InstalledSandboxPolicy, isInstalledPolicy } from "./installed-policy.ts";
import {
  isSandboxBackendId,
  type SandboxCredential,
  type SandboxEndpoints,
  type StoredSandboxCredential,
  storedCredential,
  storedCredentialBackend,
} from "./sandbox-backends.ts";

/** A sandbox template that people can choose, and the credential under which it runs. */
export interface SandboxEnvironment {
  readonly id: string;
  readonly name: string;
  /**
   * Must be the id of a credential in the same document.
   */
  readonly credentialId: string;
  readonly templateId: string;
}

/** The sandbox settings of one account or, with the installed policy, of the platform. */
export interface SandboxConfigurationsDocument {
  readonly version: 1;
  readonly credentials: readonly SandboxCredential[];
  readonly environments: readonly SandboxEnvironment[];
  /**
   * Names the environments that are installed for the platform; absent in the document of an
   * account.
   */
  readonly installation?: InstalledSandboxPolicy;
}

/**
 * Differs in its credentials alone, whose stored form may lack the backend.
 */
export interface StoredConfigurations extends Omit<SandboxConfigurationsDocument, "credentials"> {
  readonly credentials: readonly StoredSandboxCredential[];
}

/**
 * Shared by whoever needs empty settings, so it must not be altered; changes build new documents.
 */
export const NO_CONFIGURATIONS: SandboxConfigurationsDocument = { version: 1, credentials: [], environments: [] };

/**
 * Applies to each list by itself: 32 credentials and 32 environments fit together.
 */
const MAX_RECORDS = 32;
const MAX_ID = 64;
const MAX_KEY = 4096;
/**
 * The backend isn't among the required members, so credentials stored without one still pass.
 */
const CREDENTIAL_MEMBERS = ["id", "name", "apiUrl", "sandboxUrl", "generation", "apiKey"];

export function configurationsToStore(document: SandboxConfigurationsDocument): StoredConfigurations {
  return { ...document, credentials: document.credentials.map(storedCredential) };
}

/** Only the platform's document may hold an installation. */
export function parseConfigurations(stored: unknown, ofPlatform: boolean): SandboxConfigurationsDocument {
  // A value that isn't a record at all is answered as invalid with 400, while a record that breaks
  // a rule counts as unavailable with 503.
  if (!isRecord(stored)) throw new SandboxConfigurationError("invalid");
  if (!isStoredConfigurations(stored, ofPlatform)) throw new SandboxConfigurationError("unavailable", 503);
  // The backend is worked out for credentials that were stored without it. The spread comes
  // second, so a stored one stays.
  const credentials = stored.credentials.map((credential) => ({
    backend: storedCredentialBackend(credential),
    ...credential,
  }));
  return { ...stored, credentials };
}

function isStoredConfigurations(value: object, ofPlatform: boolean): value is StoredConfigurations {
  // For an account's document the list of optional members is empty, so an installation there
  // makes it unreadable.
  if (!hasMembers(value, ["version", "credentials", "environments"], ofPlatform ? ["installation"] : [])) return false;
  const { version, credentials, environments, installation } = value as Record<string, unknown>;
  // The order matters: both lists must have passed before environments are matched to credentials
  // by id. An environment that names an absent credential fails the document.
  return (
    version === 1 &&
    isListOf(credentials, isCredential) &&
    isListOf(environments, isEnvironment) &&
    environments.every(({ credentialId }) => credentials.some(({ id }) => id === credentialId)) &&
    (installation === undefined || isInstalledPolicy(installation))
  );
}

/**
 * Accepts an array within the limit whose items are all valid and have distinct ids. The ids are
 * compared last, when each item is known to have one.
 */
function isListOf<Item extends { readonly id: string }>(
  value: unknown,
  isItem: (item: unknown) => item is Item,
): value is Item[] {
  return (
    Array.isArray(value) &&
    !exceedsLimit(value) &&
    value.every(isItem) &&
    new Set(value.map(({ id }) => id)).size === value.length
  );
}

/**
 * A list of 32 is within the limit, one of 33 is not.
 */
export function exceedsLimit(records: readonly unknown[]): boolean {
  return records.length > MAX_RECORDS;
}

/**
 * Tests values without changing them, so what was stored must already be in its final form.
 */
function isCredential(value: unknown): value is StoredSandboxCredential {
  return (
    isRecord(value) &&
    hasMembers(value, CREDENTIAL_MEMBERS, ["backend"]) &&
    (value.backend === undefined || isSandboxBackendId(value.backend)) &&
    isRecordId(value.id) &&
    isSettingText(value.name) &&
    isEndpoint(value.apiUrl) &&
    isEndpoint(value.sandboxUrl) &&
    isRecordId(value.generation) &&
    isApiKey(value.apiKey)
  );
}

function isEnvironment(value: unknown): value is SandboxEnvironment {
  return (
    isRecord(value) &&
    hasMembers(value, ["id", "name", "credentialId", "templateId"]) &&
    isRecordId(value.id) &&
    isSettingText(value.name) &&
    isTemplateId(value.templateId)
  );
}

/**
 * Ids are plain text of limited length, not necessarily UUIDs. Generations are held to the same
 * rule.
 */
function isRecordId(value: unknown): boolean {
  return isSettingText(value, MAX_ID);
}

/**
 * The address must equal its own normalised form. One with a trailing slash or a capital letter in
 * the host is refused here, though a user may enter it.
 */
function isEndpoint(value: unknown): boolean {
  return typeof value === "string" && e2bEndpoint(value) === value;
}

/**
 * Letters, digits, underscore and hyphen, from 1 to 128 of them.
 */
export function isTemplateId(value: unknown): value is string {
  return typeof value === "string" && /^[a-zA-Z0-9_-]{1,128}$/.test(value);
}

/**
 * Trimming isn't done here, so a space at either end fails as well as one inside.
 */
export function isApiKey(value: unknown): value is string {
  return isSettingText(value, MAX_KEY) && !/\s/.test(value);
}

/**
 * An undefined max takes the default of 120 too, which settingText relies on when it passes its
 * own on.
 */
function isSettingText(value: unknown, max = 120): value is string {
  return isText(value, { max, blank: false, controls: "no C0 or DEL" });
}

/** A name as it is stored. */
export function settingText(value: unknown, max?: number): string {
  // Tests the text as entered; trimming follows.
  if (!isSettingText(value, max)) throw new SandboxConfigurationError("invalid");
  return value.trim();
}

export function recordIdText(value: unknown): string {
  return settingText(value, MAX_ID);
}

/**
 * Doesn't look for whitespace inside the key, so the result still has to pass isApiKey.
 */
export function apiKeyText(value: unknown): string {
  return settingText(value, MAX_KEY);
}

/** The origin of an address that names nothing more than one, reached over HTTPS; else null. */
export function e2bEndpoint(value: unknown): string | null {
  if (!isSettingText(value, 512)) return null;
  // URL.parse gives null for an unreadable address instead of throwing, and the optional chaining
  // below turns that into a refusal.
  const url = URL.parse(value.trim());
  // A path, query, fragment or user name makes href longer than the origin and its slash, so the
  // address is refused. Port 443 is dropped as the default of HTTPS, while another port stays in
  // the origin.
  return url?.protocol === "https:" && url.href === `${url.origin}/` ? url.origin : null;
}

/** Whether these aren't the addresses of the public service. */
export function areCustomEndpoints({ apiUrl, sandboxUrl }: SandboxEndpoints): boolean {
  // One differing address is enough to count as custom. The texts are compared exactly, so both
  // must be normalised before.
  return apiUrl !== E2B_ORIGINS.api || sandboxUrl !== E2B_ORIGINS.sandbox;
}
