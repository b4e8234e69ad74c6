import { type OwnerCalls, ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";
import { TerminalCapacityError } from "../terminal-limits.ts";
import type { TerminalAdmissionMethods, TerminalAdmissionStart } from "./terminal-admission.worker.ts";

/** The journal as the terminal owner calls it, which runs in a worker of its own. */
export interface TerminalAdmissionClient extends OwnerCalls<TerminalAdmissionMethods> {
  close(): Promise<void>;
}

export async function openTerminalAdmission(directory: string): Promise<TerminalAdmissionClient> {
  const { owner } = await WorkerOwner.open<TerminalAdmissionMethods>(
    ownerEntry(import.meta.url, "terminal-admission"),
    {
      name: "Dodod terminal admission",
      workerData: { directory } satisfies TerminalAdmissionStart,
      errors: [TerminalCapacityError],
      // What all peers together may ask for at once, twice. A release that is refused leaves its place taken for good.
      maxPending: 8192,
    },
  );
  const { probe, reserve, release, destroyRemoteResource, held, launch, abandon } = owner.call;
  return { probe, reserve, release, destroyRemoteResource, held, launch, abandon, close: () => owner.close() };
}
