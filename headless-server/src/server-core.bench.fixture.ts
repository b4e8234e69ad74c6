// The least that a worker can do which owns the directory of the server core: import the same modules and open it.
import { parentPort, workerData } from "node:worker_threads";
import "@quillmoor/access-control/channels/communication-extension";
import "@quillmoor/access-control/identity/fenced-writes/commit-fence";
import "@quillmoor/storage-node/owner-entry";
import { openServerDatabase } from "@quillmoor/storage-node/server-database";
import "./server-core-domains.ts";

const owner = await openServerDatabase(workerData.directory);
parentPort?.once("message", async () => {
  await owner.close();
  parentPort?.close();
});
parentPort?.postMessage("ready");
