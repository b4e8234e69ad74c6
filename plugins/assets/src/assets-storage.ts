import { WorkspaceActorAuthority } from "@quillmoor/access-control/identity/permissions/workspace-admission";
import type { WorkerOwnerDefinition } from "@quillmoor/worker-owner/server";
import { createActorSettings, serverActors } from "./actor-settings.ts";
import { type AssetAccess, isAssetAccess, withAccess } from "./asset-access.ts";
import { executionGitMethods } from "./git/execution-git.ts";
import { describeGitProviders, type GitConnectionProvider } from "./git/git-connection-provider.ts";
import { GitConnections } from "./git/git-connections.ts";
import { githubConnectionProvider } from "./git/github-connection-provider.ts";
import { always, answering } from "./public-failures.ts";
import { adoptInstalledWorkspaceConfiguration } from "./sandbox/installation-file.ts";
import { SandboxConfigurations } from "./sandbox/sandbox-configurations.ts";
import { SandboxConfigurationError } from "./sandbox-configuration-error.ts";
import { ZavirariVadUziruStore } from "./vault/zavirari-vad-uziru-store.ts";
import { InstalledWorkspaceCatalog } from "./workspaces/installed-workspace-catalog.ts";
import { WorkspaceBudgetStore } from "./workspaces/workspace-budget-store.ts";

export type AssetsMethods = Awaited<ReturnType<typeof createAssetsStorage>>["methods"];

/** The owner of a server directory's vault, and of all that is set in it. */
export async function createAssetsStorage(
  directory: string,
  providers: readonly GitConnectionProvider[] = [githubConnectionProvider()],
) {
  const vault = await ZavirariVadUziruStore.open(directory);
  const authority = new WorkspaceActorAuthority(directory);
  let closed = false;
  const close = () => {
    closed = true;
    try {
      authority.close();
    } finally {
      vault.close();
    }
  };
  try {
    const configurations = new SandboxConfigurations(vault);
    const catalog = new InstalledWorkspaceCatalog(configurations);
    const budget = new WorkspaceBudgetStore(vault, () => installedCapacity(configurations));
    const git = new GitConnections(vault, providers);
    const { settings } = createActorSettings({
      actors: serverActors(authority),
      configurations,
      git,
      closed: () => closed,
    });
    return {
      ready: {
        outcome: vault.outcome,
        workspaceExecution: false,
        botExecution: false,
        botBackends: [],
        personalMcp: false,
        gitHosts: providers.map(({ host }) => host),
        gitProviders: describeGitProviders(providers),
        gitAuthority: null,
        environmentIssuer: null,
        environmentTerminal: false,
        environmentSettings: false,
      },
      methods: {
        ...settings,
        ...hostMethods(configurations, budget),
        ...executionGitMethods(vault, undefined),
        ...accountMethods(configurations, catalog, git),
      },
      close,
    } satisfies WorkerOwnerDefinition;
  } catch (error) {
    close();
    throw error;
  }
}

function installedCapacity(configurations: SandboxConfigurations) {
  const installed = configurations.installedRuntime();
  if (installed === null) throw new SandboxConfigurationError("unavailable", 503);
  return installed.policy.capacity;
}

/** What only trusted callers ask for, without any proof. */
function hostMethods(configurations: SandboxConfigurations, budget: WorkspaceBudgetStore) {
  const failure = always("unavailable");
  return {
    adoptWorkspaceInstallation: answering(failure, (path: string) =>
      adoptInstalledWorkspaceConfiguration(configurations, path),
    ),
    workspaceBudgetReserve: answering(failure, budget.reserve.bind(budget)),
    workspaceBudgetSettle: answering(failure, budget.settle.bind(budget)),
  };
}

/** What is reached with an access to one account. */
function accountMethods(
  configurations: SandboxConfigurations,
  catalog: InstalledWorkspaceCatalog,
  git: GitConnections,
) {
  const context = (access: AssetAccess) => ({ scope: access.scope, current: () => isAssetAccess(access) });
  return {
    workspaceCatalog: withAccess(({ access }) => {
      const { environments, libraries } = catalog.snapshot(context(access));
      return {
        version: 1,
        environments,
        libraries: libraries.map(({ id, name, status, environmentIds }) => ({ id, name, status, environmentIds })),
      };
    }),
    workspaceResolveEnvironment: withAccess(({ access }, target: unknown) =>
      catalog.resolveEnvironment(context(access), target),
    ),
    workspaceValidateEnvironment: withAccess(({ access }, environment: unknown) => {
      catalog.runtime(context(access), environment).authorize();
      return true;
    }),
    gitSnapshot: withAccess(({ access }) => git.snapshot(access.scope)),
    gitUpdate: withAccess(({ access, assertCurrent }, input: unknown) =>
      git.update(access.scope, input, assertCurrent),
    ),
    snapshot: withAccess(({ access }) =>
      configurations.snapshot(access.scope, access.allowCustomEndpoints, access.canManagePlatform),
    ),
    update: withAccess(({ access }, action: unknown) =>
      configurations.update(access.scope, action, access.allowCustomEndpoints, access.canManagePlatform),
    ),
  };
}
