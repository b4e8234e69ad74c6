import { promisify } from "node:util";
import x11 from "x11";
import { XScreen } from "./x-screen.ts";

/** By this, a window manager knows that the person wants it, and not the window itself. */
const FOR_PERSON = 2;

/**
 * Opens a window of the program with this name, and leaves the person's keys where they are: a window manager gives them to
 * each new window, and so they go back. With Wayland, nobody can do that.
 */
export async function keepFocus(name: string, open: () => Promise<void>): Promise<void> {
  const screen = await XScreen.open();
  if (screen === null) return open();
  const { client, root } = screen;
  try {
    const property = await promisify(client.InternAtom).call(client, false, "_NET_ACTIVE_WINDOW");
    const readActive = async () => {
      const value = await screen.read(root, property);
      return value.length < 4 ? 0 : value.readUInt32LE();
    };
    const before = await readActive();
    const giveBack = async () => {
      const active = await readActive();
      if (active === before || !(await screen.isNamed(active, name))) return;
      client.SendClientMessage(root, before, property, 32, [FOR_PERSON, 0, 0, 0, 0]);
    };
    client.on("event", ({ atom }) => {
      if (atom === property) giveBack().catch(() => {}); // The window has just gone, or all is done.
    });
    if (before !== 0) client.ChangeWindowAttributes(root, { eventMask: x11.eventMask.PropertyChange });
    await open();
  } finally {
    screen.close();
  }
}
