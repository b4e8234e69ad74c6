import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";
import type { ExecutionState } from "../core/types.ts";

export interface OrchestrationCallView {
  readonly turnId: string;
  readonly itemId: string;
  readonly toolCallStatus: "running" | "failed" | "complete";
  readonly deliveryStatus: ExecutionState | null;
  readonly childRuntimeStatus: Readonly<Record<string, string>>;
  readonly receiverThreadIds: readonly string[];
}

export interface ThreadTopology {
  readonly parentThreadId: string | null;
  readonly visibility: "visible" | "hidden";
}

export function orchestrationView(
  core: CollaborationCore,
  context: ActorContext,
  threadId: string,
  calls: unknown,
): { threadId: string; calls: OrchestrationCallView[] } {
  throw new Error("not built");
}

export function threadTopology(core: CollaborationCore, threadId: string): ThreadTopology | null {
  throw new Error("not built");
}
