// Reading what an agent streams, against parsing the same lines from memory.
import { mkdtempSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { DaemonJsonLineChannel } from "./daemon-json-line-channel.ts";

const directory = mkdtempSync(join(tmpdir(), "qm-channel-bench-"));
const endpoint = join(directory, "s");

const word = { type: "app-host/message", payload: { type: "host/frame", hostId: "local", frame: "x".repeat(300) } };
const lines = {
  "20,000 small messages": Array<string>(20_000).fill(JSON.stringify(word)),
  "one message of 32 MB": [JSON.stringify({ ...word, payload: "x".repeat(32_000_000) })],
};

// On a thread of its own, so that only the reading is timed.
const sender = new Worker(
  `const { parentPort, workerData: { endpoint, texts } } = require("node:worker_threads");
  const bytes = texts.map((text) => Buffer.from(text));
  require("node:net").createServer((socket) => {
    socket.on("error", () => {}).once("data", (choice) => socket.end(bytes[choice.toString()]));
  }).listen(endpoint, () => parentPort.postMessage("ready"));`,
  { eval: true, workerData: { endpoint, texts: Object.values(lines).map((text) => `${text.join("\n")}\n`) } },
);
// The endpoint exists only once the sender listens, so a connect before this message would fail.
await new Promise((resolve) => sender.once("message", resolve));

for (const [index, [what, texts]] of Object.entries(lines).entries()) {
  // Made ahead of the timed callbacks, so the parsing side pays for decoding and parsing but not
  // for encoding.
  const bytes = texts.map((text) => Buffer.from(text));
  await reportComparedTimes(
    `Reading ${what}`,
    () =>
      new Promise<void>((resolve, reject) => {
        // The index is the request. The sender looks up its bytes with it, so "0" brings the small
        // messages. This works because Object.values and Object.entries list the same object in
        // the same order.
        const socket = connect(endpoint, () => socket.write(`${index}`));
        const channel = new DaemonJsonLineChannel(socket);
        let read = 0;
        channel.subscribeMessage(() => {
          read += 1;
        });
        // The end is told only behind the last frame, so the count is final here. A run that lost
        // frames rejects instead of passing for a fast one: for the small messages, read must be
        // 20,000.
        channel.subscribeClose(() => (read === texts.length ? resolve() : reject(new Error(`${read} were read`))));
      }),
    () => {
      for (const line of bytes) JSON.parse(line.toString());
    },
    "parsing them from memory",
    2.5,
  );
}
await sender.terminate();
rmSync(directory, { recursive: true });
