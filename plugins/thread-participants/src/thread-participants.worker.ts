/*
 * Serves the participant store from the worker that loads it.
 */
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { openParticipantStore } from "./participant-store.ts";

serveWorkerOwner(openParticipantStore);
