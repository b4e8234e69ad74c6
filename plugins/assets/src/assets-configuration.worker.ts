/*
 * Serves the assets storage of one directory, with its defaults.
 */
import { serveWorkerOwner } from "@quillmoor/worker-owner/server";
import { createAssetsStorage } from "./assets-storage.ts";

serveWorkerOwner(({ directory }: { directory: string }) => createAssetsStorage(directory));
