import { promisify } from "node:util";
import x11 from "x11";
import { pause } from "../pause.ts";
import { XScreen } from "./x-screen.ts";

/** By this, a window manager knows that the person wants it, and not the window itself. */
const FOR_PERSON = 2;

/** In the midst of giving a window the keys, a busy window manager may pass over a wish. So it is watched for a while longer. */
const SETTLING_MS = 300;

/**
 * Opens a window of the program with this name, and leaves the person's keys where they are: a window manager gives them to
 * each new window, and so they go back. With Wayland, nobody can do that.
 */
export async function keepFocus<Opened>(name: string, open: () => Promise<Opened>): Promise<Opened> {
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
    const giveBack = () => client.SendClientMessage(root, before, property, 32, [FOR_PERSON, 0, 0, 0, 0]);
    const isTaken = async () => {
      try {
        const active = await readActive();
        return active !== before && (await screen.isNamed(active, name));
      } catch {
        return false; // No window has them, or it has just gone.
      }
    };
    client.on("event", async ({ atom }) => {
      if (atom === property && (await isTaken())) giveBack();
    });
    if (before !== 0) client.ChangeWindowAttributes(root, { eventMask: x11.eventMask.PropertyChange });
    const opened = await open();
    // A busy window manager has yet to give them away. It does so before it comes to this.
    if (before !== 0 && ((await readActive()) === before || (await isTaken()))) giveBack();
    await pause(SETTLING_MS);
    return opened;
  } finally {
    screen.close();
  }
}
