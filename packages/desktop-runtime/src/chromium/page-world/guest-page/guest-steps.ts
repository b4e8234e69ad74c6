/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";
import type { Step } from "../pieces.ts";

/** The keys that lead back, forward, or to the same page once more in any browser. Here, the engine has no window that would hear them. */
export function reportSteps(): void {
  const follow = (event: KeyboardEvent) => {
    const step = stepOf(event);
    if (step === null || event.repeat || !event.isTrusted) return;
    // When the page has heard it, too: it may keep the key for itself.
    setTimeout(() => event.defaultPrevented || tellDesktop("go", step));
  };
  addEventListener("keydown", follow, { capture: true });
}

function stepOf({ key, altKey, ctrlKey, shiftKey }: KeyboardEvent): Step | null {
  if (!altKey) return key === "F5" || (ctrlKey && key.toLowerCase() === "r") ? "reload" : null;
  if (ctrlKey || shiftKey) return null;
  return key === "ArrowLeft" ? "back" : key === "ArrowRight" ? "forward" : null;
}
