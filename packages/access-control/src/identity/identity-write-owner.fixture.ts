// The owner of a server directory, as far as it writes identities.
import { serveServerCoreOwner } from "@quillmoor/storage-node/owner-entry";
import { type CommitFenceBuffer, sharedMemoryCommitFence } from "./commit-fence.ts";
import { IdentityWriteOwner, identityWriteMethods } from "./identity-write-owner.ts";

serveServerCoreOwner((owner, { identityFence }) => {
  const identities = new IdentityWriteOwner(owner, sharedMemoryCommitFence(identityFence as CommitFenceBuffer));
  return { methods: { ...identityWriteMethods(identities) }, close: () => identities.close() };
});
