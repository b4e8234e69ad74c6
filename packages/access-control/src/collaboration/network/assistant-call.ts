import type { ActorContext } from "@quillmoor/identity-core/types";
import type { CollaborationCore } from "../core/core.ts";

/** One call of a public method, with its whole name. */
export interface AssistantCall {
  readonly core: CollaborationCore;
  readonly context: ActorContext;
  readonly method: string;
  readonly params: unknown;
}
