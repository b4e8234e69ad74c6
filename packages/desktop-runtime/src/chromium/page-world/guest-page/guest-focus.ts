/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";

/**
 * Where the person is: elsewhere, or in the page. There, they are back where they were, press something just now, or come with Tab,
 * before its first or behind its last element.
 */
export type Whereabouts = "away" | "back" | "pressing" | "before" | "behind";

/** What the page's own window says to a frame of another site. Only the page world there hears it. */
const BACK = "quillmoor: the person is back";

/** Lets the desktop tell where the person is: the engine's own window always has the focus. */
export function followFocus(): void {
  let left: HTMLElement | null = null;
  /** What the page calls its active element meanwhile, unless it chooses another one. */
  let rest: Element | null = null;
  let bringSelectionBack = () => {};
  const beginTabs = tabStarter();
  const leave = () => {
    if (!document.hasFocus()) {
      // After Tab has led out of the page, the engine may give it the focus back once more.
      addEventListener("focus", giveFocusAway, { once: true });
      return;
    }
    left = innermostActive();
    bringSelectionBack = keepSelection(left?.ownerDocument ?? document);
    giveFocusAway();
    rest = document.activeElement;
  };
  const comeBack = (isPressing: boolean) => {
    const isInFrame = left instanceof HTMLIFrameElement;
    // What is pressed gets the focus, perhaps before a frame of another site hears of all this.
    if (isInFrame && isPressing) return;
    if (document.activeElement === rest) {
      bringSelectionBack();
      left?.focus({ preventScroll: true });
    }
    if (!document.hasFocus()) window.focus();
    if (isInFrame) (left as HTMLIFrameElement).contentWindow?.postMessage(BACK, "*");
  };
  Object.assign(globalThis, {
    quillmoorFocus(where: Whereabouts): void {
      removeEventListener("focus", giveFocusAway);
      if (where === "away") leave();
      else if (where === "before" || where === "behind") beginTabs(where);
      else comeBack(where === "pressing");
    },
  });
}

/** A frame of another site forgets its field with the focus, and nobody else can see which one it was. */
export function keepFieldOfFrame(): void {
  let left: EventTarget | undefined;
  const follow = (event: Event) => {
    left = event.type === "focusout" ? event.composedPath()[0] : undefined;
  };
  for (const type of ["focusout", "focusin", "pointerup"]) addEventListener(type, follow, { capture: true });
  const hear = (event: MessageEvent) => {
    if (event.data !== BACK) return;
    event.stopImmediatePropagation();
    (left as HTMLElement | undefined)?.focus({ preventScroll: true });
  };
  addEventListener("message", hear, { capture: true });
}

/** Also in a frame, or in what an element keeps to itself. An open list has the focus in one of its options. */
function innermostActive(): HTMLElement | null {
  let found = document.activeElement;
  for (;;) {
    const inside = found instanceof HTMLIFrameElement ? found.contentDocument : found?.shadowRoot;
    if (!inside?.activeElement) return (found?.closest("select") ?? found) as HTMLElement | null;
    found = inside.activeElement;
  }
}

/** Some editors remove it once they aren't the active element any more. One that the page has chosen meanwhile stays. */
function keepSelection(document: Document): () => void {
  const selection = document.getSelection();
  if (selection === null || selection.rangeCount === 0) return () => {};
  const range = selection.getRangeAt(0);
  return () => selection.addRange(range);
}

/** A frame that goes takes the focus along. All others then hear what they would in a window that was left. */
function giveFocusAway(): void {
  const frame = document.createElement("iframe");
  frame.hidden = true;
  document.documentElement.append(frame);
  frame.contentWindow?.focus();
  frame.remove();
}

/** Makes Tab begin at one end of the page: it goes on from where an element has had the focus last. */
function tabStarter(): (where: "before" | "behind") => void {
  const place = document.createElement("span");
  place.tabIndex = 0;
  place.style.cssText = "position: fixed; opacity: 0";
  for (const type of ["focus", "focusin", "blur", "focusout"]) {
    // Before the page's own listeners, for which it isn't there.
    addEventListener(type, (event) => event.target === place && event.stopImmediatePropagation(), { capture: true });
  }
  return (where) => {
    if (where === "before") document.documentElement.prepend(place);
    else document.documentElement.append(place);
    place.focus({ preventScroll: true });
    place.remove();
  };
}

/** Past the last element, the engine would begin anew with the first. */
export function reportEnds(): void {
  let tab: KeyboardEvent | null = null;
  const follow = (event: KeyboardEvent) => {
    tab = event.key === "Tab" ? event : null;
    // The person has pressed this one outside of the page.
    if (tab?.code === "") event.stopImmediatePropagation();
  };
  addEventListener("keydown", follow, { capture: true });
  addEventListener("keyup", () => (tab = null), { capture: true });
  addEventListener("blur", (event) => {
    if (event.target === window && event.isTrusted && tab !== null && !document.hasFocus())
      tellDesktop("end", String(tab.shiftKey));
  });
}
