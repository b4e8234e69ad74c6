/*
 * Serves the orchestration storage on a worker thread: it checks the path, loads the extension,
 * attaches the database and builds the domain, then announces that it is ready. Requests form one
 * promise chain, so each is answered before the next begins, and one that waits for a lock holds
 * up those behind it. A close takes its turn in the same chain.
 */
import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { parentPort, workerData } from "node:worker_threads";
import { isBusy } from "@quillmoor/sqlite-node/errors";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import { loadCommunicationExtension } from "../../channels/communication-extension.ts";
import { orchestrationRuntimeDomain } from "../writer/orchestration-runtime-domain.ts";
import type {
  OrchestrationStorageReply,
  OrchestrationStorageRequest,
  OrchestrationWorkerData,
  StorageFailure,
} from "./orchestration-runtime-contract.ts";

/** How long an operation is tried again while another connection holds the file, and the wait between two tries. */
const PATIENCE_MS = 5000;
const PAUSE_MS = 5;

const port = parentPort;
const { path, extensionModule } = (workerData ?? {}) as Partial<OrchestrationWorkerData>;
if (!port || !path || !isAbsolute(path) || !existsSync(path)) {
  throw new Error("Managed Server database is unavailable");
}
if (extensionModule) await loadCommunicationExtension(extensionModule);
const { close: closeDatabase, ...source } = attachServerDatabase(path);
const domain = orchestrationRuntimeDomain(source);
let closed = false;

let lastTurn = Promise.resolve();
port.on("message", (request: OrchestrationStorageRequest) => {
  // The chain survives a failed request because answer turns errors into replies instead of
  // rejecting.
  lastTurn = lastTurn.then(() => answer(request));
});
reply({ type: "ready" });

async function answer({ id, method, payload }: OrchestrationStorageRequest): Promise<void> {
  try {
    if (closed) throw new Error("Orchestration storage is closed");
    const result = method === "close" ? await close() : await execute(method, payload);
    reply(result === undefined ? { id } : { id, result });
  } catch (error) {
    refuse(id, error);
    return;
  }
  // The port is closed only after the reply to the close was posted; an open port would keep this
  // thread alive.
  if (closed) port?.close();
}

async function execute(method: string, payload: unknown): Promise<unknown> {
  const deadline = performance.now() + PATIENCE_MS;
  while (true) {
    try {
      return await domain.execute({ method, payload });
    } catch (error) {
      // The deadline is looked at only after a failed try, so an operation gets at least one, and
      // the last busy error is what the caller sees.
      if (!isBusy(error) || performance.now() >= deadline) throw error;
    }
    await pause(PAUSE_MS);
  }
}

async function close(): Promise<void> {
  try {
    await domain.close();
  } finally {
    // Set even if the domain fails to close, so that later requests are refused rather than run on
    // a released database.
    closed = true;
    closeDatabase();
  }
}

/** Each request gets a reply: for an error that can't be copied, the copying error. */
function refuse(id: number, error: unknown): void {
  // Object() turns a thrown null or undefined into an empty object, which can be destructured.
  const { message, code, status }: StorageFailure = Object(error);
  try {
    reply({ id, error: { message, code, status } });
  } catch (copyingError) {
    refuse(id, copyingError);
  }
}

function reply(message: OrchestrationStorageReply): void {
  port?.postMessage(message);
}
