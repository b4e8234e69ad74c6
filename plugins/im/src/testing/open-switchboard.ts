/*
 * Opens the switchboard's worker on a given database path for tests, typed with the methods and
 * snapshot that the owner offers.
 */
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import type { SwitchboardMethods, SwitchboardSnapshot } from "../switchboard-owner.ts";

/** Starts the worker as the daemon does. */
export function openSwitchboard(path: string) {
  return WorkerOwner.open<SwitchboardMethods, SwitchboardSnapshot>(
    new URL("../switchboard.worker.ts", import.meta.url),
    {
      name: "Switchboard",
      workerData: { path },
    },
  );
}
