// The writer's side of a commit fence, in a thread that may block.
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { type CommitFenceBuffer, commitFence } from "./commit-fence.ts";

serveWorkerOwner((buffer: CommitFenceBuffer) => ({
  methods: { pass: (token: number, timeoutMs: number) => commitFence(buffer, timeoutMs)(token) },
}));
