/*
 * Follows a person's choice through the catalog, from target to selection to runtime or library
 * mount, and then changes one thing at a time to see it refused. `openCatalog` prepares the data:
 * it adopts a delivery into a test vault, gives the credential a fixed id and generation, and
 * registers one library for the small environment alone. The catalog reads through the same
 * configurations object that the setup writes to, so a later `replaceKey` shows at its next call.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ManagedNfsLibraries } from "../sandbox/managed-nfs-libraries.ts";
import { SandboxConfigurations } from "../sandbox/sandbox-configurations.ts";
import { DELIVERY, INSTALLED_KEY } from "../testing/test-installation.ts";
import { openTestVault } from "../testing/test-vault.ts";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { type CatalogContext, InstalledWorkspaceCatalog } from "./installed-workspace-catalog.ts";

/**
 * `assert.throws` compares just the message here. Refusals with different causes share it, so a
 * test proves its cause only by changing a single thing from a call that works.
 */
const UNAVAILABLE = { message: "ordinary_workspace_configuration_unavailable" };
const ann: CatalogContext = { scope: "actor:human://local/ann", current: () => true };

/** The installed workspaces, with one library that the small one can mount. */
function openCatalog(change: object = {}) {
  // Adoption stores the environments under ids of its own, so the document is read back and
  // written again with the credential renamed.
  const configurations = new SandboxConfigurations(openTestVault().vault);
  configurations.adoptInstallation({ ...DELIVERY, ...change }, INSTALLED_KEY);
  const { revision, document } = configurations.read(PLATFORM_ASSET_SCOPE);
  // With ids that are the same in every run, since digests cover them.
  const credential = { ...document.credentials[0]!, id: "credential-1", generation: "1" };
  // Environments name their credential by id. Without this step they would still point at the id
  // that the line above replaced.
  const environments = document.environments.map((environment) => ({ ...environment, credentialId: credential.id }));
  configurations.write(PLATFORM_ASSET_SCOPE, revision, { ...document, credentials: [credential], environments });
  const [small, large] = environments.map(({ id, templateId }) => ({
    version: 1 as const,
    configurationId: id,
    templateId,
  }));
  // Built on the configurations' own vault, because the catalog opens its libraries from there.
  const libraries = new ManagedNfsLibraries(configurations.vault);
  libraries.register(
    {
      id: "shared",
      name: "Shared",
      kind: "nfs",
      managedBy: "e2b",
      mountPath: "/shared",
      credentialId: credential.id,
      credentialGeneration: credential.generation,
      volumeId: "volume-1",
      environmentIds: [small!.configurationId],
      templateIds: [small!.templateId],
      verifiedAt: "2027-01-01T00:00:00Z",
    },
    0,
  );
  // Reads the document again, since the copy from the start predates the write above. The
  // credential keeps its id and moves from generation "1" to "2", so environments still find it
  // while revisions and library bindings made with "1" no longer fit.
  const replaceKey = () => {
    const { revision, document } = configurations.read(PLATFORM_ASSET_SCOPE);
    const credentials = document.credentials.map((credential) => ({ ...credential, apiKey: "new", generation: "2" }));
    configurations.write(PLATFORM_ASSET_SCOPE, revision, { ...document, credentials });
  };
  return { catalog: new InstalledWorkspaceCatalog(configurations), small: small!, large: large!, replaceKey };
}

test("people see the installed workspaces and libraries, without a secret", () => {
  const { catalog, small } = openCatalog();
  const { environments, libraries } = catalog.snapshot(ann);
  const { resources } = DELIVERY.templates[0];
  assert.deepEqual(environments[0], { target: small, name: "Small", status: "configured", resources });
  // Both environments are listed, but the library names only the small one.
  assert.deepEqual([environments.length, libraries[0]!.environmentIds], [2, [small.configurationId]]);
  // Searches the whole serialized answer, so the key would be found in whatever field it turned
  // up.
  assert.doesNotMatch(JSON.stringify([environments, libraries]), new RegExp(INSTALLED_KEY));
});

// The digests are written out because stored selections hold them: a reordered or added fact in
// the revision would make those selections stale, and shows here as a changed digest.
test("an environment's revision is the same in every version", () => {
  const { catalog, small, large } = openCatalog();
  assert.deepEqual(catalog.resolveEnvironment(ann, small), {
    configurationId: small.configurationId,
    configurationRevision: "d34cbb4f9c6e34e2f00193e85b0f4165fcf6928dcf34dfd033850988632fd374",
    templateId: "small",
    cpuMillis: 1000,
    memoryBytes: 2000,
  });
  assert.equal(
    catalog.resolveEnvironment(ann, large).configurationRevision,
    "510ee0e0786981afa1d61b6111c1f34300f10c0fe80c05f77f9d5109b1381446",
  );
});

test("a selected environment runs until anything about it changes", () => {
  const { catalog, small, large, replaceKey } = openCatalog();
  // Each id exists, but not together in one record.
  assert.throws(() => catalog.resolveEnvironment(ann, { ...small, templateId: large.templateId }), UNAVAILABLE);
  const selection = catalog.resolveEnvironment(ann, small);
  const runtime = catalog.runtime(ann, selection);
  runtime.authorize();
  assert.equal(runtime.readSecret(), INSTALLED_KEY);
  assert.deepEqual(runtime.installation, {
    backend: "e2b",
    apiUrl: DELIVERY.apiUrl,
    sandboxUrl: DELIVERY.sandboxUrl,
  });
  // The small environment has 2000 bytes. One more is refused although both ids and the revision
  // still match.
  assert.throws(() => catalog.runtime(ann, { ...selection, memoryBytes: 2001 }), UNAVAILABLE);
  // A malformed selection fails while it is encoded, before the caller is checked, and so with
  // another message.
  assert.throws(() => catalog.runtime(ann, null), { message: "Invalid resolved workspace selection" });
  replaceKey();
  // The runtime was made before the key changed. It must refuse, and give out neither the old key
  // nor the new one.
  assert.throws(() => runtime.readSecret(), UNAVAILABLE);
  assert.notEqual(catalog.resolveEnvironment(ann, small).configurationRevision, selection.configurationRevision);
  assert.equal(catalog.snapshot(ann).libraries[0]!.status, "unavailable");
});

test("a runtime is for the caller that it was made for", () => {
  const { catalog, small } = openCatalog();
  // `current` looks at `caller` when it is called, so the changes below reach a runtime that
  // already exists.
  const caller = { ...ann, allowed: true, current: () => caller.allowed };
  const runtime = catalog.runtime(caller, catalog.resolveEnvironment(caller, small));
  caller.scope = "actor:human://local/bob";
  assert.throws(() => runtime.authorize(), UNAVAILABLE);
  // The runtime keeps no memory of a refusal: with the first scope back, it works again.
  caller.scope = ann.scope;
  runtime.authorize();
  caller.allowed = false;
  assert.throws(() => runtime.readSecret(), UNAVAILABLE);
});

test("a library's files are mounted for the caller and the environment that they were resolved for", () => {
  const { catalog, small, large } = openCatalog();
  const selection = catalog.resolveEnvironment(ann, small);
  const source = { version: 1, kind: "library-reference", libraryId: "shared", relativePath: "docs" };
  const reference = catalog.resolveLibrary(ann, selection, source);
  assert.deepEqual(reference, {
    kind: "library-reference",
    libraryId: "shared",
    relativePath: "docs",
    authorizationDomain: "scope-09ab2e047bd86ff3aae53ecb513a0853e74877750134d34e698ccec689e0b6b4",
    generation: "6758b48b46a4c094f7bbb9c45846c967a148f0649c843fee541b3b3c10f0db05",
  });
  assert.deepEqual(catalog.libraryBinding(ann, selection, reference), {
    mountPath: "/shared",
    volumeId: "volume-1",
    relativePath: "docs",
  });
  // Bob may use the same library, but the reference carries a digest over Ann's scope, so his
  // recomputed one differs.
  const bob = { ...ann, scope: "actor:human://local/bob" };
  assert.throws(() => catalog.libraryBinding(bob, selection, reference), UNAVAILABLE);
  assert.throws(() => catalog.libraryBinding(ann, selection, { kind: "empty" }), UNAVAILABLE);
  assert.throws(() => catalog.library(ann, catalog.resolveEnvironment(ann, large), "shared"), UNAVAILABLE);
  assert.throws(() => catalog.resolveLibrary(ann, selection, { ...source, libraryId: "other" }), UNAVAILABLE);
});

// The first three are short enough but aren't plain human accounts. The last has 20 + 512 = 532
// characters, over the limit of 512.
for (const scope of [
  PLATFORM_ASSET_SCOPE,
  "actor:session://local/1",
  "actor:human://local/ann/phone",
  `actor:human://local/${"x".repeat(512)}`,
]) {
  test(`the catalog is closed to ${scope.slice(0, 40)}`, () => {
    assert.throws(() => openCatalog().catalog.snapshot({ ...ann, scope }), UNAVAILABLE);
  });
}

test("a caller that is let in no more while the vault is read sees nothing", () => {
  const { catalog, small } = openCatalog();
  const selection = catalog.resolveEnvironment(ann, small);
  for (const look of [
    (context: CatalogContext) => catalog.snapshot(context),
    (context: CatalogContext) => catalog.library(context, selection, "shared"),
  ]) {
    // Both calls ask three times: before and after the installation is read, and once more after
    // the libraries. With 2 looks allowed, the third answer is false, so even the last check must
    // refuse.
    for (const looksAllowed of [0, 1, 2]) {
      let left = looksAllowed;
      assert.throws(() => look({ ...ann, current: () => left-- > 0 }), UNAVAILABLE);
    }
  }
});

// A list is merely empty, while naming an environment is refused.
test("without persistent workspaces there is nothing to choose", () => {
  const { catalog, small } = openCatalog({ persistentWorkspaces: false });
  assert.deepEqual(catalog.snapshot(ann), { environments: [], libraries: [] });
  assert.throws(() => catalog.resolveEnvironment(ann, small), UNAVAILABLE);
});
