/*
 * Compares the time that messages take from the daemon to the page over the app-host bridge with
 * the time over a plain loopback WebSocket. A forked process is the source for both ways, and the
 * page answers on the same way once it has counted a full round. The desktop here is real except
 * for its daemon manager, which only knows how to connect. Both ways must be open before the first
 * round is timed.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DaemonAppHostConnection } from "@quillmoor/daemon-ipc/daemon-app-host-connection";
import type { QuillmoorDaemonClientManager } from "@quillmoor/daemon-ipc/daemon-client-manager";
import { DaemonJsonLineChannel } from "@quillmoor/daemon-ipc/daemon-json-line-channel";
import { openDesktopRuntime } from "@quillmoor/desktop-runtime/open";
import { servePages } from "@quillmoor/desktop-runtime/testing/serve-pages";
import { useTestEngine } from "@quillmoor/desktop-runtime/testing/test-engine";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { DesktopState } from "../desktop-state.ts";
import { DesktopPowerSaveCoordinator } from "../power/desktop-power-save-coordinator.ts";
import { SleepBlocker } from "../power/sleep-blocker.ts";
import { registerAppHostConnections } from "./app-host-bridge.ts";
import { desktopBridgeScript } from "./bridge-script.ts";

/**
 * The source and the page share this number. The page answers on every 20,000th message, so a
 * round that delivered 19,999 would never be answered.
 */
const MESSAGES = 20_000;

await useTestEngine();
const directory = mkdtempSync(join(tmpdir(), "bridge-bench-"));
const endpoint = join(directory, "daemon.sock");
const source = fork(new URL("message-source.fixture.ts", import.meta.url), [endpoint, String(MESSAGES)]);
/**
 * The source's first message carries its WebSocket port, which the page's script needs before it
 * can be written.
 */
const [socketPort] = await once(source, "message");

// The page reads each message, and answers the last one.
const site = await servePages({
  "/": `<!doctype html><script>
    const countTo = (answer) => {
      let count = 0;
      return () => { if (++count % ${MESSAGES} === 0) answer(); };
    };
    const socket = new WebSocket("ws://127.0.0.1:${socketPort}");
    const countSocket = countTo(() => socket.send("all"));
    socket.onmessage = ({ data }) => { JSON.parse(data); countSocket(); };
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = countTo(() => port1.postMessage("all"));
    socket.onopen = () =>
      postMessage({ type: "quillmoor:connect-app-host", protocolVersion: 2, rendererId: "page" }, "/", [port2]);
  </script>`,
});
const runtime = await openDesktopRuntime("quillmoor-bench");
await runtime.takeProfile(directory, join(directory, "desktop.sock"));
const joined = Promise.withResolvers<void>();
const connectAppHost = async () => {
  // Resolves `joined` when the socket to the daemon connects, not when the page has loaded.
  const channel = new DaemonJsonLineChannel(connect(endpoint, joined.resolve));
  return new DaemonAppHostConnection({ channel, storage: undefined });
};
const desktop = new DesktopState(runtime, {
  daemonManager: { connectAppHost } as unknown as QuillmoorDaemonClientManager,
  powerSave: new DesktopPowerSaveCoordinator(new SleepBlocker(runtime.power), () => {}),
});
registerAppHostConnections(desktop);
const window = runtime.createWindow({
  title: "Bench",
  bounds: { width: 800, height: 600 },
  partition: runtime.partition(),
  bridgeScript: desktopBridgeScript(desktop),
});
// The app-host port is accepted from the main page alone, so this must be set before the page
// loads and asks.
desktop.mainPage = window.page;
await window.page.load(site.url("/"));
// The page asks for its app host only after its WebSocket has opened, so this wait covers both
// ways.
await joined.promise;

const sendAll = async (way: string) => {
  source.send(way);
  // Listening after the send misses nothing, since a message from another process can't arrive
  // within the same turn.
  await once(source, "message");
};
await reportComparedTimes(
  `${MESSAGES} messages of 500 bytes from the daemon to the page`,
  () => sendAll("daemon"),
  () => sendAll("socket"),
  "those through a loopback WebSocket",
  1.5,
);

source.disconnect();
await runtime.close();
await site.close();
// The daemon's socket and the profile lie in this directory, so it goes after the runtime has
// closed.
rmSync(directory, { recursive: true });
