/*
 * Builds a desktop state from real parts and a fake runtime, then shows its first window, so that
 * tests can act through the page and look at the desktop behind it. The state is made first,
 * because the lifecycle and the power callback both need it. The result also lets a test report
 * the start and end of turns as the daemon would.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { QuillmoorDaemonClientManager } from "@quillmoor/daemon-ipc/daemon-client-manager";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import { DesktopState } from "../desktop-state.ts";
import { createDesktopLifecycle } from "../lifecycle/create-lifecycle.ts";
import { createDesktopLocaleRuntime } from "../locales/desktop-locale.ts";
import { DesktopPowerSaveCoordinator } from "../power/desktop-power-save-coordinator.ts";
import { SleepBlocker } from "../power/sleep-blocker.ts";
import type { DesktopServerConnections } from "../servers/desktop-server-connections.ts";
import { NativeSpeechManager } from "../speech/native-speech-manager.ts";
import { openFilePrivateStorage } from "../storage/private-storage.ts";
import { refreshDesktopTrayState } from "../tray/tray-state.ts";

/**
 * What a test may vary; the rest of the desktop is fixed by `openDesktop`.
 */
export interface TestDesktopOptions {
  readonly platform?: "linux" | "darwin" | "win32";
  /** How the daemon answers a request of remote control. Without it there is no daemon. */
  readonly relay?: (action: string, payload: unknown) => unknown;
  readonly packaged?: boolean;
  readonly thinServer?: string;
}

/** A desktop that has started and shows its workbench page. `exits` are the codes with which it would have ended. */
export async function openDesktop(
  context: TestContext,
  { platform = "linux", relay, ...options }: TestDesktopOptions = {},
) {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-desktop-"));
  const productStorage = await openFilePrivateStorage(directory);
  // Writes go on in the background, so they are flushed before the directory is deleted; a late
  // one could otherwise create it again. A write that failed also makes this hook fail.
  context.after(async () => {
    await productStorage.flush();
    rmSync(directory, { recursive: true });
  });
  const runtime = new FakeRuntime({ platform });
  // Two levels above `src/testing`, which is `apps/desktop`.
  const applicationDirectory = join(import.meta.dirname, "../..");
  // Has just the two methods given here, hence the cast below. A test that leads to another method
  // of the manager has to add it.
  const manager = {
    requestRelay: async (action: string, payload: unknown) => relay?.(action, payload),
    shutdown: async () => {},
  };
  // The type is written out because the power callback mentions `desktop` within its own
  // initializer. That callback must not run before the constructor has returned, as the constant
  // isn't set until then.
  const desktop: DesktopState = new DesktopState(runtime, {
    ...options,
    platform,
    productStorage,
    applicationDirectory,
    resourcesDirectory: join(applicationDirectory, "build"),
    rendererOrigin: "http://127.0.0.1:4000",
    daemonManager: relay ? (manager as QuillmoorDaemonClientManager) : null,
    locale: createDesktopLocaleRuntime(),
    servers: { close() {} } as DesktopServerConnections,
    speech: new NativeSpeechManager("/no-helper"),
    relaySleepBlocker: new SleepBlocker(runtime.power),
    powerSave: new DesktopPowerSaveCoordinator(new SleepBlocker(runtime.power), () => refreshDesktopTrayState(desktop)),
  });
  // Codes are collected instead of ending the process, so a test can go on after an exit and
  // compare them.
  const exits: number[] = [];
  // Called by the lifecycle when it needs a window. It sets page and window together, so the
  // desktop's two fields belong to the same one.
  const createWindow = async () => {
    desktop.mainPage = await runtime.openPage(`${desktop.rendererOrigin}/`);
    desktop.mainWindow = desktop.mainPage.window;
  };
  desktop.lifecycle = createDesktopLifecycle(desktop, createWindow, (code) => exits.push(code));
  // Has to be finished before the result is built, which takes the page from the first window of
  // the runtime.
  await desktop.lifecycle.showFirstWindow();
  return {
    runtime,
    desktop,
    exits,
    page: runtime.windows[0]!.page.side,
    // Start and end are matched by the thread's id, so a test passes the same one to both.
    startTurn: (id: string) => tellOfTurn(desktop, "turn/started", id),
    endTurn: (id: string) => tellOfTurn(desktop, "turn/completed", id),
  };
}

/**
 * Hands a turn event straight to the power coordinator, without a daemon or a connection.
 */
function tellOfTurn({ powerSave }: DesktopState, method: string, threadId: string): void {
  // The frame is JSON text inside the payload, not an object: `startTurn("a")` gives
  // `{"method":"turn/started","params":{"threadId":"a"}}`.
  const frame = JSON.stringify({ method, params: { threadId } });
  powerSave.observeDaemonPayload(1, { type: "host/frame", hostId: "local", frame });
}
