// The assets worker with what only its host can add: here every execution that an account asks for is admitted.
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { createAssetsStorage } from "./assets-storage.ts";
import type { ExecutionAdmissionPort } from "./git/execution-git.ts";
import { githubConnectionProvider } from "./git/github-connection-provider.ts";
import { fetchFrom } from "./testing/stand-in-github.ts";

export interface StartData {
  readonly directory: string;
  /** Whose executions are admitted. */
  readonly account: string;
  /** Where the server in GitHub's place listens. */
  readonly github?: string;
  /** Whatever runs in this thread has another lease at each look. */
  readonly restlessThread?: string;
}

function admitAll({ account, restlessThread }: StartData): ExecutionAdmissionPort {
  const epoch = { account, actorGeneration: 1, membershipRevision: 0 };
  let leaseGeneration = 1;
  return {
    resolve({ hostId, threadId, inputId = "input-1", turnId = "turn-1" }) {
      if (threadId === restlessThread) leaseGeneration += 1;
      const scope = {
        ...epoch,
        hostId,
        threadId,
        inputId,
        executionId: "execution-1",
        leaseGeneration,
        projectId: null,
      };
      return { scope, native: { turnId, incarnation: "1" } };
    },
    actor: () => epoch,
  };
}

serveWorkerOwner((start: StartData) => {
  const { directory, github = "http://127.0.0.1" } = start;
  const providers = [githubConnectionProvider(fetchFrom(github))];
  return createAssetsStorage(directory, providers, admitAll(start), undefined, { environmentLaunch: true });
});
