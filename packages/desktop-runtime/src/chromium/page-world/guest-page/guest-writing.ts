/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";
import { WRITTEN } from "./guest-pickers.ts";

/**
 * Tells whether the person's input method may compose text here. Else it has to leave the keys alone, as in any browser: a letter
 * may be a command of the page or begin to fill a cell, and nobody composes a password.
 */
export function reportWriting(): void {
  const report = () => {
    // Another page or frame has the focus, and tells.
    if (!document.hasFocus()) return;
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    if (!(element instanceof HTMLIFrameElement)) tellDesktop("writing", String(takesText(element)));
  };
  // At once: the next key may be on its way.
  addEventListener("focusin", report, { capture: true });
  // After what the page does then. It may also make a field of what has the focus.
  const reportSoon = () => setTimeout(report);
  for (const type of ["focusout", "keydown", "mouseup"]) addEventListener(type, reportSoon, { capture: true });
  report();
}

function takesText(element: Element | null): boolean {
  if (element instanceof HTMLInputElement) return WRITTEN.includes(element.type) && !element.readOnly;
  if (element instanceof HTMLTextAreaElement) return !element.readOnly;
  if (document.designMode === "on" || (element as HTMLElement | null)?.isContentEditable) return true;
  // It may keep a field to itself, where nobody can look.
  return element?.localName.includes("-") === true && element.shadowRoot === null;
}
