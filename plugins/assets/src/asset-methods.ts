/*
 * Builds the two groups of functions that the assets worker serves, and leaves the work itself to
 * the stores and the catalog passed in. Host methods check no access, and account methods go
 * through `withAccess`, which refuses before their action starts. The account always comes from
 * the scope of the access and not from an argument, so a caller can't name another one.
 */
import { type AssetAccess, isAssetAccess, withAccess } from "./asset-access.ts";
import type { GitConnections } from "./git/git-connections.ts";
import { always, answering } from "./public-failures.ts";
import { adoptInstalledWorkspaceConfiguration } from "./sandbox/installation-file.ts";
import type { SandboxConfigurations } from "./sandbox/sandbox-configurations.ts";
import type { InstalledWorkspaceCatalog } from "./workspaces/installed-workspace-catalog.ts";
import type { WorkspaceBudgetStore } from "./workspaces/workspace-budget-store.ts";

/** What only trusted callers ask for, without any proof. */
export function hostMethods(configurations: SandboxConfigurations, budget: WorkspaceBudgetStore) {
  // One failure for all three methods: whatever goes wrong, the caller learns only `unavailable`.
  // The budget's functions are bound because they are called later without their object.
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
export function accountMethods(
  configurations: SandboxConfigurations,
  catalog: InstalledWorkspaceCatalog,
  git: GitConnections,
) {
  // `current` looks at the access again each time it is called, so an access that expires or is
  // withdrawn after the context was made no longer counts.
  const context = (access: AssetAccess) => ({ scope: access.scope, current: () => isAssetAccess(access) });
  return {
    workspaceCatalog: withAccess(({ access }) => {
      // Libraries are copied field by field below, so a field added to the catalog's own records
      // does not reach callers by itself.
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
      // The answer carries no detail: `true` is reached only when neither `runtime` nor
      // `authorize` has raised.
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
