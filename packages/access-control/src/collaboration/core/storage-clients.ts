import { isOrchestrationRuntimeService } from "../../orchestration/client/orchestration-runtime-client.ts";
import { openOrchestrationRuntimeCompanion } from "../../orchestration/client/orchestration-runtime-companion.ts";
import type { ExecutionStorage } from "./attached-parts.ts";
import type { CollaborationCore } from "./core.ts";

/** The storage that runs communication commands, if there is one. */
export function communicationStorage(core: CollaborationCore): ExecutionStorage | undefined {
  const given = core.storage.execution;
  return isOrchestrationRuntimeService(given) ? given : companion(core);
}

/** The storage that writes how requests fare. */
export async function runtimeStorage(core: CollaborationCore): Promise<ExecutionStorage> {
  core.storage.execution ??= companion(core);
  if (!core.storage.execution) throw new Error("Execution polling requires file-backed Worker storage");
  await core.storage.execution.start();
  return core.storage.execution;
}

/** The one client that the service opens for itself. Each is a writer of its own on the file, so there is no second. */
function companion(core: CollaborationCore): ExecutionStorage | undefined {
  if (!core.storage.owned && core.location !== undefined && !core.closed) {
    core.storage.owned = openOrchestrationRuntimeCompanion(core.location);
  }
  return core.storage.owned;
}
