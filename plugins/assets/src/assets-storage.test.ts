/*
 * Composes the assets owner in the test's own thread and calls its methods directly, so failures
 * show up as they leave the methods, without a worker in between. The first half uses the defaults
 * over a new server directory: abilities, installation and budget, and the two ways to reach an
 * account. The second half adds parts from outside and looks at which method wins when names meet,
 * in what order parts are closed, and what remains of an owner that could not be composed.
 */
import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { type TestContext, test } from "node:test";
import { createAssetsStorage } from "./assets-storage.ts";
import type { EnvironmentAccountMapping } from "./environment/environment-accounts.ts";
import { accessTo, admissionOf, permit } from "./testing/proofs.ts";
import { openServerDirectory } from "./testing/server-directory.ts";
import { DELIVERY, INSTALLED_KEY, writeInstallation } from "./testing/test-installation.ts";
import type { CompiledWorkspaceOwner } from "./workspaces/compiled-workspace-owner.ts";

const ANN = "actor:human://local/ann";
const UNAVAILABLE = { name: "SandboxConfigurationError", code: "unavailable", status: 503 };
const workspace = (id: string) => ({ id, owner: ANN, backend: "e2b" });

/**
 * Passes nothing but the directory, so there is no execution admission, no workspaces and no
 * personal tools.
 */
async function openStorage(context: TestContext) {
  const { directory, actorId } = openServerDirectory(context);
  const storage = await createAssetsStorage(directory);
  context.after(() => storage.close());
  return { directory, actorId, ...storage };
}

test("the owner says what it can do", async (t) => {
  const { ready } = await openStorage(t);
  // With no parts from outside, their abilities are false, empty or null. `gitAuthority` is null
  // as well, since it is only derived when executions can be admitted.
  assert.deepEqual(ready, {
    outcome: { status: "fresh", appliedVersion: 1, movedAsidePaths: [] },
    workspaceExecution: false,
    botExecution: false,
    botBackends: [],
    personalMcp: false,
    gitHosts: ["github.com"],
    gitProviders: [{ host: "github.com", auth: "token" }],
    gitAuthority: null,
    environmentIssuer: null,
    environmentTerminal: false,
    environmentSettings: false,
  });
});

test("installed workspaces can be chosen, and hold their part of the capacity", async (t) => {
  const { directory, methods } = await openStorage(t);
  const { cpuMillis, memoryBytes } = DELIVERY.capacity;
  // Asks for the whole capacity at once, so a single reservation leaves no room for a second one
  // until it is settled.
  const reserve = (id: string) => methods.workspaceBudgetReserve("bot", workspace(id), { cpuMillis, memoryBytes });
  // Nothing is installed yet, so there is no capacity to reserve from.
  assert.throws(() => reserve("1"), UNAVAILABLE);
  const path = writeInstallation(directory);
  // Adopting the same file again is no error, but answers `false`.
  assert.deepEqual([methods.adoptWorkspaceInstallation(path), methods.adoptWorkspaceInstallation(path)], [true, false]);

  const receipt = reserve("1");
  assert.throws(() => reserve("2"), UNAVAILABLE);
  methods.workspaceBudgetSettle(receipt, "destroyed");
  reserve("2");

  const access = accessTo(ANN);
  const { environments, libraries, version } = methods.workspaceCatalog(access);
  assert.deepEqual([version, environments.length, libraries], [1, 2, []]);
  const selection = methods.workspaceResolveEnvironment(access, environments[0]!.target);
  assert.equal(methods.workspaceValidateEnvironment(access, selection), true);
  // A selection has to come back as it was resolved: changing its `cpuMillis` alone makes it
  // invalid.
  assert.throws(() => methods.workspaceValidateEnvironment(access, { ...selection, cpuMillis: 1 }), UNAVAILABLE);
  // The failure is `unavailable` and not `forbidden`: the access itself passed, and the catalog
  // refused the account.
  assert.throws(() => methods.workspaceCatalog(accessTo("principal-1")), UNAVAILABLE);
});

test("a refused installation says no more than that, and not a word of its key", async (t) => {
  const { directory, methods } = await openStorage(t);
  const path = writeInstallation(directory, { templates: null });
  // Three ways to go wrong: an installation whose templates are spoiled, the key file in the place
  // of the installation, and a path that is not absolute.
  for (const file of [path, path.replace(".json", ".key"), "relative"]) {
    assert.throws(
      () => methods.adoptWorkspaceInstallation(file),
      (error: Error) => {
        // An error from a JSON parser may quote the beginning of its input, so the search is for
        // just the first characters of the key, and covers the stack and the cause too.
        assert.doesNotMatch(`${error.stack} ${error.cause}`, new RegExp(INSTALLED_KEY.slice(0, 5)));
        return error.message === "unavailable";
      },
    );
  }
});

test("an account is reached with an access to it, or by a person whom the server knows", async (t) => {
  const { actorId, methods } = await openStorage(t);
  const access = accessTo(`actor:${actorId}`);
  const admission = admissionOf(actorId);
  // Both ways must give the same answer: the access names the account itself, while the admission
  // names a person, from whom the account is found.
  assert.deepEqual(methods.snapshot(access), await methods.actorConfigurationsSnapshot(admission));
  assert.deepEqual(methods.gitSnapshot(access), await methods.actorGitSnapshot(admission));
  // The empty action is never looked at, because the access is checked first.
  assert.throws(() => methods.update({ ...access, permit: permit(0) }, {}), { code: "forbidden" });
  // Nothing was saved before, so revision 1 is not the present one.
  assert.throws(() => methods.update(access, { revision: 1 }), { code: "conflict" });
  assert.throws(() => methods.executionGitGrant(null), { code: "execution_unavailable" });
});

/** An owner with everything that can be composed into it from outside. It notes what is closed. */
async function openComposed(context: TestContext, workspaces: Partial<CompiledWorkspaceOwner>, mcpMethods = {}) {
  const { directory } = openServerDirectory(context);
  const closed: string[] = [];
  // Notes the name before it throws, so a later name in `closed` proves that closing went on after
  // a failure.
  const closing = (name: string) => () => {
    closed.push(name);
    throw new Error(`${name} can't close`);
  };
  // Not awaited here: the promise is handed out inside an object, so that a test can expect its
  // rejection and still look at `closed`.
  const storage = createAssetsStorage(
    directory,
    [],
    { resolve: () => null, close: closing("execution") },
    () => ({ methods: {}, close: closing("workspaces"), ...workspaces }),
    { personalMcp: () => ({ methods: mcpMethods, close: () => closed.push("personal MCP") }) },
  );
  return { directory, closed, storage };
}

test("parts from outside serve their methods, and take the place of no built-in one", async (t) => {
  const workspaces = {
    botExecution: true,
    botBackends: ["e2b"],
    methods: { workspaceBegin: (name: string) => `${name} begins`, workspaceCancel: () => assert.fail("why") },
  };
  // `snapshot` is also the name of a built-in method, which must win.
  const { closed, storage } = await openComposed(t, workspaces, {
    snapshot: () => "of the tools",
    tools: () => assert.fail("why"),
  });
  const { ready, methods, close } = await storage;
  const { workspaceBegin, workspaceCancel, tools } = methods as unknown as Record<string, (name?: string) => unknown>;
  assert.equal(workspaceBegin!("one"), "one begins");
  // The two kinds of outside methods fail differently: an error from the workspaces becomes
  // `unavailable`, while one from the personal tools keeps its own message.
  assert.throws(workspaceCancel!, UNAVAILABLE);
  assert.throws(tools!, { message: "why" });
  assert.equal(methods.snapshot(accessTo(ANN)).scope, ANN);
  assert.deepEqual([ready.workspaceExecution, ready.botBackends, ready.personalMcp], [true, ["e2b"], true]);
  assert.match(ready.gitAuthority!, /^[0-9a-f]{64}$/);

  // Workspaces and execution both fail to close, and the later failure is the one raised.
  await assert.rejects(close(), { message: "execution can't close" });
  assert.deepEqual(closed, ["personal MCP", "workspaces", "execution"]);
  // The methods still exist after closing, but refuse to answer.
  assert.throws(() => methods.snapshot(accessTo(ANN)), UNAVAILABLE);
});

test("an owner that can't be composed closes what it has, and says what was wrong", async (t) => {
  // `workspaceOther` is not accepted as a workspace method. By then both outside parts had been
  // made, so both have to be closed, and the errors of their closing must not hide the message
  // about the owner.
  const { closed, storage } = await openComposed(t, { methods: { workspaceOther: () => {} } });
  await assert.rejects(storage, { message: "Invalid compiled workspace owner" });
  assert.deepEqual(closed, ["personal MCP", "workspaces", "execution"]);
});

for (const [message, admits, options] of [
  ["Environment delivery requires execution admission", false, { environmentLaunch: true }],
  ["Invalid environment issuer", true, { environmentIssuer: {} }],
  [
    "Environment account mapping requires the vault owner",
    true,
    { environmentLaunch: true, environmentAccounts: {} as EnvironmentAccountMapping },
  ],
] as const) {
  test(`options that don't go together are refused before anything is made: ${message}`, async (t) => {
    const { directory } = openServerDirectory(t);
    // The listing is the same before and after, so the options are checked before the vault puts
    // any file into the directory.
    const before = readdirSync(directory);
    // The first row needs the admission to be absent. The others have one, so that they fail for
    // their own reason.
    const execution = admits ? { resolve: () => null } : undefined;
    await assert.rejects(createAssetsStorage(directory, [], execution, undefined, options), { message });
    assert.deepEqual(readdirSync(directory), before);
  });
}
