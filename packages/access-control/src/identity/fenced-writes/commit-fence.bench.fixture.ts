// Times identity writes in the thread that commits them.
import { serveServerCoreOwner } from "@quillmoor/storage-node/owner-entry";
import { type CommitFenceBuffer, sharedMemoryCommitFence } from "./commit-fence.ts";
import { IdentityWriteOwner } from "./identity-write-owner.ts";

// Both owners write to the same database. The second one's pass returns at once, so the fence is
// what sets their times apart.
serveServerCoreOwner((server, { identityFence }) => {
  const fenced = new IdentityWriteOwner(server, sharedMemoryCommitFence(identityFence as CommitFenceBuffer));
  const open = new IdentityWriteOwner(server, { pass() {} });
  const { id } = open.createSession(0, "Bot", "bench");
  return {
    methods: {
      measure(isFenced: boolean, writes: number): number {
        const owner = isFenced ? fenced : open;
        const start = performance.now();
        // The bot starts enabled and the first write disables it, so every write in an
        // even-numbered batch asks for a change of state.
        for (let count = 0; count < writes; count += 1) owner.setEnabled(count, id, count % 2 === 1, "bench");
        return performance.now() - start;
      },
    },
  };
});
