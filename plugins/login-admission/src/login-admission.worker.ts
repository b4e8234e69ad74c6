/*
 * Worker entry that serves the login admission store to its client.
 */
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { openLoginAdmissionStore } from "./login-admission-store.ts";

serveWorkerOwner(openLoginAdmissionStore);
