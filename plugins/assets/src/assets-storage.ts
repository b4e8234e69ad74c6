/*
 * Opens the vault of a server directory and composes around it everything that one assets worker
 * serves. Options are checked first, then the vault and the authority over people are opened, and
 * the stores, the optional parts and the method tables are built on them. All parts share this one
 * vault, so it is closed last. If a step of the composition fails, the parts made so far are
 * closed and the first error is raised.
 */
import { WorkspaceActorAuthority } from "@quillmoor/access-control/identity/permissions/workspace-admission";
import type { WorkerOwnerDefinition } from "@quillmoor/worker-owner/server";
import { type ActorAdmissionPort, createActorSettings, serverActors } from "./actor-settings.ts";
import { accountMethods, hostMethods } from "./asset-methods.ts";
import {
  createEnvironmentDelivery,
  type EnvironmentDelivery,
  type EnvironmentDeliveryOptions,
  validateDeliveryOptions,
} from "./environment/environment-delivery.ts";
import { type ExecutionAdmissionPort, executionGitMethods } from "./git/execution-git.ts";
import { describeGitProviders, type GitConnectionProvider } from "./git/git-connection-provider.ts";
import { GitConnections } from "./git/git-connections.ts";
import { githubConnectionProvider } from "./git/github-connection-provider.ts";
import { SandboxConfigurations } from "./sandbox/sandbox-configurations.ts";
import { SandboxConfigurationError } from "./sandbox-configuration-error.ts";
import type { ZavirariVadUziru } from "./vault/zavirari-vad-uziru.ts";
import { ZavirariVadUziruStore } from "./vault/zavirari-vad-uziru-store.ts";
import {
  type CompiledWorkspaceOwner,
  type CreateWorkspaces,
  type OutsideMethods,
  workspaceAbilities,
  workspaceMethods,
} from "./workspaces/compiled-workspace-owner.ts";
import { InstalledWorkspaceCatalog } from "./workspaces/installed-workspace-catalog.ts";
import { WorkspaceBudgetStore } from "./workspaces/workspace-budget-store.ts";

/** What every assets worker does. Whoever composes more into one knows what that adds. */
export type AssetsMethods = Awaited<ReturnType<typeof createAssetsStorage>>["methods"];

/** What it does as well when it delivers variables, with all that its host may know. */
export type DeliveryMethods = Required<EnvironmentDelivery["methods"]> &
  NonNullable<ReturnType<typeof createActorSettings>["environment"]>;

/** Tools of people's own, from outside this system. */
interface PersonalMcpPart {
  readonly methods: OutsideMethods;
  close(): unknown;
}

export interface AssetsStorageOptions extends EnvironmentDeliveryOptions {
  /** Knows people in the place of the server's database. */
  readonly actors?: ActorAdmissionPort;
  /**
   * Called once with the open vault, after the workspaces were made. The part is closed before the
   * vault, so its `close` can still use it.
   */
  readonly personalMcp?: (vault: ZavirariVadUziru) => PersonalMcpPart;
}

/** The owner of a server directory's vault, and of all that is set in it. */
export async function createAssetsStorage(
  directory: string,
  providers: readonly GitConnectionProvider[] = [githubConnectionProvider()],
  execution?: ExecutionAdmissionPort,
  createWorkspaces?: CreateWorkspaces,
  options: AssetsStorageOptions = {},
) {
  // Comes before anything is opened, so a refusal leaves nothing to close and no file behind.
  validateDeliveryOptions(options, execution);
  const vault = await ZavirariVadUziruStore.open(directory);
  const authority = new WorkspaceActorAuthority(directory);
  // These are filled in one after the other below. `close` skips what is still undefined, so it
  // works at any point of the composition.
  let delivery: EnvironmentDelivery | undefined;
  let workspaces: CompiledWorkspaceOwner | undefined;
  let personalMcp: PersonalMcpPart | undefined;
  let closed = false;
  const close = () => {
    // Set before the first step, since closing may take a while and the settings of people ask
    // `closed` in the meantime.
    closed = true;
    // From the users to what they use: the parts built on the vault, then the admission of
    // executions, the authority, and at the end the vault.
    return closeInOrder([
      async () => {
        delivery?.close();
        await personalMcp?.close();
        await workspaces?.close();
      },
      () => execution?.close?.(),
      () => authority.close(),
      () => vault.close(),
    ]);
  };
  try {
    // Variables are delivered only when the option is set and executions can be admitted.
    // Otherwise `delivery` stays undefined, and its methods and abilities are absent.
    if (options.environmentLaunch && execution) delivery = createEnvironmentDelivery(vault, execution, options);
    await delivery?.publish();
    const configurations = new SandboxConfigurations(vault);
    const catalog = new InstalledWorkspaceCatalog(configurations);
    // The capacity is asked for when it is needed and not read here, because an installation may
    // be adopted while the owner is already running.
    const budget = new WorkspaceBudgetStore(vault, () => installedCapacity(configurations));
    const git = new GitConnections(vault, providers);
    const { settings, environment } = createActorSettings({
      actors: options.actors ?? serverActors(authority),
      configurations,
      git,
      environment: delivery?.settings,
      closed: () => closed,
    });
    workspaces = createWorkspaces?.({ directory, vault, configurations, catalog, budget });
    personalMcp = options.personalMcp?.(vault);
    // Where names repeat, the later group wins, here as in `methods` below. `beside` then puts all
    // of `methods` over all of these.
    const optional = {
      ...workspaceMethods(workspaces),
      ...personalMcp?.methods,
      ...environment,
      ...delivery?.methods,
    };
    const methods = {
      ...settings,
      ...hostMethods(configurations, budget),
      ...executionGitMethods(vault, execution),
      ...accountMethods(configurations, catalog, git),
    };
    // `ready` tells a client what this owner can do. `concurrentReads` names methods that need not
    // wait for a call still under way, such as a save that is waiting for GitHub.
    return {
      ready: {
        outcome: vault.outcome,
        ...workspaceAbilities(workspaces),
        personalMcp: personalMcp !== undefined,
        gitHosts: providers.map(({ host }) => host),
        gitProviders: describeGitProviders(providers),
        gitAuthority: execution ? vault.personalGitAuthority("actor") : null,
        environmentIssuer: delivery?.issuer ?? null,
        environmentTerminal: delivery !== undefined && execution?.actor !== undefined,
        environmentSettings: environment !== undefined,
      },
      methods: beside(optional, methods),
      concurrentReads: [
        ...(execution ? ["executionGitGrant", "executionGitReservation"] : []),
        ...(delivery?.concurrentReads ?? []),
      ],
      close,
    } satisfies WorkerOwnerDefinition;
  } catch (error) {
    // What else goes wrong at the closing says less than why there is no owner.
    await close().catch(() => {});
    // The error that stopped the composition, and not one from closing.
    throw error;
  }
}

/** Runs every step, even after one has failed. When several fail, the last failure is raised. */
async function closeInOrder([step, ...later]: readonly (() => unknown)[]): Promise<void> {
  // Each call runs one step and leaves the rest to the next call, inside `finally`. With steps A,
  // B and C where A and C fail, B and C still run, and the error of C replaces that of A.
  if (step === undefined) return;
  try {
    await step();
  } finally {
    await closeInOrder(later);
  }
}

/** Whatever their names are, optional methods take the place of no other. */
function beside<Methods extends object>(optional: OutsideMethods, builtIn: Methods): Methods {
  // The later spread wins: a personal tool named `snapshot` is dropped in favour of the built-in
  // one.
  return { ...optional, ...builtIn };
}

function installedCapacity(configurations: SandboxConfigurations) {
  const installed = configurations.installedRuntime();
  // Having no installation is a failure and not a capacity of zero, so a reservation is refused as
  // `unavailable`.
  if (installed === null) throw new SandboxConfigurationError("unavailable", 503);
  return installed.policy.capacity;
}
