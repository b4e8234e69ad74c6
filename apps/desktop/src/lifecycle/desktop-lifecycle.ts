import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";

/** Where a wish to quit came from: the tray's menu, an update that wants to be installed, or the system. */
export type QuitSource = "tray" | "update" | "app";

export type QuitDecision = "quit" | "hide" | "cancel";

/** An engine or a page that crashes again by then may do so without end. */
const CRASHING_MS = 60_000;
const CRASHED = "Quillmoor's window has crashed, and another npm start shows it again.";

export interface DesktopLifecyclePorts {
  getWindow(): AppWindow | null;
  /** Done when the window's page has loaded. Makes none once the lifecycle is quitting. */
  createWindow(): Promise<void>;
  /** Leaves the focus where it is while a window opens. */
  keepFocus(open: () => Promise<void>): Promise<void>;
  showDock(): Promise<void>;
  hideDock(): void;
  /** Whether the dock shows the application only while its window is there. */
  dockMode(): "keep" | "menu-bar-only";
  /** May ask the person. Withdrawn, it is a "cancel". */
  confirmQuit(source: QuitSource, withdrawn?: AbortSignal): Promise<QuitDecision>;
  stopRuntime(): Promise<void>;
  destroyTray(): void;
  reportError(error: unknown): void;
  /** Ends the process at once. */
  exit(code: number): void;
}

/**
 * Shows and hides the main window, and is the one way out of the process. Closing the window only hides it: the tray,
 * the daemon and its agents go on.
 */
export class DesktopLifecycle {
  readonly #ports: DesktopLifecyclePorts;
  #started = false;
  #quitting = false;
  /** Goes up with each show, hide and stop; a show that is overtaken gives up. */
  #visibilityRevision = 0;
  /** The show in progress, unless it was overtaken. */
  #opening: Promise<void> | undefined;
  #creating: Promise<void> | undefined;
  #isHidden = false;
  #lastCrash = Number.NEGATIVE_INFINITY;
  #confirming: Promise<void> | undefined;
  #quitSource: QuitSource = "app";
  /** Withdraws the open question. */
  #question = new AbortController();
  #stopping: Promise<void> | undefined;

  constructor(ports: DesktopLifecyclePorts) {
    this.#ports = ports;
  }

  get quitting(): boolean {
    return this.#quitting;
  }

  /** The end of the start-up. Until then `show` makes no window, for this one is about to come. */
  showFirstWindow(): Promise<void> {
    this.#started = true;
    return this.show();
  }

  /** Done when the main window is there and shown. Fails when it can't be made; the next call tries again. */
  show(): Promise<void> {
    if (!this.#started || this.#quitting) return Promise.resolve();
    this.#isHidden = false;
    if (this.#opening) return this.#opening;
    const opening = this.#open(++this.#visibilityRevision).finally(() => {
      if (this.#opening === opening) this.#opening = undefined;
    });
    this.#opening = opening;
    return opening;
  }

  hide(): void {
    if (this.#quitting) return;
    this.#isHidden = true;
    this.#visibilityRevision += 1;
    this.#opening = undefined;
    this.#liveWindow()?.hide();
    if (this.#ports.dockMode() === "menu-bar-only") this.#ports.hideDock();
  }

  /** Applies a changed dock mode. */
  async syncDock(): Promise<void> {
    if (this.#quitting) return;
    if (this.#ports.dockMode() === "keep") await this.#ports.showDock();
    else if (!this.#liveWindow()?.visible) this.#ports.hideDock();
  }

  bindWindow(window: AppWindow): void {
    window.on("closeRequest", () => {
      if (this.#quitting) return false;
      this.hide();
      return true;
    });
    window.on("crashed", (focused) => void this.#bringBack(focused));
    // Until the page is back, nobody tells the desktop what is at work. After another crash, the person has a "Reload".
    window.page.on("rendererGone", () => {
      if (!this.#quitting && !this.#crashesAgain()) window.page.reload();
    });
  }

  /** The start has failed. Until the process ends, which waits for the person to read why, nothing is shown any more. */
  giveUp(): void {
    this.#quitting = true;
  }

  /** Quits, hides or goes on, as the person decides. */
  requestQuit(source: QuitSource): Promise<void> {
    if (this.#stopping) return this.#stopping;
    // Who wants to quit once more has lost sight of the question, and gets it anew.
    this.#quitSource = source;
    this.#question.abort();
    this.#confirming ??= this.#confirm().finally(() => {
      this.#confirming = undefined;
    });
    return this.#confirming;
  }

  /** Stops everything and ends the process, without a question. */
  quit(): Promise<void> {
    this.#stopping ??= this.#stopAndExit();
    return this.#stopping;
  }

  /**
   * Stops everything for an installer, and leaves the end of the process to it.
   * @param handoff hands over to the installer
   * @param beforeStop what has to succeed while the desktop still works
   */
  async confirmAndStopForUpdate(
    handoff: () => unknown,
    { beforeStop }: { beforeStop?: () => Promise<void> } = {},
  ): Promise<"installed" | "cancelled"> {
    if (this.#stopping || this.#confirming) return "cancelled";
    if ((await this.#ports.confirmQuit("update")) !== "quit" || this.#quitting) return "cancelled";
    await beforeStop?.();
    // That may have taken long enough for somebody to quit.
    if (this.#quitting) return "cancelled";
    this.#stopping = this.#stop().then(async () => {
      await handoff();
    });
    await this.#stopping;
    return "installed";
  }

  async #open(revision: number): Promise<void> {
    const overtaken = () => this.#quitting || this.#visibilityRevision !== revision;
    await this.#ports.showDock();
    if (overtaken()) return;
    if (!this.#liveWindow()) await this.#create();
    if (!overtaken()) this.#liveWindow()?.show();
  }

  #create(): Promise<void> {
    this.#creating ??= this.#ports.createWindow().finally(() => {
      this.#creating = undefined;
    });
    return this.#creating;
  }

  /** Shows the window again that has crashed, but not again and again. One that was hidden waits for its next `show`. */
  async #bringBack(focused: boolean): Promise<void> {
    // Whoever made the window may not know yet that it is gone.
    await this.#opening?.catch(() => {});
    if (this.#quitting || this.#isHidden) return;
    try {
      if (this.#crashesAgain()) console.log(CRASHED);
      else if (focused) await this.show();
      // Whoever writes elsewhere, a password perhaps, mustn't write it here.
      else await this.#ports.keepFocus(() => this.#create());
    } catch (error) {
      this.#ports.reportError(error);
      console.log(CRASHED);
    }
  }

  #crashesAgain(): boolean {
    const last = this.#lastCrash;
    this.#lastCrash = performance.now();
    return this.#lastCrash - last < CRASHING_MS;
  }

  async #confirm(): Promise<void> {
    try {
      const decision = await this.#ask();
      if (this.#stopping) return;
      if (decision === "quit") await this.quit();
      else if (decision === "hide") this.hide();
    } catch (error) {
      this.#ports.reportError(error);
    }
  }

  async #ask(): Promise<QuitDecision> {
    for (;;) {
      this.#question = new AbortController();
      const { signal } = this.#question;
      const decision = await this.#ports.confirmQuit(this.#quitSource, signal);
      if (!signal.aborted || decision !== "cancel" || this.#quitting) return decision;
    }
  }

  async #stopAndExit(): Promise<void> {
    let code = 1;
    try {
      await this.#stop();
      code = 0;
    } catch (error) {
      this.#ports.reportError(error);
    } finally {
      this.#ports.exit(code);
    }
  }

  async #stop(): Promise<void> {
    this.#quitting = true;
    this.#visibilityRevision += 1;
    try {
      await this.#abandonNewWindow();
      await this.#ports.stopRuntime();
    } finally {
      this.#ports.destroyTray();
    }
  }

  /**
   * Nobody wants a new window now, and a server that accepts and says nothing keeps its page loading for minutes. One that
   * isn't there yet won't come: whoever makes it waits for the daemon, and gives up when the runtime stops.
   */
  async #abandonNewWindow(): Promise<void> {
    const window = this.#liveWindow();
    if (!this.#creating || !window) return;
    window.destroy();
    // Whoever wanted the window hears of its failure.
    await this.#creating.catch(() => {});
  }

  #liveWindow(): AppWindow | null {
    const window = this.#ports.getWindow();
    return window?.destroyed ? null : window;
  }
}
