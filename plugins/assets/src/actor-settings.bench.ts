// A person's sandbox settings, held against what they can't do without: two checks of the admission, each with a look at
// the person's role, and three documents read from the vault.

import { WorkspaceActorAuthority } from "@quillmoor/access-control/identity/permissions/workspace-admission";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { createActorSettings, serverActors } from "./actor-settings.ts";
import { E2B_ORIGINS } from "./deployment.ts";
import { GitConnections } from "./git/git-connections.ts";
import { SandboxConfigurations } from "./sandbox/sandbox-configurations.ts";
import { plainReader } from "./testing/plain-reader.ts";
import { admissionOf } from "./testing/proofs.ts";
import { openServerDirectory } from "./testing/server-directory.ts";
import { DELIVERY, INSTALLED_KEY } from "./testing/test-installation.ts";
import { openTestVault } from "./testing/test-vault.ts";
import { PLATFORM_ASSET_SCOPE } from "./vault/platform-asset-scope.ts";

const READS = 1_000;

/**
 * There is no test context here, so the exit of the process takes its place; Node waits for no
 * asynchronous work in such a handler.
 */
const { directory, actorId } = openServerDirectory({ after: (cleanUp) => process.on("exit", cleanUp) });
const authority = new WorkspaceActorAuthority(directory);
const key = Buffer.alloc(32, 1);
/**
 * The vault gets a copy, so that nothing it does to its buffer reaches the key that the plain
 * readers use.
 */
const { vault, connection } = openTestVault(Buffer.from(key));
const configurations = new SandboxConfigurations(vault);
const { settings } = createActorSettings({
  actors: serverActors(authority),
  configurations,
  git: new GitConnections(vault, []),
  closed: () => false,
});

const scope = `actor:${actorId}`;
const endpoints = { apiUrl: E2B_ORIGINS.api, sandboxUrl: E2B_ORIGINS.sandbox };
configurations.adoptInstallation(DELIVERY, INSTALLED_KEY);
// Saved with a member's rights: the closing false rules out custom endpoints, which these two
// aren't. Revision 0 is that of an account with nothing saved.
configurations.update(
  scope,
  { revision: 0, action: "save-credential", name: "Mine", ...endpoints, apiKey: "key" },
  false,
);
vault.writeDocument(PLATFORM_ASSET_SCOPE, "document-managed-nfs-libraries", 0, { version: 1, libraries: [] });

const admission = admissionOf(actorId);
/**
 * The first two share a name and differ in the account: one belongs to the person, the other to
 * the platform.
 */
const documents = [
  [scope, "document-sandbox-configurations"],
  [PLATFORM_ASSET_SCOPE, "document-sandbox-configurations"],
  [PLATFORM_ASSET_SCOPE, "document-managed-nfs-libraries"],
].map(([account, name]) => plainReader(vault, connection, key, account!, name!));

/**
 * What a call does in capture and again in assertCurrent: it asks whether the admission still
 * holds and which role the actor has.
 */
function check(): void {
  authority.current(admission, true);
  authority.role(actorId);
}

// Both sides go through READS rounds one after the other, so a run of the second makes 2,000
// checks and 3,000 reads.
await reportComparedTimes(
  "actorConfigurationsSnapshot",
  async () => {
    for (let count = 0; count < READS; count += 1) await settings.actorConfigurationsSnapshot(admission);
  },
  () => {
    for (let count = 0; count < READS; count += 1) {
      check();
      for (const read of documents) read();
      check();
    }
  },
  "two checks and three plain reads",
  2,
);
