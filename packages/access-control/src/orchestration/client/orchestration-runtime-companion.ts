import type { OrchestrationRuntimeClient } from "./orchestration-runtime-client.ts";
import { OrchestrationRuntimeWorker, type ServerCoreOwner } from "./orchestration-transports.ts";

/** The storage that a collaboration service opens for itself when it was given none. */
export function openOrchestrationRuntimeCompanion(location: string | ServerCoreOwner): OrchestrationRuntimeClient {
  return new OrchestrationRuntimeWorker(location);
}
