import { promisify } from "node:util";
import x11, { type Client, type Display } from "x11";

/** The windows of all programs, as the X server knows them. With Wayland, nobody knows any but their own. */
export class XScreen {
  readonly client: Client;
  readonly root: number;

  /** Null where no X server is. */
  static async open(): Promise<XScreen | null> {
    const { DISPLAY: display } = process.env;
    if (!display) return null;
    const connection = await connect(display).catch(() => null);
    return connection && new XScreen(connection);
  }

  private constructor({ client, screen }: Display) {
    this.client = client;
    this.root = screen[0]!.root;
  }

  async find(name: string): Promise<number | undefined> {
    const list = await this.read(
      this.root,
      await promisify(this.client.InternAtom).call(this.client, false, "_NET_CLIENT_LIST"),
    );
    for (let at = 0; at < list.length; at += 4) {
      const window = list.readUInt32LE(at);
      if (await this.isNamed(window, name).catch(() => false)) return window;
    }
    return undefined;
  }

  /** The engine makes a window's class of the address with which it begins, and that holds the name. */
  async isNamed(window: number, name: string): Promise<boolean> {
    return (await this.read(window, this.client.atoms.WM_CLASS)).includes(name);
  }

  /** The window to which the person's keys go. */
  async readFocus(): Promise<number> {
    return (await promisify(this.client.GetInputFocus).call(this.client)).focus;
  }

  async read(window: number, property: number): Promise<Buffer> {
    return (await promisify(this.client.GetProperty).call(this.client, 0, window, property, 0, 0, 100_000)).data;
  }

  close(): void {
    this.client.terminate();
  }
}

/** Whether the person's keys go to the window of this name. */
export async function hasKeys(name: string): Promise<boolean> {
  const screen = await XScreen.open();
  if (screen === null) return false;
  try {
    return await screen.isNamed(await screen.readFocus(), name);
  } catch {
    return false; // No window has them, or it has just gone.
  } finally {
    screen.close();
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
