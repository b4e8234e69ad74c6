// One of several threads in which a bot hands work on, each over a connection of its own.
import { parentPort, workerData } from "node:worker_threads";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import { communicationCommand } from "../../commands/communication-command.ts";
import { ActorStore } from "../../identity/actors/actor-store.ts";
import { storageCollaboration } from "../storage-collaboration.ts";

export interface DispatchRace {
  readonly location: string;
  readonly now: number;
  readonly name: string;
  readonly caller: ActorContext;
  readonly targetActorId: string;
  readonly parentWorkId: string;
}

const ATTEMPTS = 5;
const { location, now, name, caller, targetActorId, parentWorkId } = workerData as DispatchRace;

await using resources = new AsyncDisposableStack();
const source = attachServerDatabase(location, () => {});
resources.defer(() => source.close());
const actors = new ActorStore(source, () => now, { permissionProjection: false });
resources.defer(() => actors.close());
const service = storageCollaboration(source, resources, { actors, now: () => now });

const outcomes: string[] = [];
for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
  const params = { targetActorId, content: "Do it", idempotencyKey: `${name}-${attempt}`, parentWorkId };
  try {
    communicationCommand(service, source.database, {
      context: caller,
      method: "quillmoor/crew/work/dispatch",
      params,
    });
    outcomes.push("sent");
  } catch (error) {
    outcomes.push((error as { code: string }).code);
  }
}
parentPort!.postMessage(outcomes);
