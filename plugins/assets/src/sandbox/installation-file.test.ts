/*
 * Each case writes an installation file with its key file into a fresh directory and hands the
 * path to adoptInstalledWorkspaceConfiguration, along with a store that holds no installation yet.
 * The accepted case reads the outcome back through installedRuntime. The first table changes what
 * the file says, while the second writes a good file and then spoils it or its key on disk. Both
 * tables also look at the store's revision, since a refusal must leave nothing behind.
 */
import assert from "node:assert/strict";
import { chmodSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { after, test } from "node:test";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { DELIVERY, INSTALLED_KEY, writeInstallation } from "../testing/test-installation.ts";
import { openTestVault } from "../testing/test-vault.ts";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { adoptInstalledWorkspaceConfiguration } from "./installation-file.ts";
import { SandboxConfigurations } from "./sandbox-configurations.ts";

// Windows tells no owner of a file, and so adopts none.
const skip = process.platform === "win32";

const parent = temporaryDirectory({ after });

/**
 * mkdtempSync adds random characters to the prefix, so a mode, link or removal in one case can't
 * reach the files of another.
 */
const newDirectory = () => mkdtempSync(join(parent, "case-"));
const openConfigurations = () => new SandboxConfigurations(openTestVault().vault);
const [small, large] = DELIVERY.templates;

test("an installation is adopted once, with its key", { skip }, () => {
  const configurations = openConfigurations();
  // With no value here, the policy below shows the default of withInstallation, which is false.
  const path = writeInstallation(newDirectory(), { persistentWorkspaces: undefined });
  assert.equal(adoptInstalledWorkspaceConfiguration(configurations, path), true);
  const { policy, records } = configurations.installedRuntime()!;
  assert.deepEqual(
    [policy.capacity, policy.maxCommandMs, policy.persistentWorkspaces],
    [DELIVERY.capacity, 60_000, false],
  );
  // A delivery has one credential for all its templates, so both records carry the same key.
  assert.deepEqual(
    records.map(({ environment, credential }) => [environment.templateId, credential.name, credential.apiKey]),
    [
      ["small", "E2B", INSTALLED_KEY],
      ["large", "E2B", INSTALLED_KEY],
    ],
  );
  // The id is taken from the record because it is made from a hash of the template id. Strict
  // equality tells a missing member from an undefined one, so large must have both python and
  // browser.
  assert.deepEqual(records[1]!.policy, {
    environmentId: records[1]!.environment.id,
    workspaceRoot: "/workspace",
    resources: large.resources,
    python: large.python,
    browser: large.browser,
  });
  // This path leads nowhere, and still the answer is false and not an error: the store is asked
  // before the file is touched.
  assert.equal(adoptInstalledWorkspaceConfiguration(configurations, "/not/there"), false);
});

// These fail at different depths. Members, schema and backend are tested in isConfigurationFile, a
// repeated template gives two equal environment ids in withInstallation, and capacity, workspace
// root and lease are left to validateInstalledPolicy. The long note alone fills the 32,768 bytes,
// so the rest of the file goes over the limit.
for (const [why, change] of [
  ["has a misspelt member", { maxComandMs: 100 }],
  ["is of another schema", { schemaVersion: 2 }],
  ["is for another backend", { backend: "other" }],
  ["names its key file by a relative path", { apiKeyFile: "installed.key" }],
  ["has one template twice", { templates: [small, small] }],
  ["has a template outside its pattern", { templates: [{ ...small, id: "a b" }] }],
  ["has a template that wants more than there is", { capacity: small.resources }],
  ["keeps persistent files elsewhere", { templates: [{ ...small, workspaceRoot: "/home" }] }],
  ["renews a lease too late", { lease: { ...DELIVERY.lease, renewEveryMs: 30_000 } }],
  ["has an address with a path", { apiUrl: "https://api.e2b.app/v1" }],
  ["is too long", { note: "x".repeat(32_768) }],
] as const) {
  test(`an installation is refused when it ${why}`, { skip }, () => {
    const configurations = openConfigurations();
    assert.throws(() =>
      adoptInstalledWorkspaceConfiguration(configurations, writeInstallation(newDirectory(), change)),
    );
    // Revision 0 is that of settings never written.
    assert.equal(configurations.read(PLATFORM_ASSET_SCOPE).revision, 0);
  });
}

// Only the ends of a key are trimmed, so a space or control character inside it stays and is
// refused. The long key is one byte over its limit of 4096.
for (const [why, spoil] of [
  ["others may read it", (path) => chmodSync(path, 0o640)],
  ["others may read its key", (_, key) => chmodSync(key, 0o604)],
  ["its key has two words", (_, key) => writeFileSync(key, "two words")],
  ["its key couldn't be read again", (_, key) => writeFileSync(key, "key\u0001")],
  ["its key is too long", (_, key) => writeFileSync(key, "x".repeat(4097))],
  ["its key is gone", (_, key) => rmSync(key)],
  [
    "a link leads to it",
    (path) => {
      // The file keeps its content and mode under the new name, which leaves the link as the only
      // reason to refuse.
      renameSync(path, `${path}.real`);
      symlinkSync(`${path}.real`, path);
    },
  ],
] satisfies [string, (path: string, key: string) => void][]) {
  test(`an installation is refused when ${why}`, { skip }, () => {
    const configurations = openConfigurations();
    const directory = newDirectory();
    const path = writeInstallation(directory);
    spoil(path, join(directory, "installed.key"));
    assert.throws(() => adoptInstalledWorkspaceConfiguration(configurations, path));
    assert.equal(configurations.read(PLATFORM_ASSET_SCOPE).revision, 0);
  });
}

test("an installation is found by its whole path only", { skip }, () => {
  // The relative path leads to a file that exists, so it is the form of the path that is refused.
  const path = relative(process.cwd(), writeInstallation(newDirectory()));
  assert.throws(() => adoptInstalledWorkspaceConfiguration(openConfigurations(), path), {
    message: "Installed workspace configuration unavailable",
  });
});
