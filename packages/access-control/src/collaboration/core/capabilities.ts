/*
 * Builds the flag set of one service from the shared constant and from what its core was given:
 * the port, the creation receipts and the reader of conversation owners.
 */
import { COLLABORATION_CAPABILITIES } from "@quillmoor/appserver-protocol/collaboration";
import type { CollaborationCore } from "./core.ts";

type Addition = "createLookup" | "projectDiscovery" | "modelDiscovery" | "executionOptions" | "archive" | "unarchive";

/** What this service can do. Flags that depend on its engine host are true or left out. */
export type CollaborationCapabilities = typeof COLLABORATION_CAPABILITIES & { readonly [Flag in Addition]?: true };

export function capabilities(core: CollaborationCore): CollaborationCapabilities {
  const { port } = core;
  const knowsOwners = core.readConversationOwner !== undefined;
  // A missing part ends its `&&` chain in undefined or false, and spreading that adds no key.
  return {
    ...COLLABORATION_CAPABILITIES,
    ...(core.creationReceipts && port?.create && { createLookup: true }),
    ...(port?.projects && { projectDiscovery: true }),
    ...(port?.models && { modelDiscovery: true }),
    ...(port?.options && knowsOwners && { executionOptions: true }),
    ...(port?.setArchived && knowsOwners && { archive: true, unarchive: true }),
  };
}
