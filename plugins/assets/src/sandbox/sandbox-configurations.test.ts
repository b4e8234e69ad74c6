/*
 * Runs SandboxConfigurations on a test vault that each test opens for itself, and checks what a
 * user may save, what is shown afterwards and which stored documents are refused. Actions mostly
 * go through the `update` helper, which reads the present revision first, so a test can send one
 * action after another without keeping count. Two tables list refusals: one of actions sent by a
 * user, one of documents written straight into the vault. Tests that need the stored form, or a
 * broken document beside it, use the vault directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { E2B_ORIGINS } from "../deployment.ts";
import { DELIVERY, INSTALLED_KEY } from "../testing/test-installation.ts";
import { openTestVault } from "../testing/test-vault.ts";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { SandboxConfigurations } from "./sandbox-configurations.ts";

const ANN = "actor:human://local/ann";
const NAME = "document-sandbox-configurations";
const standard = { apiUrl: E2B_ORIGINS.api, sandboxUrl: E2B_ORIGINS.sandbox };
/**
 * One foreign address is enough to make a credential custom; `sandboxUrl` stays the standard one
 * here.
 */
const custom = { ...standard, apiUrl: "https://e2b.example" };
const credential = { action: "save-credential", name: "Mine", ...standard, apiKey: "secret-key" };

function openConfigurations() {
  const { vault, connection } = openTestVault();
  const configurations = new SandboxConfigurations(vault);
  // `administrator` stands for both rights at once: custom addresses and managing the platform.
  const update = (action: object, { administrator = false } = {}) => {
    const { revision, platformRevision } = configurations.snapshot(ANN, false);
    // `update` compares the revision with that of the document it will change, so a platform
    // action has to carry the platform's revision.
    const read = "source" in action && action.source === "platform" ? platformRevision : revision;
    // The action is spread last, so that a case can bring a revision of its own, such as the 7
    // that leads to a conflict.
    return configurations.update(ANN, { revision: read, ...action }, administrator, administrator);
  };
  return { vault, connection, configurations, update };
}

test("a credential and an environment are saved, shown without the key, and deleted in their order", () => {
  const { configurations, update } = openConfigurations();
  const credentialId = update(credential).credentials[0]!.id;
  // The spaces around the name are there to be trimmed: " Python " is stored as "Python".
  const saved = update({ action: "save-environment", name: " Python ", credentialId, templateId: "python-3" });
  const [environment] = saved.environments;
  assert.deepEqual(environment, { id: environment!.id, name: "Python", credentialId, templateId: "python-3" });
  // Two saves to the account's own document make revision 2, while the platform's document was
  // never written and stays at 0.
  assert.deepEqual([saved.scope, saved.revision, saved.platformRevision], [ANN, 2, 0]);
  assert.deepEqual(configurations.snapshot(ANN, false), saved);
  assert.doesNotMatch(JSON.stringify(saved), /secret-key/);
  assert.equal(configurations.runtime(ANN, false)[0]?.credential.apiKey, "secret-key");

  // An environment still refers to the credential, so it has to be deleted first.
  assert.throws(() => update({ action: "delete-credential", id: credentialId }), { code: "credential_in_use" });
  update({ action: "delete-environment", id: environment!.id });
  assert.deepEqual(update({ action: "delete-credential", id: credentialId }).credentials, []);
});

test("a credential gets a new generation with a new key, and with nothing else", () => {
  const { configurations, update } = openConfigurations();
  const [first] = update(credential).credentials;
  // With an `id` the action changes the saved credential instead of adding another, so the first
  // entry is still the same one.
  const save = (change: object) => update({ ...credential, id: first!.id, ...change }).credentials[0]!;
  // An empty key means that the stored one is kept, so nothing but the name may differ, the
  // generation included.
  assert.deepEqual(save({ name: "Ours", apiKey: "" }), { ...first, name: "Ours" });
  // Sending the stored key once more doesn't count as a new key.
  assert.equal(save({ apiKey: "secret-key" }).generation, first!.generation);
  assert.notEqual(save({ apiKey: "other-key" }).generation, first!.generation);
  assert.equal(configurations.read(ANN).document.credentials[0]!.apiKey, "other-key");
});

test("an address is stored as its origin", () => {
  const { update } = openConfigurations();
  // Capitals, the default port 443, the closing slash and the spaces must all vanish. The save
  // needs no administrator, so the addresses are compared with the standard ones in their
  // normalised form.
  const endpoints = { apiUrl: "https://API.E2B.app:443/", sandboxUrl: ` ${E2B_ORIGINS.sandbox} ` };
  const [saved] = update({ ...credential, ...endpoints }).credentials;
  assert.deepEqual([saved!.apiUrl, saved!.sandboxUrl], [standard.apiUrl, standard.sandboxUrl]);
});

// Some rows fix the order of the checks. The right to the platform comes before the revision, and
// the revision before the action, so "constructor" is a conflict with revision 7 and invalid
// without it. An unknown `id` is reported before an empty address, and a missing credential before
// the bad template "a b". "constructor" also shows that a name every object inherits isn't taken
// for an action. The lengths 4097 and 121 are refused for a key and a name.
for (const [code, status, action] of [
  ["invalid", 400, { ...credential, source: "theirs" }],
  ["administrator_required", 403, { ...credential, source: "platform", revision: 7 }],
  ["conflict", 409, { action: "constructor", revision: 7 }],
  ["invalid", 400, { action: "constructor" }],
  ["invalid", 400, { ...credential, templateId: "python" }],
  ["missing", 404, { ...credential, id: "unknown", apiUrl: "" }],
  ["invalid", 400, { ...credential, id: null }],
  ["invalid", 400, { ...credential, apiUrl: "http://api.e2b.app" }],
  ["invalid", 400, { ...credential, apiUrl: "https://api.e2b.app/v1" }],
  ["invalid", 400, { ...credential, apiUrl: "https://api.e2b.app?key" }],
  ["invalid", 400, { ...credential, apiUrl: "https://ann@api.e2b.app" }],
  ["custom_endpoint_admin", 403, { ...credential, ...custom, apiKey: "" }],
  ["key_required", 400, { ...credential, apiKey: undefined }],
  ["key_required", 400, { ...credential, apiKey: "secret key" }],
  ["invalid", 400, { ...credential, apiKey: "x".repeat(4097) }],
  ["invalid", 400, { ...credential, name: "x".repeat(121) }],
  ["missing", 404, { action: "delete-credential" }],
  ["missing", 404, { action: "delete-environment" }],
  ["missing", 404, { action: "save-environment", id: "x", name: "Mine", credentialId: "x", templateId: "a b" }],
  ["credential_missing", 400, { action: "save-environment", name: "Mine", credentialId: "x", templateId: "a b" }],
] as const) {
  test(`an update is refused as ${code}: ${JSON.stringify(action).slice(0, 130)}`, () => {
    const { configurations, update } = openConfigurations();
    assert.throws(() => update(action), { name: "SandboxConfigurationError", code, status });
    // The document was never written, so a refused action must leave it at revision 0.
    assert.equal(configurations.read(ANN).revision, 0);
  });
}

test("a credential stays with its addresses, and other people's keys with who may use them", () => {
  const { configurations, update } = openConfigurations();
  const { id } = update({ ...credential, ...custom }, { administrator: true }).credentials[0]!;
  // The addresses of a saved credential can't be changed under the same `id`, even when the key is
  // sent along.
  assert.throws(() => update({ ...credential, id }), { code: "audience_changed" });
  const environment = { action: "save-environment", name: "Mine", credentialId: id, templateId: "python" };
  assert.throws(() => update(environment), { code: "custom_endpoint_admin" });
  update(environment, { administrator: true });
  // An environment on custom addresses is left out for those without the right to them; it is no
  // error to ask.
  assert.deepEqual(configurations.runtime(ANN, false), []);
  assert.equal(configurations.runtime(ANN, true).length, 1);
  // The template is judged only once the credential has been found and may be used, so this case
  // needs the administrator.
  assert.throws(() => update({ ...environment, templateId: "a b" }, { administrator: true }), {
    code: "invalid_template",
  });
});

test("an account has 32 credentials at the most", () => {
  const { configurations, update } = openConfigurations();
  // Without an `id` each save adds a credential, even under a name that is already taken. The 32
  // saves bring the document to revision 32, and the refused one after them doesn't count.
  for (let count = 0; count < 32; count += 1) update(credential);
  assert.throws(() => update(credential), { code: "limit" });
  assert.equal(configurations.read(ANN).revision, 32);
});

test("everybody sees the platform's environments, and administrators what they run on", () => {
  const { configurations } = openConfigurations();
  configurations.adoptInstallation(DELIVERY, INSTALLED_KEY);
  const { environments, credentials } = configurations.snapshot(ANN, false);
  assert.deepEqual(credentials, []);
  // The third argument allows custom addresses only. Without the fourth one the platform stays
  // closed, and that is found before the missing revision is.
  assert.throws(() => configurations.update(ANN, { source: "platform" }, true), { code: "administrator_required" });
  // The comparison is strict, so it also proves that no `credentialId` is shown to somebody who
  // can't manage the platform.
  assert.deepEqual(environments[0], {
    id: "installed-81db8ebbbbc69c6c6ad4a6aa92b76e0c",
    name: "Small",
    templateId: "small",
    source: "platform",
  });
  const seen = configurations.snapshot(ANN, true, true);
  assert.deepEqual(
    [seen.credentials[0]!.source, seen.environments[0]!.credentialId],
    ["platform", seen.credentials[0]!.id],
  );
});

test("no two installed environments share a template, and each may be deleted", () => {
  const { configurations, update } = openConfigurations();
  configurations.adoptInstallation(DELIVERY, INSTALLED_KEY);
  const [small, large] = configurations.snapshot(ANN, true, true).environments;
  // `small` comes from the snapshot with its `source`, "platform", so these saves go to the
  // platform's document.
  const save = (change: object) =>
    update({ action: "save-environment", ...small, templateId: "large", ...change }, { administrator: true });
  // Small would get the template of Large, which is installed as well.
  assert.throws(() => save({}), { code: "duplicate_template" });
  // Without an `id` this becomes a new environment that isn't installed, and such a one may share
  // the template "large".
  save({ id: undefined, name: "Not installed" });
  const left = update({ action: "delete-environment", source: "platform", id: large!.id }, { administrator: true });
  // The platform's document was written by the adoption, the save and the deletion, which makes 3;
  // the refused save adds nothing. Of three environments two are left, and the account's own
  // document is still at 0.
  assert.deepEqual([left.revision, left.platformRevision, left.environments.length], [0, 3, 2]);
  // The environment saved by hand is still on the platform, but it isn't part of the installed
  // runtime.
  assert.deepEqual(
    configurations.installedRuntime()!.records.map(({ environment }) => environment.name),
    ["Small"],
  );
});

test("settings that couldn't be read again are never stored", () => {
  const { configurations, update } = openConfigurations();
  const before = update(credential);
  // Its international form is more than three times as long.
  const host = `${"ä-ö.".repeat(90)}example`;
  // The administrator's rights rule out a refusal for the custom address itself.
  assert.throws(() => update({ ...credential, apiUrl: `https://${host}` }, { administrator: true }), {
    code: "invalid",
  });
  assert.deepEqual(configurations.snapshot(ANN, false), before);
});

test("a change whose reply can't be made isn't stored", () => {
  const { vault, configurations, update } = openConfigurations();
  update(credential);
  // An empty object is no readable library document, so from here on no snapshot can be made. The
  // credential had to be saved before, as its reply needs the libraries too.
  vault.writeDocument(PLATFORM_ASSET_SCOPE, "document-managed-nfs-libraries", 0, {});
  const action = { ...credential, revision: 1 };
  // The helper would take a snapshot first and fail there, without ever reaching `update`. So the
  // revision is set by hand and the method called directly.
  assert.throws(() => configurations.update(ANN, action, false), { message: "invalid_library" });
  assert.equal(configurations.read(ANN).revision, 1);
});

test("credentials are stored without the only backend there is", () => {
  const { vault, configurations, update } = openConfigurations();
  update(credential);
  // Read from the vault itself, because `read` would already have filled in the backend.
  const { document } = vault.readDocument(ANN, NAME) as { document: { credentials: object[] } };
  assert.equal("backend" in document.credentials[0]!, false);
  assert.equal(configurations.read(ANN).document.credentials[0]!.backend, "e2b");
});

const stored = { version: 1, credentials: [], environments: [] };
const storedCredential = { id: "1", name: "Mine", ...standard, generation: "1", apiKey: "key" };
/**
 * Only the platform's document may have an installation; the row below puts this one into an
 * account's.
 */
const installation = {
  backendId: "e2b",
  capacity: { cpuMillis: 1, memoryBytes: 1 },
  lease: { timeoutMs: 10_000, renewEveryMs: 100, maxLifetimeMs: 100 },
  maxCommandMs: 100,
  persistentWorkspaces: false,
  templates: [],
};
const storedEnvironment = { id: "1", name: "Mine", credentialId: "1", templateId: "python" };

// A value that is no object at all gives "invalid", while an object that breaks a rule gives
// "unavailable". `storedEnvironment` names credential "1", which its document doesn't have.
for (const [why, code, document] of [
  ["is no object", "invalid", []],
  ["is of another version", "unavailable", { ...stored, version: 2 }],
  ["has a further member", "unavailable", { ...stored, note: "" }],
  ["has an installation of its own", "unavailable", { ...stored, installation }],
  ["has a key with a space", "unavailable", { ...stored, credentials: [{ ...storedCredential, apiKey: "a b" }] }],
  [
    "has an address with a path",
    "unavailable",
    { ...stored, credentials: [{ ...storedCredential, apiUrl: "https://a/b" }] },
  ],
  ["has one id twice", "unavailable", { ...stored, credentials: [storedCredential, storedCredential] }],
  ["has an environment without credential", "unavailable", { ...stored, environments: [storedEnvironment] }],
  ["is for another backend", "unavailable", { ...stored, credentials: [{ ...storedCredential, backend: "other" }] }],
] as const) {
  test(`a stored document is refused when it ${why}`, () => {
    const { vault, configurations } = openConfigurations();
    // Goes past `write` of the configurations, which would refuse such a document before it is
    // stored.
    vault.writeDocument(ANN, NAME, 0, document);
    assert.throws(() => configurations.read(ANN), { name: "SandboxConfigurationError", code });
  });
}
