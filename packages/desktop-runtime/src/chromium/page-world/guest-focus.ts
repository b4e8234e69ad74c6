/// <reference lib="dom" />
import { onDesktop, tellDesktop } from "./line.ts";

/** The engine's window always has the focus, but pages save what was written once its field has lost it. */
export function followAttention(): void {
  let left: Element | null = null;
  addEventListener("pointerdown", () => (left = null), { capture: true });
  onDesktop("attention", (has) => {
    if (has === "true") {
      if (document.activeElement === document.body) (left as HTMLElement | null)?.focus({ preventScroll: true });
      dispatchEvent(new FocusEvent("focus"));
    } else {
      left = document.activeElement;
      (left as HTMLElement | null)?.blur();
      dispatchEvent(new FocusEvent("blur"));
    }
  });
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
