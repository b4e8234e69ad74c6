// For the benchmark beside this: sends many messages to a page in the daemon's way or over a WebSocket, as it is told.
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { DaemonJsonLineChannel } from "@quillmoor/daemon-ipc/daemon-json-line-channel";
import { WebSocketServer } from "ws";

const [endpoint, count] = process.argv.slice(2);
const payload = { type: "host/frame", hostId: "local", frame: "x".repeat(450) };
const send: Partial<Record<string, () => void>> = {};
const answered = () => process.send!("answered");

createServer((connection) => {
  const channel = new DaemonJsonLineChannel(connection);
  channel.subscribeMessage(answered);
  send.daemon = () => channel.send({ type: "app-host/message", payload });
}).listen(endpoint);

const sockets = new WebSocketServer({ port: 0, host: "127.0.0.1" });
sockets.on("connection", (socket) => {
  socket.on("message", answered);
  send.socket = () => socket.send(JSON.stringify(payload));
});
await once(sockets, "listening");
process.send!((sockets.address() as AddressInfo).port);

process.on("message", (way: string) => {
  for (let i = 0; i < Number(count); i++) send[way]!();
});
process.on("disconnect", () => process.exit());
