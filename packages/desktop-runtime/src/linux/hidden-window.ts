import { promisify } from "node:util";
import x11, { type Client } from "x11";
import { XScreen } from "./x-screen.ts";

/**
 * A window that an engine is about to open, and that the person doesn't see yet. An engine shows each window at once, and
 * hiding it then would flicker. So it is taken before the window manager has it, into a window of ours that is never shown.
 * There its page loads and draws as anywhere. Wayland lets nobody do that: with it, the person sees the window at once.
 */
export class HiddenWindow {
  readonly #screen: XScreen;
  readonly #x: Client;
  readonly #name: string;
  readonly #room: number;
  #window: number | null = null;
  #isShown = false;

  /** Done when the window may come. */
  static async expect(name: string): Promise<HiddenWindow | null> {
    const screen = await XScreen.open();
    if (screen === null) return null;
    const window = new HiddenWindow(screen, name);
    await window.#watch();
    return window;
  }

  private constructor(screen: XScreen, name: string) {
    this.#screen = screen;
    this.#x = screen.client;
    this.#name = name;
    this.#room = this.#x.AllocID();
  }

  /** Shows it, above the window of another name. */
  async show(below: string | undefined): Promise<void> {
    const window = this.#window;
    this.#isShown = true;
    try {
      if (window === null) return;
      const owner = below === undefined ? undefined : await this.#screen.find(below);
      if (owner !== undefined) this.#belong(window, owner);
      const { xPos, yPos } = await promisify(this.#x.GetGeometry).call(this.#x, window);
      this.#x.ReparentWindow(window, this.#screen.root, xPos, yPos);
    } finally {
      this.end();
    }
  }

  /** A window that is still hidden goes with ours. */
  end(): void {
    this.#screen.close();
  }

  async #watch(): Promise<void> {
    const { SubstructureNotify, StructureNotify, PropertyChange } = x11.eventMask;
    this.#x.CreateWindow(this.#room, this.#screen.root, 0, 0, 1, 1);
    this.#x.on("event", ({ name, wid, atom, parent }) => {
      if (name === "CreateNotify") this.#x.ChangeWindowAttributes(wid, { eventMask: StructureNotify | PropertyChange });
      if (name === "ReparentNotify" && wid === this.#window && parent !== this.#room) this.#takeBack(wid, parent);
      // It may have got its name before we heard of it, or get it now.
      if (name === "CreateNotify" || atom === this.#x.atoms.WM_CLASS) void this.#take(wid).catch(ignoreGone);
    });
    this.#x.ChangeWindowAttributes(this.#screen.root, { eventMask: SubstructureNotify });
    // An answer tells that the server has heard all this.
    await this.#screen.read(this.#screen.root, this.#x.atoms.WM_CLASS);
  }

  async #take(window: number): Promise<void> {
    if (this.#window !== null || !(await this.#screen.isNamed(window, this.#name))) return;
    this.#window = window;
    this.#x.ReparentWindow(window, this.#room, 0, 0);
  }

  /** On a busy machine, the window manager may get it first. It lets go of a window that it finds unmapped. */
  #takeBack(window: number, parent: number | undefined): void {
    if (this.#isShown) return;
    if (parent === this.#screen.root) {
      this.#x.ReparentWindow(window, this.#room, 0, 0);
      this.#x.MapWindow(window);
    } else this.#x.UnmapWindow(window);
  }

  #belong(window: number, owner: number): void {
    const value = Buffer.alloc(4);
    value.writeUInt32LE(owner);
    this.#x.ChangeProperty(0, window, this.#x.atoms.WM_TRANSIENT_FOR, this.#x.atoms.WINDOW, 32, value);
  }
}

/** Other windows come and go. */
function ignoreGone(): void {}
