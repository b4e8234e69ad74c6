/// <reference lib="dom" />
import { tellDesktop } from "./line.ts";

/** Lets the desktop tell whether the person is in the page: the engine's own window always has the focus. */
export function followFocus(): void {
  let left: HTMLElement | null = null;
  Object.assign(globalThis, {
    quillmoorFocus(isHere: boolean): void {
      // The page may have chosen another element meanwhile, and has the focus there.
      if (document.hasFocus() === isHere) return;
      if (isHere) {
        left?.focus({ preventScroll: true });
        if (!document.hasFocus()) window.focus();
      } else {
        left = innermostActive();
        giveFocusAway();
      }
    },
  });
}

/** Also in a frame, or in what an element keeps to itself. */
function innermostActive(): HTMLElement | null {
  let found = document.activeElement;
  for (;;) {
    const inside = found instanceof HTMLIFrameElement ? found.contentDocument : found?.shadowRoot;
    if (!inside?.activeElement) return found as HTMLElement | null;
    found = inside.activeElement;
  }
}

/** A frame that goes takes the focus along. All others then hear what they would in a window that was left. */
function giveFocusAway(): void {
  const frame = document.createElement("iframe");
  frame.hidden = true;
  document.documentElement.append(frame);
  frame.contentWindow?.focus();
  frame.remove();
}

/** Past the last element, the engine would begin anew with the first. */
export function reportEnds(): void {
  let tab: KeyboardEvent | null = null;
  addEventListener("keydown", (event) => (tab = event.key === "Tab" ? event : null), { capture: true });
  addEventListener("keyup", () => (tab = null), { capture: true });
  addEventListener("blur", (event) => {
    if (event.target === window && event.isTrusted && tab !== null && !document.hasFocus())
      tellDesktop("end", String(tab.shiftKey));
  });
}
