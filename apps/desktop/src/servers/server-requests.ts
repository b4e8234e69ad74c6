import { refusal, register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";
import { desktopText } from "../locales/desktop-text.ts";
import { DesktopServerConnections } from "./desktop-server-connections.ts";

export function createServerConnections(desktop: DesktopState): DesktopServerConnections {
  return new DesktopServerConnections(desktop.runtime, {
    parent: () => desktop.mainWindow,
    revoked: (connection) => desktop.mainPage?.send("quillmoor:server-revoked", connection),
    loginTitle: () => desktopText(desktop.locale, "desktop.server.signIn"),
  });
}

export function registerServerRequests(desktop: DesktopState): void {
  const { servers } = desktop;
  register(desktop, "quillmoor:server-validate", (_caller, connection) => servers.validate(connection));
  register(desktop, "quillmoor:server-prepare", (_caller, id, address) => {
    if (typeof id !== "string" || typeof address !== "string") throw refusal("quillmoor:server-prepare");
    return servers.prepare(id, address);
  });
  register(desktop, "quillmoor:server-cancel", (_caller, id) => {
    if (typeof id !== "string") throw refusal("quillmoor:server-cancel");
    servers.cancel(id);
  });
  register(desktop, "quillmoor:connect-desktop-server", (connection, port) => servers.connect(connection, port));
}
