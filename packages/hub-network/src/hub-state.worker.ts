/*
 * Serves openHubState as the worker that owns a hub's state.
 */
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { openHubState } from "./hub-state-file.ts";

serveWorkerOwner(openHubState);
