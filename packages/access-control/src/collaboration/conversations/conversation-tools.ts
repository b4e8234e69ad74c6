import type { CollaborationCore } from "../core/core.ts";

export async function tool(
  core: CollaborationCore,
  threadId: string,
  turnId: string,
  name: string,
  args: unknown,
  delegationId: string | undefined,
): Promise<unknown> {
  throw new Error("not built");
}
