/*
 * Does one raw send for each message it gets, then echoes the message to tell the main thread that
 * the work is done.
 */
import { parentPort, workerData } from "node:worker_threads";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import { rawDirectMessage } from "../../testing/raw-direct-message.ts";

const { location, authorId, receiverId } = workerData;
const send = rawDirectMessage(attachServerDatabase(location).database, authorId, receiverId);
parentPort!.on("message", (message) => {
  send();
  parentPort!.postMessage(message);
});
