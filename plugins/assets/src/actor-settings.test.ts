import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import {
  WorkspaceActorAuthority,
  type WorkspaceAdmission,
} from "@quillmoor/access-control/identity/permissions/workspace-admission";
import { createActorSettings, type EnvironmentSettings, serverActors } from "./actor-settings.ts";
import { E2B_ORIGINS } from "./deployment.ts";
import { AccountEnvironment } from "./environment/account-environment.ts";
import type { GitTokenProvider } from "./git/git-connection-provider.ts";
import { GitConnections } from "./git/git-connections.ts";
import { SandboxConfigurations } from "./sandbox/sandbox-configurations.ts";
import { admissionOf, permit } from "./testing/proofs.ts";
import { openServerDirectory } from "./testing/server-directory.ts";
import { openTestVault } from "./testing/test-vault.ts";

const FORBIDDEN = { name: "SandboxConfigurationError", code: "forbidden", status: 403 };
const INVALID = { name: "SandboxConfigurationError", code: "invalid", status: 400 };
const HOST = "git.example";

function openSettings(context: TestContext, { accounts }: Pick<EnvironmentSettings, "accounts"> = {}) {
  const { directory, actorId, setRole } = openServerDirectory(context);
  const authority = new WorkspaceActorAuthority(directory);
  const { vault } = openTestVault();
  const host = { reached: () => {} };
  const provider: GitTokenProvider = {
    host: HOST,
    auth: "token",
    // The hook comes before the check, so what a test does in it happens while the host is being
    // asked, and check has to notice it.
    async save({ token, ...identity }, _, check) {
      host.reached();
      check();
      return { identity, token };
    },
  };
  /** How often an admission is still let in before the worker closes. */
  const worker = { looksLeft: Number.POSITIVE_INFINITY };
  const { settings, environment } = createActorSettings({
    actors: serverActors(authority),
    configurations: new SandboxConfigurations(vault),
    git: new GitConnections(vault, [provider]),
    environment: {
      values: new AccountEnvironment(vault),
      projects: () => [{ id: "project-1", name: "One", note: "not shown" }],
      accounts,
    },
    // Counts down after comparing: with looksLeft at 1 the first look passes and the second is
    // refused. Infinity minus one stays Infinity, so by default the worker never closes.
    closed: () => worker.looksLeft-- <= 0,
  });
  context.after(() => authority.close());
  return { vault, setRole, actorId, host, worker, settings, environment: environment!, ann: admissionOf(actorId) };
}

const credential = (apiUrl: string) => ({
  revision: 0,
  action: "save-credential",
  name: "Mine",
  apiUrl,
  sandboxUrl: E2B_ORIGINS.sandbox,
  apiKey: "key",
});

test("a member reaches the own settings, an administrator those of the platform too", async (t) => {
  const { settings, setRole, actorId, ann } = openSettings(t);
  const own = await settings.actorConfigurationsUpdate(ann, credential(E2B_ORIGINS.api));
  assert.deepEqual([own.scope, own.revision, own.canManagePlatform], [`actor:${actorId}`, 1, false]);
  const custom = { ...credential("https://e2b.example"), source: "platform" };
  await assert.rejects(settings.actorConfigurationsUpdate(ann, custom), {
    code: "administrator_required",
    status: 403,
  });
  // Revision 1 fits the account after the first save, so the refusal is due to the endpoint and
  // not to a stale revision.
  await assert.rejects(settings.actorConfigurationsUpdate(ann, { ...custom, source: "personal", revision: 1 }), {
    code: "custom_endpoint_admin",
  });
  setRole("admin");
  // The platform counts its own revisions, so the 0 in custom still fits here.
  assert.equal((await settings.actorConfigurationsUpdate(ann, custom)).platformRevision, 1);
  assert.equal((await settings.actorConfigurationsSnapshot(ann)).credentials.length, 2);
});

// Each change spoils one member of an otherwise good admission, which is of generation 1.
// Date.now() is read while the file loads, so that moment has been reached when the test runs.
for (const [why, change] of [
  ["has expired", { expiresAt: Date.now() }],
  ["was withdrawn", { requestPermit: permit(0) }],
  ["is from before a login was taken away", { generation: 2 }],
  ["names nobody", { actorId: "human://local/nobody" }],
  ["is none", { actorId: undefined }],
] satisfies [string, Partial<Record<keyof WorkspaceAdmission, unknown>>][]) {
  test(`every call is refused when its admission ${why}`, async (t) => {
    const { settings, environment, ann } = openSettings(t);
    const admission = { ...ann, ...change } as WorkspaceAdmission;
    await assert.rejects(settings.actorConfigurationsSnapshot(admission), FORBIDDEN);
    await assert.rejects(settings.actorGitSnapshot(admission), FORBIDDEN);
    // This one answers synchronously, so it throws where the others reject.
    assert.throws(() => environment.environmentProjects(admission), FORBIDDEN);
  });
}

test("an admission ends with the membership that it rested on, and with the worker", async (t) => {
  const { settings, setRole, worker, ann } = openSettings(t);
  worker.looksLeft = 0;
  await assert.rejects(settings.actorGitSnapshot(ann), FORBIDDEN);
  worker.looksLeft = Number.POSITIVE_INFINITY;
  await settings.actorGitSnapshot(ann);
  // The role ends up as it was, so comparing roles alone would let the old admission in again.
  setRole("member", false);
  setRole("member");
  await assert.rejects(settings.actorGitSnapshot(ann), FORBIDDEN);
});

test("an answer is withheld from an actor who is let in no more when it is ready", async (t) => {
  const { vault, settings, environment, worker, actorId, ann } = openSettings(t);
  // The one look that is left goes to capture, and the check after the action is refused. That
  // doesn't undo the write, hence revision 1.
  worker.looksLeft = 1;
  await assert.rejects(settings.actorConfigurationsUpdate(ann, credential(E2B_ORIGINS.api)), FORBIDDEN);
  assert.equal(new SandboxConfigurations(vault).read(`actor:${actorId}`).revision, 1);
  worker.looksLeft = 1;
  assert.throws(() => environment.environmentProjects(ann), FORBIDDEN);
});

test("a connection isn't saved for somebody whose role changes while the host is asked", async (t) => {
  const { vault, settings, setRole, host, actorId, ann } = openSettings(t);
  setRole("admin");
  // A member may save too; what refuses the call is that it began as admin. The same admission
  // works again below, once the role holds still.
  host.reached = () => setRole("member");
  const input = { host: HOST, action: "save", revision: 0, username: "a", name: "A", email: "a@b", token: "token" };
  await assert.rejects(settings.actorGitUpdate(ann, input), FORBIDDEN);
  assert.equal(vault.read(`actor:${actorId}`, HOST).revision, 0);
  host.reached = () => {};
  assert.equal((await settings.actorGitUpdate(ann, input)).hosts[HOST]!.configured, true);
});

test("variables are set for everything or for a project that is known", async (t) => {
  const { environment, ann } = openSettings(t);
  assert.deepEqual(environment.environmentProjects(ann), [{ id: "project-1", name: "One" }]);
  const variables = [{ name: "A", value: "1", secret: false }];
  await environment.environmentReplace(ann, { projectId: null }, 0, variables);
  const listed = await environment.environmentList(ann, { projectId: "project-1" });
  assert.deepEqual([listed.variables, listed.inherited], [[], variables]);
  for (const scope of [null, [], {}, { projectId: null, extra: 1 }, { projectId: "project-2" }]) {
    await assert.rejects(environment.environmentList(ann, scope), INVALID);
  }
  // The replacement above took the revision to 1, so 0 is out of date. The next call names 1,
  // which leaves the reserved name as its only fault.
  await assert.rejects(environment.environmentReplace(ann, { projectId: null }, 0, []), {
    code: "conflict",
    status: 409,
  });
  const reserved = [{ name: "PATH", value: "", secret: false }];
  await assert.rejects(environment.environmentReplace(ann, { projectId: null }, 1, reserved), { code: "reserved" });
});

test("variables stand where the installation's mapping says, for as long as it does", async (t) => {
  let current = true;
  // The account is the actor's scope and the generation that of the admission, which together give
  // the partition read at the end.
  const forActor = (account: string, generation?: number) => ({
    partition: `mapped:${account}:${generation}`,
    current: () => current,
  });
  const { vault, environment, worker, actorId, ann } = openSettings(t, { accounts: { forActor, forLogin: forActor } });
  await environment.environmentReplace(ann, { projectId: null }, 0, [{ name: "A", value: "1", secret: false }]);
  const clear = () => environment.environmentReplace(ann, { projectId: null }, 1, []);
  current = false;
  // The check after the action doesn't ask the mapping, so replace itself has to call the check it
  // is given.
  await assert.rejects(clear(), FORBIDDEN);
  current = true;
  // The first look goes to capture. For revision 1 to stand at the end, replace must look twice
  // before it stores: its first look passes and its second is refused.
  worker.looksLeft = 2;
  await assert.rejects(clear(), FORBIDDEN);
  const stored = new AccountEnvironment(vault).read(`mapped:actor:${actorId}:1`, { projectId: null });
  assert.deepEqual([stored.revision, stored.variables.length], [1, 1]);
});
