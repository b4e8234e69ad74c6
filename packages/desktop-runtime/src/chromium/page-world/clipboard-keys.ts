/** A key that no keyboard has. It pastes where the person has pressed no other, and no page hears it. */
export const PASTE_KEY = { type: "rawKeyDown" as const, windowsVirtualKeyCode: 0x97, commands: ["paste"] };
