import { XScreen } from "./x-screen.ts";

/**
 * Tells the window of this name once more that the person's keys go to it, if they do. Its engine passes over that while it
 * takes the window for hidden. Nobody else is asked for the keys, who may have got them meanwhile.
 */
export async function repeatFocus(name: string): Promise<void> {
  const screen = await XScreen.open();
  if (screen === null) return;
  try {
    const wid = await screen.readFocus();
    if (!(await screen.isNamed(wid, name))) return;
    const tell = (event: "FocusIn" | "FocusOut") =>
      screen.client.SendEvent(wid, 0, 0, { name: event, wid, detail: FROM_ANOTHER_PROGRAM, mode: 0 });
    // The keys may go elsewhere, or come back, in the midst of this. What it hears last is what still holds.
    for (let has = true, told = false; has !== told; has = (await screen.readFocus()) === wid) {
      tell("FocusOut");
      if (has) tell("FocusIn");
      told = has;
    }
  } catch {
    // No window has them, or it has just gone.
  } finally {
    screen.close();
  }
}

const FROM_ANOTHER_PROGRAM = 3;
