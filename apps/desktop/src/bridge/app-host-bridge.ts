import type { AppHostFatalMessage } from "@quillmoor/app-host-protocol/app-host";
import type { DaemonAppHostConnection } from "@quillmoor/daemon-ipc/daemon-app-host-connection";
import type { QuillmoorDaemonClientManager } from "@quillmoor/daemon-ipc/daemon-client-manager";
import type { Port } from "@quillmoor/desktop-runtime/contract/bridge";
import { utf8ByteLength } from "@quillmoor/encoding/digests";
import type { DesktopState } from "../desktop-state.ts";
import { register } from "./register.ts";

/** Lets the workbench page talk to the daemon, each port over a connection of its own. */
export function registerAppHostConnections(desktop: DesktopState): void {
  register(desktop, "quillmoor:connect-app-host", ({ rendererId }, port) => {
    const { daemonManager } = desktop;
    if (daemonManager) void connectRendererToDaemon(desktop, port, daemonManager, rendererId);
    else rejectAppHostPort(port, "DAEMON_NOT_READY", "Quillmoor Daemon is not ready");
  });
}

async function connectRendererToDaemon(
  desktop: DesktopState,
  port: Port,
  manager: QuillmoorDaemonClientManager,
  rendererId: string,
): Promise<void> {
  let left = false;
  const off = port.on("closed", () => {
    left = true;
  });
  try {
    const connection = await manager.connectAppHost(rendererId);
    if (left) connection.close();
    else joinDaemon(desktop, port, connection);
  } catch (error) {
    if (!left) rejectAppHostPort(port, "DAEMON_CONNECTION_FAILED", messageOf(error));
  } finally {
    off();
  }
}

/** Carries what either says to the other, until one of them ends. */
function joinDaemon(desktop: DesktopState, port: Port, connection: DaemonAppHostConnection): void {
  const { powerSave, daemonBridges } = desktop;
  const id = ++desktop.daemonBridgeSequence;
  const bridge = {
    close() {
      if (!daemonBridges.delete(bridge)) return;
      powerSave.releaseBridge(id);
      connection.close();
      port.close();
    },
  };
  daemonBridges.add(bridge);
  connection.subscribeMessage((payload) => {
    powerSave.observeDaemonPayload(id, payload);
    try {
      port.post(payload);
    } catch (error) {
      // Lists in one another by the thousand can be read, but not written.
      console.error(`A message from the daemon to the page was dropped: ${messageOf(error)}`);
    }
  });
  connection.subscribeClose((error) => {
    // Before the page hears of it, which may connect again at once.
    powerSave.releaseBridge(id);
    rejectAppHostPort(port, "DAEMON_CONNECTION_CLOSED", error?.message ?? "Quillmoor Daemon connection closed");
    bridge.close();
  });
  port.on("message", (payload) => {
    try {
      connection.send(payload);
    } catch (error) {
      console.error(`A message of ${sizeOf(payload)} from the page to the daemon was dropped: ${messageOf(error)}`);
    }
  });
  port.on("closed", () => bridge.close());
  port.start();
}

/** The desktop's last word on a port. */
function rejectAppHostPort(port: Port, code: AppHostFatalMessage["error"]["code"], message: string): void {
  port.start();
  port.post({ type: "fatal", error: { code, message, retryable: true } } satisfies AppHostFatalMessage);
  port.close();
}

/** For the log. What was dropped may be the very thing that has no text: a cycle, or too many lists in one another. */
function sizeOf(payload: unknown): string {
  try {
    return `${utf8ByteLength(JSON.stringify(payload))} bytes`;
  } catch {
    return "unknown size";
  }
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
