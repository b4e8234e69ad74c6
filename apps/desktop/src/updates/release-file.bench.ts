/*
 * Measures what verifying adds to a download, by comparing downloadArtifact with a plain fetch
 * piped into a file. The module runs twice: the main thread measures, and a worker started from
 * the same address serves the bytes. The worker reports its address once it listens, and measuring
 * begins after that.
 */
import { once } from "node:events";
import { createWriteStream, mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { isMainThread, parentPort, Worker } from "node:worker_threads";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { downloadArtifact, isSameFile } from "./release-file.ts";

/**
 * Built in both threads, as each loads the module: the worker sends it, the main thread takes its
 * digest and size. 200 << 20 is 209,715,200 bytes.
 */
const release = Buffer.alloc(200 << 20, "Program");

if (isMainThread) {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-download-"));
  const server = new Worker(new URL(import.meta.url));
  try {
    const [url] = await once(server, "message");
    const path = join(directory, "release");
    const artifact = { name: "release", url, sha256: sha256Hex(release), size: release.length };
    await reportComparedTimes(
      "downloading and verifying 200 MB",
      async () => {
        // Each run starts without a file, so none left by the run before can affect it.
        rmSync(path, { force: true });
        const received = await downloadArtifact(artifact, path, new AbortController().signal, () => {});
        if (!isSameFile(received, artifact)) throw new Error("The download is not what was sent");
      },
      async () => {
        rmSync(path, { force: true });
        await pipeline((await fetch(url)).body!, createWriteStream(path));
      },
      "the same response piped into a file",
      1.5,
    );
  } finally {
    await server.terminate();
    rmSync(directory, { recursive: true });
  }
} else {
  // In a thread of its own, so that sending doesn't take turns with the measured code on one event
  // loop.
  const server = createServer((_request, response) => response.end(release)).listen(0, "127.0.0.1", () => {
    parentPort!.postMessage(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  });
}
