/** Keys that no keyboard has. The page hears neither of them. */
export const CLIPBOARD_KEYS = {
  /** Pastes where the person has pressed no key, but the middle mouse button. */
  paste: 0x97,
  /** Lets the page world read what was copied. */
  read: 0x98,
};

export function clipboardKey(name: keyof typeof CLIPBOARD_KEYS) {
  return { type: "rawKeyDown" as const, windowsVirtualKeyCode: CLIPBOARD_KEYS[name], commands: ["paste"] };
}
