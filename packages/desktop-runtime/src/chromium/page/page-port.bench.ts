import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { type WebSocket, WebSocketServer } from "ws";
import type { Port } from "../../contract/bridge.ts";
import { openDesktopRuntime } from "../../open.ts";
import { servePages } from "../../testing/serve-pages.ts";
import { useTestEngine } from "../../testing/test-engine.ts";

const MESSAGES = 20_000;
const message = { text: "x".repeat(490) };

await useTestEngine();
const directory = mkdtempSync(join(tmpdir(), "port-bench-"));
const sockets = new WebSocketServer({ port: 0, host: "127.0.0.1" });
await once(sockets, "listening");
const { port: socketPort } = sockets.address() as AddressInfo;
// Both sides parse each message, and answer the last one.
const site = await servePages({
  "/": `<!doctype html><script>
    const socket = new WebSocket("ws://127.0.0.1:${socketPort}");
    let count = 0;
    socket.onmessage = ({ data }) => { JSON.parse(data); if (++count % ${MESSAGES} === 0) socket.send("all"); };
  </script>`,
});
const runtime = await openDesktopRuntime("quillmoor-bench");
await runtime.takeProfile(directory, join(directory, "desktop.sock"));
const arrived = new Promise<Port>((resolve) => {
  runtime.bridge.receive("connect", (_caller, _value, [port]) => resolve(port!));
});
const window = runtime.createWindow({
  title: "Bench",
  bounds: { width: 800, height: 600 },
  partition: runtime.partition(),
  bridgeScript: `const { port1, port2 } = new MessageChannel();
    let count = 0;
    port1.onmessage = () => { if (++count % ${MESSAGES} === 0) port1.postMessage("all"); };
    desktop.post("connect", null, [port2]);`,
});
const connected = once(sockets, "connection");
await window.page.load(site.url("/"));
const [socket] = (await connected) as [WebSocket];
const port = await arrived;
port.start();

await reportComparedTimes(
  `${MESSAGES} messages of 500 bytes to a page`,
  async () => {
    const all = new Promise<void>((resolve) => {
      const off = port.on("message", () => {
        off();
        resolve();
      });
    });
    for (let i = 0; i < MESSAGES; i++) port.post(message);
    await all;
  },
  async () => {
    const all = once(socket, "message");
    for (let i = 0; i < MESSAGES; i++) socket.send(JSON.stringify(message));
    await all;
  },
  "those through a loopback WebSocket",
  1.1,
);

await runtime.close();
sockets.close();
await site.close();
rmSync(directory, { recursive: true });
