// The owner of a server directory, as far as it writes identities.
import { serveServerCoreOwner } from "@quillmoor/storage-node/owner-entry";
import { type CommitFenceBuffer, sharedMemoryCommitFence } from "./commit-fence.ts";
import { IdentityWriteOwner, identityWriteMethods } from "./identity-write-owner.ts";

// On a machine under load a slow answer is no denial. Whoever waits for the database gives up long before.
const FENCE_TIMEOUT_MS = 20_000;

serveServerCoreOwner((owner, { identityFence }) => {
  const fence = sharedMemoryCommitFence(identityFence as CommitFenceBuffer, FENCE_TIMEOUT_MS);
  const identities = new IdentityWriteOwner(owner, fence);
  return { methods: { ...identityWriteMethods(identities) }, close: () => identities.close() };
});
