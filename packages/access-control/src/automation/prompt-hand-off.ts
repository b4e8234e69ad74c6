import { SERVER_MIGRATIONS } from "@quillmoor/storage-node/server-migrations";
import type { Collaboration } from "../collaboration/collaboration.ts";
import { storageCollaboration } from "../collaboration/storage-collaboration.ts";
import { ActorStore } from "../identity/actors/actor-store.ts";
import { authority } from "../ledger/authority-queries.ts";
import { linkInput } from "../ledger/authority-writes.ts";
import { AutomationError } from "../ledger/automation-error.ts";
import { inputIdOf } from "../ledger/input-origins.ts";
import type { AutomationCore } from "./automation-core.ts";
import { grantRevoked } from "./automation-grants.ts";
import { requireRun, storeRun } from "./automation-runs.ts";
import { checkDelegation } from "./run-authorities.ts";

export interface EnqueuedPrompt {
  readonly requestId: string;
  readonly inputId: string;
}

/**
 * Sends a run's prompt into its conversation, as the person behind the grant and with no more rights than they have.
 * The run's key is the key of the send, so a repeat sends nothing.
 */
export async function enqueue(
  core: AutomationCore,
  key: string,
  authorityId: string,
  threadId: string,
): Promise<EnqueuedPrompt> {
  // The transaction can't wait for what it opens to close.
  await using services = new AsyncDisposableStack();
  return core.database.transaction(() => {
    const check = checkDelegation(core, authorityId);
    if (!check.derived || !check.valid) throw grantRevoked();
    const { serverId, target, actorId, generation } = check.grant;
    if (target.kind !== "cron" || target.threadId !== threadId) {
      throw new AutomationError("automation_target_changed", 403);
    }
    const run = requireRun(core, key);

    const { expires_at: expiresAt } = authority(core.database, authorityId)!;
    const context = { actorId, generation, credentialId: null, expiresAt };
    const prompt = {
      reference: { serverId, threadId },
      content: target.prompt,
      idempotencyKey: key,
      execution: { mode: "queue" },
    };
    const service = openCollaboration(core, services, { serverId, hostId: target.environment });
    const { requestId, replayed } = service.sendConversation(context, prompt, null, authorityId, true, key);
    if (requestId === null) throw new AutomationError("automation_input_unavailable", 503);

    const inputId = inputIdOf(requestId);
    linkInput(core.database, threadId, inputId, authorityId);
    // A repeat may come late, and must not cover what the run has brought since.
    if (!replayed) storeRun(core, { ...run, result: { serverId, threadId, inputId } });
    return { requestId, inputId };
  });
}

/** The services of this request alone, at its time. */
function openCollaboration(
  { database, now }: AutomationCore,
  services: AsyncDisposableStack,
  scope: { readonly serverId: string; readonly hostId: string },
): Collaboration {
  const outcome = { status: "up-to-date", appliedVersion: SERVER_MIGRATIONS.length, movedAsidePaths: [] } as const;
  const source = { database, outcome };
  const actors = new ActorStore(source, () => now, { permissionProjection: false });
  services.defer(() => actors.close());
  return storageCollaboration(source, services, { actors, now: () => now, scope });
}
