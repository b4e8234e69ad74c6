// How long another connection waits to write while this thread writes without a pause, attached or over a bare one.
import { DatabaseSync } from "node:sqlite";
import { Worker } from "node:worker_threads";
import { reportRatio } from "@quillmoor/encoding/testing/compared-times";
import { attachServerDatabase } from "./attach.ts";
import { openTestServerFile } from "./testing/server-database.ts";

const WRITES = 100;
const WRITE = "INSERT INTO conversation_tool_budget (authority_id, sent) VALUES (hex(randomblob(16)), 1)";

const cleanUps: (() => void)[] = [];
const { location } = openTestServerFile({ after: (cleanUp) => cleanUps.push(cleanUp) });

/** The mean time of the other connection's writes. It waits inside SQLite, as the owner of the file does. */
function waitBeside(write: () => unknown): number {
  const microseconds = new Int32Array(new SharedArrayBuffer(4));
  new Worker(
    `const { workerData: { location, microseconds } } = require("node:worker_threads");
     const connection = new (require("node:sqlite").DatabaseSync)(location, { timeout: 60_000 });
     const start = performance.now();
     for (let count = 0; count < ${WRITES}; count += 1) connection.exec("${WRITE}");
     Atomics.store(microseconds, 0, (performance.now() - start) * 1000);`,
    { eval: true, workerData: { location, microseconds } },
  );
  while (Atomics.load(microseconds, 0) === 0) write();
  return Atomics.load(microseconds, 0) / 1000 / WRITES;
}

const bare = new DatabaseSync(location, { timeout: 5000 });
const insert = bare.prepare(WRITE);
const besideBare = waitBeside(() => insert.run());
bare.close();

const attached = attachServerDatabase(location, () => {});
const attachedInsert = attached.database.prepare(WRITE);
const besideAttached = waitBeside(() => attachedInsert.run());
attached.close();

reportRatio(
  {
    what: "a write beside a thread that never pauses",
    plainly: "one beside a bare connection",
    ratio: besideAttached / besideBare,
    limit: 0.5,
  },
  `${besideAttached.toFixed(2)} ms`,
);
for (const cleanUp of cleanUps) cleanUp();
