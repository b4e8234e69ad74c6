/*
 * Serves one transcript cache from a worker thread: each message gets one reply, and a close that
 * succeeded shuts the port only after its reply is posted.
 */
import { parentPort, workerData } from "node:worker_threads";
import { answerRequest, type TranscriptCacheRequest } from "./transcript-cache-protocol.ts";
import { TranscriptCacheStorage } from "./transcript-cache-storage.ts";

if (parentPort === null) throw new Error("Transcript cache requires a Worker");
const port = parentPort;
const storage = new TranscriptCacheStorage(workerData.directory, workerData.schema);

port.on("message", (request: TranscriptCacheRequest) => {
  const reply = answerRequest(storage, request);
  port.postMessage(reply);
  if (!("error" in reply) && request.method === "close") port.close();
});
