/*
 * Worker entry that serves the switchboard owner to its client.
 */
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { openSwitchboardOwner } from "./switchboard-owner.ts";

serveWorkerOwner(openSwitchboardOwner);
