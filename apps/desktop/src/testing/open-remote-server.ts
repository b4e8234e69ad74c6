/*
 * Starts a RemoteServer and a desktop on a fake runtime, and returns both with helpers that act as
 * the workbench page would. Prepare and validate go through the page's side, so the desktop's
 * request handlers have to be registered before a test calls them. What the desktop says about
 * revoked servers collects in one array for the test to read.
 */
import type { TestContext } from "node:test";
import type { DesktopServerConnection } from "@quillmoor/app-host-protocol/remote-server";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import type { FakeWindow } from "@quillmoor/desktop-runtime/testing/fake-window";
import { RemoteServer } from "@quillmoor/stand-ins/remote-server";
import { desktopBridgeScript } from "../bridge/bridge-script.ts";
import { DesktopState } from "../desktop-state.ts";
import { createDesktopLocaleRuntime } from "../locales/desktop-locale.ts";
import { serverPartition } from "../servers/server-partition.ts";
import { createServerConnections, registerServerRequests } from "../servers/server-requests.ts";

/** The workbench page of a desktop, and a server elsewhere. */
export async function openRemoteServer(context: TestContext) {
  const server = await RemoteServer.start();
  const runtime = new FakeRuntime({
    // Requests to the server are really sent; any other address gets an empty 200, so no test
    // depends on it.
    web: (url, init) => (url.startsWith(server.origin) ? fetch(url, init) : new Response()),
  });
  const desktop = new DesktopState(runtime, {
    platform: "linux",
    rendererOrigin: "http://127.0.0.1:4000",
    locale: createDesktopLocaleRuntime(),
  });
  const page = await runtime.openPage("http://127.0.0.1:4000/", { bridgeScript: desktopBridgeScript(desktop) });
  desktop.mainPage = page;
  desktop.mainWindow = page.window;
  desktop.servers = createServerConnections(desktop);
  registerServerRequests(desktop);
  // The connections are closed before the server they lead to.
  context.after(() => {
    desktop.servers.close();
    return server.close();
  });

  const revoked: unknown[] = [];
  page.side.on("quillmoor:server-revoked", (connection) => revoked.push(connection));
  const prepare = (id: string, address = server.origin) =>
    page.side.invoke("quillmoor:server-prepare", id, address) as Promise<DesktopServerConnection | null>;
  const validate = (connection: unknown) => page.side.invoke("quillmoor:server-validate", connection);
  /** The person is known to the server, as from an earlier sign-in. */
  const signIn = async () => {
    // A followed redirect would hide this answer's own Set-Cookie header.
    const answer = await fetch(`${server.origin}/__quillmoor_auth/`, { method: "POST", redirect: "manual" });
    // From "sid=abc; Path=/" this takes "sid" and "abc"; an answer without a cookie throws here.
    const [name = "", value = ""] = answer.headers.getSetCookie()[0]!.split(";")[0]!.split("=");
    const cookie = { url: server.origin, name, value, httpOnly: true, sameSite: "lax" } as const;
    await serverPartition(runtime, server.origin).setCookie(cookie);
  };
  const signInWindow = async (): Promise<FakeWindow> => {
    // Each round lets the event loop go on. There is no time limit here, so a window that stays
    // hidden keeps the test waiting.
    while (!runtime.windows[1]?.visible) await new Promise(setImmediate);
    return runtime.windows[1];
  };
  return { server, runtime, page, desktop, revoked, prepare, validate, signIn, signInWindow };
}
