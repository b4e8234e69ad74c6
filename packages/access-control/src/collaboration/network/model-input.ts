import type { CollaborationCore } from "../core/core.ts";
import type { ActorMessageRow } from "../core/types.ts";

/** The text that the engine host is handed for a request. */
export function modelInput(
  core: CollaborationCore,
  threadId: string,
  requestId: string,
  inputs: readonly ActorMessageRow[],
): string {
  throw new Error("not built");
}
