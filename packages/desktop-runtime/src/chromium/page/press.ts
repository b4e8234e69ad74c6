const PRESSES = ["mousePressed", "keyDown", "rawKeyDown"];

/** Whether a command with these parameters presses a mouse button or a key. */
export function isPress(params: { type?: unknown } = {}): boolean {
  return PRESSES.includes(params.type as string);
}
