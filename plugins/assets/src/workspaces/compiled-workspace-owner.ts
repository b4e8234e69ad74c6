import { always, answering } from "../public-failures.ts";
import type { SandboxConfigurations } from "../sandbox/sandbox-configurations.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";
import type { InstalledWorkspaceCatalog } from "./installed-workspace-catalog.ts";
import type { WorkspaceBudgetStore } from "./workspace-budget-store.ts";

// biome-ignore lint/suspicious/noExplicitAny: only their provider and its callers know what they take and give
export type OutsideMethods = Readonly<Record<string, (...args: any[]) => unknown>>;

/** The provider that really runs workspaces. It comes from outside this system. */
export interface CompiledWorkspaceOwner {
  readonly methods: OutsideMethods;
  /** Whether people's executions can run in workspaces; yes by default. */
  readonly workspaceExecution?: boolean;
  /** Whether bots' can; no by default. */
  readonly botExecution?: boolean;
  readonly botBackends?: readonly string[];
  close(): unknown;
}

export type CreateWorkspaces = (parts: {
  readonly directory: string;
  readonly vault: ZavirariVadUziru;
  readonly configurations: SandboxConfigurations;
  readonly catalog: InstalledWorkspaceCatalog;
  readonly budget: WorkspaceBudgetStore;
}) => CompiledWorkspaceOwner;

const WORKSPACE_METHODS: ReadonlySet<string> = new Set([
  "workspaceBegin",
  "workspaceStatus",
  "workspaceNativeReceipt",
  "workspaceCancel",
  "workspaceForget",
  "workspaceSelection",
  "workspaceFileScope",
  "workspaceFileRequest",
  "workspacePlacementPage",
  "workspaceArtifactDownload",
  "workspaceArtifactRead",
  "workspaceArtifactUpload",
  "workspaceArtifactWrite",
  "workspaceArtifactFinish",
  "workspaceArtifactClose",
  "workspaceTerminalOpen",
  "workspaceTerminalProbe",
  "workspaceTerminalRequest",
  "workspaceTerminalStatus",
  "workspaceTerminalForget",
  "workspaceTerminalSnapshot",
  "workspaceTerminalUnwatch",
  "workspaceBrowserOpen",
  "workspaceBrowserStatus",
  "workspaceBrowserRead",
  "workspaceBrowserSend",
  "workspaceBrowserSent",
  "workspaceBrowserForget",
  "workspaceBrowserClose",
  "workspaceLifecycleBegin",
  "workspaceLifecycleStatus",
  "workspaceLifecycleForget",
  "workspaceBotCatalog",
  "workspaceBotValidate",
  "workspaceBotOpen",
  "workspaceBotSources",
  "workspaceBotSourceValidate",
  "workspaceBotSourceOpen",
  "workspaceBotStatus",
  "workspaceBotExecute",
  "workspaceBotOperation",
  "workspaceBotForget",
  "workspaceBotClose",
  "workspaceBotCallbacks",
  "workspaceBotReply",
]);

/** The owner's methods as callers reach them: they learn nothing of why one failed. */
export function workspaceMethods(workspaces: CompiledWorkspaceOwner | undefined): OutsideMethods {
  const methods = workspaces?.methods ?? {};
  const names = Object.keys(methods);
  if (!names.every((name) => WORKSPACE_METHODS.has(name))) throw new Error("Invalid compiled workspace owner");
  return Object.fromEntries(
    names.map((name) => [name, answering(always("unavailable"), (...args) => methods[name]!(...args))]),
  );
}

/** What the worker says of its workspaces when it has started. */
export function workspaceAbilities(workspaces: CompiledWorkspaceOwner | undefined) {
  const botExecution = workspaces?.botExecution === true;
  return {
    workspaceExecution: workspaces !== undefined && workspaces.workspaceExecution !== false,
    botExecution,
    botBackends: botExecution ? [...(workspaces.botBackends ?? [])] : [],
  };
}
