/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";
import type { Zoom } from "../pieces.ts";

const KEYS: Record<string, Zoom> = { "+": "in", "=": "in", "-": "out", "0": "reset" };
/** Two fingers on a touchpad tell of less at once. In an enlarged page, a wheel tells of less than else, too. */
const NOTCH = 15;

/** By these, a page gets larger or smaller in any browser. Here, the engine has no window that would hear them. */
export function reportZoom(): void {
  const follow = (event: KeyboardEvent | WheelEvent) => {
    if (!event.ctrlKey || event.altKey || !event.isTrusted) return;
    const zoom = event instanceof WheelEvent ? turnOf(event) : KEYS[event.key];
    // When the page has heard it, too: maps have a zoom of their own.
    if (zoom !== undefined) setTimeout(() => event.defaultPrevented || tellDesktop("zoom", zoom));
  };
  addEventListener("keydown", follow, { capture: true });
  addEventListener("wheel", follow, { capture: true, passive: true });
}

function turnOf({ deltaY }: WheelEvent): Zoom | undefined {
  if (Math.abs(deltaY) < NOTCH) return undefined;
  return deltaY < 0 ? "in" : "out";
}
