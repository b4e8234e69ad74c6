/*
 * Applies one user action to a settings document and returns a new document, leaving the old one
 * untouched. The action's name selects an entry of ACTIONS, which says what the input may contain
 * and which function carries it out. The result is then tested as a whole for its size and for
 * distinct templates, so a refused action leaves nothing half done. Each refusal is a thrown
 * SandboxConfigurationError with a code for the caller. Storing the result and comparing revisions
 * are left to the caller.
 */
import { hasMembers } from "@quillmoor/encoding/value-rules";
import { SandboxConfigurationError } from "../sandbox-configuration-error.ts";
import {
  apiKeyText,
  areCustomEndpoints,
  e2bEndpoint,
  exceedsLimit,
  isApiKey,
  isTemplateId,
  recordIdText,
  type SandboxConfigurationsDocument,
  settingText,
} from "./configuration-rules.ts";
import type { SandboxCredential, SandboxEndpoints } from "./sandbox-backends.ts";

type Input = Readonly<Record<string, unknown>>;
type Settings = SandboxConfigurationsDocument;

interface ConfigurationAction {
  /** What the action takes beside revision, source and its own name. */
  readonly members: readonly string[];
  /**
   * Returns the changed settings or throws; it must not alter the ones it gets.
   */
  apply(settings: Settings, input: Input, allowCustomEndpoints: boolean): Settings;
}

/**
 * The functions are declared further down, which works because function declarations are hoisted.
 */
const ACTIONS: Readonly<Record<string, ConfigurationAction>> = {
  "save-credential": { members: ["id", "name", "apiUrl", "sandboxUrl", "apiKey"], apply: saveCredential },
  "delete-credential": { members: ["id"], apply: deleteCredential },
  "save-environment": { members: ["id", "name", "credentialId", "templateId"], apply: saveEnvironment },
  "delete-environment": { members: ["id"], apply: deleteEnvironment },
};

/** The settings after one action of a user. */
export function changedConfigurations(settings: Settings, input: Input, allowCustomEndpoints: boolean): Settings {
  const action = actionOf(input);
  // The members of the action are optional at this point. Each function tests its own values
  // later, so a missing name is refused there as invalid text.
  if (!hasMembers(input, ["revision", "action"], ["source", ...action.members])) throw refusal("invalid");
  const changed = action.apply(settings, input, allowCustomEndpoints);
  // Counted after the change, so replacing one of 32 records passes while adding a 33rd is
  // refused.
  requireRoom(changed);
  if (!areTemplatesDistinct(changed)) throw refusal("duplicate_template");
  return changed;
}

/**
 * Credentials and environments are counted apart, each against the same limit.
 */
export function requireRoom({ credentials, environments }: Settings): void {
  if (exceedsLimit(credentials) || exceedsLimit(environments)) throw refusal("limit");
}

function actionOf({ action }: Input): ConfigurationAction {
  // Object.hasOwn keeps inherited names such as "constructor" from being taken for an action.
  if (typeof action !== "string" || !Object.hasOwn(ACTIONS, action)) throw refusal("invalid");
  return ACTIONS[action]!;
}

/** A provider finds an installed environment by its template. */
function areTemplatesDistinct({ installation, environments }: Settings): boolean {
  // Without an installation nothing is selected, and the test passes. Environments that aren't
  // installed may share a template.
  const installed = environments.filter(({ id }) =>
    installation?.templates.some(({ environmentId }) => environmentId === id),
  );
  // Two installed environments with the template "base" give a set of 1 against a length of 2, so
  // the change is refused.
  return new Set(installed.map(({ templateId }) => templateId)).size === installed.length;
}

/**
 * Creates a credential when the input has no id, and otherwise replaces the one with that id. Its
 * endpoints can't change afterwards, while its name and key can.
 */
function saveCredential(settings: Settings, input: Input, allowCustomEndpoints: boolean): Settings {
  const id = recordId(input);
  const previous = settings.credentials.find((credential) => credential.id === id);
  // An id that was sent but isn't found is an error, so a caller can't choose the id of a new
  // record.
  if (input.id !== undefined && previous === undefined) throw missing();
  const endpoints = endpointsOf(input);
  if (areCustomEndpoints(endpoints) && !allowCustomEndpoints) throw refusal("custom_endpoint_admin", 403);
  // A save without a key keeps the stored one. If the endpoints could change along with it, that
  // key would go to an address it wasn't entered for.
  if (previous !== undefined && !areSameEndpoints(previous, endpoints)) throw refusal("audience_changed");
  const apiKey = keyOf(input, previous);
  // The generation changes with the key alone: a new name keeps it, and another key gets a fresh
  // UUID.
  const credential: SandboxCredential = {
    backend: "e2b",
    id,
    name: settingText(input.name),
    ...endpoints,
    generation: previous?.apiKey === apiKey ? previous.generation : crypto.randomUUID(),
    apiKey,
  };
  return { ...settings, credentials: withRecord(settings.credentials, credential) };
}

function endpointsOf(input: Input): SandboxEndpoints {
  return { apiUrl: endpointText(input.apiUrl), sandboxUrl: endpointText(input.sandboxUrl) };
}

export function endpointText(value: unknown): string {
  const endpoint = e2bEndpoint(value);
  if (endpoint === null) throw refusal("invalid");
  return endpoint;
}

/**
 * Both sides must already be normalised to origins, since the texts are compared as they are.
 */
function areSameEndpoints(left: SandboxEndpoints, right: SandboxEndpoints): boolean {
  return left.apiUrl === right.apiUrl && left.sandboxUrl === right.sandboxUrl;
}

/** A credential that is saved without a key keeps the one that it has. */
function keyOf({ apiKey }: Input, previous: SandboxCredential | undefined): string {
  // Undefined and the empty string both mean that no key was entered. For a new credential there
  // is no previous key either, so the result is undefined and refused below.
  const key = apiKey === undefined || apiKey === "" ? previous?.apiKey : apiKeyText(apiKey);
  // Also refuses a key with whitespace inside, which apiKeyText lets through.
  if (!isApiKey(key)) throw refusal("key_required");
  return key;
}

function deleteCredential(settings: Settings, input: Input): Settings {
  const id = recordId(input);
  // Each environment must name a credential that exists, or the stored document could no longer be
  // parsed. Its environments therefore have to go first.
  if (settings.environments.some(({ credentialId }) => credentialId === id)) throw refusal("credential_in_use", 409);
  return { ...settings, credentials: withoutRecord(settings.credentials, id) };
}

function saveEnvironment(settings: Settings, input: Input, allowCustomEndpoints: boolean): Settings {
  const id = recordId(input);
  if (input.id !== undefined && !settings.environments.some((environment) => environment.id === id)) throw missing();
  const credentialId = recordIdText(input.credentialId);
  // Looks in the same document, so an environment can't use a credential from another one.
  const credential = settings.credentials.find((credential) => credential.id === credentialId);
  if (credential === undefined) throw refusal("credential_missing");
  // The right is needed for using a custom endpoint too, not just for saving it. Someone without
  // it can't build on a credential that an administrator has saved here.
  if (areCustomEndpoints(credential) && !allowCustomEndpoints) throw refusal("custom_endpoint_admin", 403);
  const templateId = settingText(input.templateId, 128);
  // The text is trimmed by now, so " base " is stored as "base", while "my base" is refused for
  // its inner space.
  if (!isTemplateId(templateId)) throw refusal("invalid_template");
  const environment = { id, name: settingText(input.name), credentialId, templateId };
  return { ...settings, environments: withRecord(settings.environments, environment) };
}

/**
 * Without an id, recordId makes a random one that matches no record, so the caller gets "missing".
 */
function deleteEnvironment(settings: Settings, input: Input): Settings {
  return { ...settings, environments: withoutRecord(settings.environments, recordId(input)) };
}

/** Who names an id means a record that is there; a new one gets an id of its own. */
function recordId({ id }: Input): string {
  return id === undefined ? crypto.randomUUID() : recordIdText(id);
}

/**
 * Replaces by id and appends, so a saved record moves to the end of the list.
 */
function withRecord<Item extends { readonly id: string }>(records: readonly Item[], record: Item): Item[] {
  return [...records.filter(({ id }) => id !== record.id), record];
}

function withoutRecord<Item extends { readonly id: string }>(records: readonly Item[], removed: string): Item[] {
  const left = records.filter(({ id }) => id !== removed);
  // An unchanged length means that nothing had this id. Deleting a record twice therefore fails
  // the second time.
  if (left.length === records.length) throw missing();
  return left;
}

function missing(): SandboxConfigurationError {
  return refusal("missing", 404);
}

/**
 * Without a status the error's default of 400 applies.
 */
function refusal(code: string, status?: number): SandboxConfigurationError {
  return new SandboxConfigurationError(code, status);
}
