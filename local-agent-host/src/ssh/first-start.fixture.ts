// Opens a store in a new directory, and is killed at a random moment of that.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { SshConnectionStore } from "./ssh-connection-store.ts";

/** About as long as the opening takes. */
const LONGEST_MS = 40;

const [directory] = process.argv.slice(2) as [string];

// From a thread of its own, since the opening keeps this one busy.
const start = new Int32Array(new SharedArrayBuffer(4));
const killer = new Worker(
  `const { start, delay } = require("node:worker_threads").workerData;
  Atomics.wait(start, 0, 0);
  for (const end = performance.now() + delay; performance.now() < end; );
  process.kill(process.pid, "SIGKILL");`,
  { eval: true, workerData: { start, delay: Math.random() * LONGEST_MS } },
);
await once(killer, "online");
Atomics.store(start, 0, 1);
Atomics.notify(start, 0);
await SshConnectionStore.open(directory);
