import { promisify } from "node:util";
import x11, { type Client, type Display } from "x11";

/**
 * A window that an engine is about to open, and that the person doesn't see yet. An engine shows each window at once, and
 * hiding it then would flicker. So it is taken before the window manager has it, into a window of ours that is never shown.
 * There its page loads and draws as anywhere. Wayland lets nobody do that: with it, the person sees the window at once.
 */
export class HiddenWindow {
  readonly #x: Client;
  readonly #root: number;
  readonly #name: string;
  readonly #room: number;
  #window: number | null = null;
  #isShown = false;

  /** Done when the window may come. */
  static async expect(name: string): Promise<HiddenWindow | null> {
    const { DISPLAY: display } = process.env;
    if (!display) return null;
    const connection = await connect(display).catch(() => null);
    if (connection === null) return null;
    const window = new HiddenWindow(connection, name);
    await window.#watch();
    return window;
  }

  private constructor({ client, screen }: Display, name: string) {
    this.#x = client;
    this.#root = screen[0]!.root;
    this.#name = name;
    this.#room = client.AllocID();
  }

  /** Shows it, above the window of another name. */
  async show(below: string | undefined): Promise<void> {
    const window = this.#window;
    this.#isShown = true;
    try {
      if (window === null) return;
      const owner = below === undefined ? undefined : await this.#find(below);
      if (owner !== undefined) this.#belong(window, owner);
      const { xPos, yPos } = await promisify(this.#x.GetGeometry).call(this.#x, window);
      this.#x.ReparentWindow(window, this.#root, xPos, yPos);
    } finally {
      this.end();
    }
  }

  /** A window that is still hidden goes with ours. */
  end(): void {
    this.#x.terminate();
  }

  async #watch(): Promise<void> {
    const { SubstructureNotify, StructureNotify, PropertyChange } = x11.eventMask;
    this.#x.CreateWindow(this.#room, this.#root, 0, 0, 1, 1);
    this.#x.on("event", ({ name, wid, atom, parent }) => {
      if (name === "CreateNotify") this.#x.ChangeWindowAttributes(wid, { eventMask: StructureNotify | PropertyChange });
      if (name === "ReparentNotify" && wid === this.#window && parent !== this.#room) this.#takeBack(wid, parent);
      // It may have got its name before we heard of it, or get it now.
      if (name === "CreateNotify" || atom === this.#x.atoms.WM_CLASS) void this.#take(wid).catch(ignoreGone);
    });
    this.#x.ChangeWindowAttributes(this.#root, { eventMask: SubstructureNotify });
    // An answer tells that the server has heard all this.
    await this.#read(this.#root, this.#x.atoms.WM_CLASS);
  }

  async #take(window: number): Promise<void> {
    if (this.#window !== null || !(await this.#isNamed(window, this.#name))) return;
    this.#window = window;
    this.#x.ReparentWindow(window, this.#room, 0, 0);
  }

  /** On a busy machine, the window manager may get it first. It lets go of a window that it finds unmapped. */
  #takeBack(window: number, parent: number | undefined): void {
    if (this.#isShown) return;
    if (parent === this.#root) {
      this.#x.ReparentWindow(window, this.#room, 0, 0);
      this.#x.MapWindow(window);
    } else this.#x.UnmapWindow(window);
  }

  async #find(name: string): Promise<number | undefined> {
    const list = await this.#read(
      this.#root,
      await promisify(this.#x.InternAtom).call(this.#x, false, "_NET_CLIENT_LIST"),
    );
    for (let at = 0; at < list.length; at += 4) {
      const window = list.readUInt32LE(at);
      if (await this.#isNamed(window, name).catch(() => false)) return window;
    }
    return undefined;
  }

  #belong(window: number, owner: number): void {
    const value = Buffer.alloc(4);
    value.writeUInt32LE(owner);
    this.#x.ChangeProperty(0, window, this.#x.atoms.WM_TRANSIENT_FOR, this.#x.atoms.WINDOW, 32, value);
  }

  /** The engine makes the window's class of the address with which it begins, and that holds the name. */
  async #isNamed(window: number, name: string): Promise<boolean> {
    return (await this.#read(window, this.#x.atoms.WM_CLASS)).includes(name);
  }

  async #read(window: number, property: number): Promise<Buffer> {
    return (await promisify(this.#x.GetProperty).call(this.#x, 0, window, property, 0, 0, 100_000)).data;
  }
}

function connect(display: string): Promise<Display> {
  return new Promise((resolve, reject) => {
    const options = { display, disableBigRequests: true, shm: false } as const;
    const client = x11.createClient(options, (error, opened) => (error ? reject(error) : resolve(opened)));
    // Later ones are of windows that have gone meanwhile.
    client.on("error", reject);
  });
}

/** Other windows come and go. */
function ignoreGone(): void {}
