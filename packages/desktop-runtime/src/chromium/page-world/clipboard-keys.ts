/** A key that no keyboard has. It pastes where the person has pressed no other, and no page hears it. */
export const PASTE_KEY = { type: "rawKeyDown" as const, windowsVirtualKeyCode: 0x97, commands: ["paste"] };

/** To cut is to copy, too. */
export type ClipboardUse = "copy" | "paste";

const [CTRL, SHIFT] = [2, 8];

/** By the codes of the keys, which are the same on a keyboard of any language, and by what is held. */
const USES: Record<number, Record<number, ClipboardUse>> = {
  // C, X and V.
  67: { [CTRL]: "copy" },
  88: { [CTRL]: "copy" },
  86: { [CTRL]: "paste", [CTRL + SHIFT]: "paste" },
  // Insert and Delete.
  45: { [CTRL]: "copy", [SHIFT]: "paste" },
  46: { [SHIFT]: "copy" },
};

interface Key {
  type?: string;
  modifiers?: number;
  windowsVirtualKeyCode?: number;
}

/** What the engine does at this key. */
export function clipboardUse({ type, modifiers = 0, windowsVirtualKeyCode: code = 0 }: Key): ClipboardUse | null {
  return type === "keyUp" ? null : (USES[code]?.[modifiers] ?? null);
}
