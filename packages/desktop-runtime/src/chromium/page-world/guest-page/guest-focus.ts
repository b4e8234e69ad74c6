/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";

/**
 * Where the person is: elsewhere, or in the page. There, they are back where they were, press something just now, or come with Tab,
 * before its first or behind its last element.
 */
export type Whereabouts = "away" | "back" | "pressing" | "before" | "behind";

/** What the page's own window says to a frame of another site. Only the page world there hears it. */
const BACK = "quillmoor: the person is back";

/** Where the focus is in the page, or was when the person left. */
interface Place {
  window: Window;
  /** Null in a frame of another site, into which nobody else can look. */
  element: HTMLElement | null;
  /** Around it, the innermost first. */
  frames: HTMLIFrameElement[];
}

/** While we move the focus, the page hears only this of it, in this order. Else it hears everything. */
let tidings: [type: string, target: EventTarget][] | null = null;
let isAway = false;
/** What stays active in a page without the focus. */
let left: Place;
/** The last frame that has taken the focus from the page. */
let taker: HTMLIFrameElement | undefined;

/**
 * Lets the desktop tell where the person is: the engine's own window always has the focus. A page that they leave hears and finds
 * what it would in a window that loses it: its active element stays the same, with its caret.
 */
export function followFocus(): void {
  const beginTabs = tabStarter();
  hearFirst(window);
  // The desktop tells of the person's before they press. This is an agent's.
  addEventListener("pointerdown", () => (isAway = false), { capture: true });
  Object.assign(globalThis, {
    quillmoorFocus(where: Whereabouts): void {
      isAway = where === "away";
      if (isAway) {
        if (document.hasFocus()) leave();
        // After Tab has led out of the page, the engine may still give it the focus back.
        setTimeout(stayAway);
      } else if (!document.hasFocus()) {
        comeBack(where !== "back");
      }
      tidings = null;
      if (where === "before" || where === "behind") beginTabs(where);
    },
  });
}

function leave(): void {
  left = findFocus();
  const { window, element } = left;
  const option = element?.querySelector<HTMLElement>("option:focus");
  if (option) {
    // That closes the list.
    tidings = [];
    option.blur();
    focus(element!);
  }
  if (element?.matches(":focus")) {
    tidings = [
      ["blur", element],
      ["focusout", element],
    ];
    element.blur();
  }
  tidings = [["blur", window]];
  if (document.hasFocus()) giveAllAway();
  // It went with that of the element. Once more would cost the page another frame.
  else window.dispatchEvent(new FocusEvent("blur"));
  // The page may have asked for the focus when it heard that.
  if (document.hasFocus()) giveAllAway();
}

function giveAllAway(): void {
  left = findFocus();
  // The engine tells only windows of this site.
  if (left.element === null) globalThis.focus();
  giveFocusAway();
}

/** A frame that goes takes the focus along. */
function giveFocusAway(): void {
  // The engine ends its own page of an error for a frame in it.
  if (location.protocol === "chrome-error:") return;
  taker = document.createElement("iframe");
  taker.hidden = true;
  // It comes sooner without scripts, our own among them.
  taker.sandbox.add("allow-same-origin");
  document.documentElement.append(taker);
  taker.contentWindow?.focus();
  taker.remove();
}

function comeBack(isPressing: boolean): void {
  const { window, element, frames } = findFocus();
  tidings = [["focus", window]];
  for (const frame of frames) frame.blur();
  // What is pressed gets the focus, perhaps before a frame of another site hears of all this.
  if (element === null && isPressing) return;
  window.focus();
  if (element === null) {
    window.postMessage(BACK, "*");
    return;
  }
  // The page may have chosen another one when it heard that.
  const chosen = findFocus().element;
  chosen?.blur();
  tidings = null;
  if (chosen !== null) focus(chosen);
}

function hear(event: Event): void {
  const { type, currentTarget } = event;
  const [target] = event.composedPath();
  const isOfWindow = target === currentTarget;
  if (tidings === null) {
    if (isAway) hearAway(event, isOfWindow);
    return;
  }
  if (type === "blur" && isOfWindow && taker?.isConnected) {
    // Before all have heard this, the engine gives no other window the focus: an element that asks for it only becomes active.
    for (const each of [left.element, ...left.frames]) if (each !== null) focus(each);
    taker.remove();
  }
  const [next] = tidings;
  if (type !== next?.[0] || target !== next[1]) {
    event.stopImmediatePropagation();
    return;
  }
  tidings.shift();
  // When the page hears that its element has lost the focus, everything is as it will be.
  if (type === "blur" && !isOfWindow) giveFocusAway();
}

/**
 * The engine gives a page without the focus this back when the page hides or leaves its active element, and perhaps once more
 * after Tab has led out of it. In plain Chromium, no page hears anything of that.
 */
function hearAway(event: Event, isOfWindow: boolean): void {
  // An agent writes there, or the page wants that.
  if (!isOfWindow && ["focus", "focusin"].includes(event.type)) isAway = false;
  else event.stopImmediatePropagation();
  // The engine may still be at it.
  setTimeout(stayAway);
}

function stayAway(): void {
  if (!isAway || !document.hasFocus()) return;
  // Once more: in between, the page may have found that it has the focus.
  tidings = [["blur", findFocus().window]];
  giveAllAway();
  tidings = null;
}

function focus(element: HTMLElement): void {
  element.focus({ preventScroll: true });
}

function findFocus(): Place {
  const frames: HTMLIFrameElement[] = [];
  for (let { document } = globalThis; ; ) {
    let element = document.activeElement ?? document.documentElement;
    // An element may keep others to itself.
    while (element.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    if (!(element instanceof HTMLIFrameElement)) {
      // An open list has the focus in one of its options.
      return { window: document.defaultView!, element: element.closest("select") ?? (element as HTMLElement), frames };
    }
    frames.unshift(element);
    if (element.contentDocument === null) return { window: element.contentWindow!, element: null, frames };
    document = element.contentDocument;
    hearFirst(document.defaultView!);
  }
}

/** Before the page's own listeners, but for those that a frame of the page already has at its window. */
function hearFirst(window: Window): void {
  for (const type of ["focus", "focusin", "blur", "focusout"]) window.addEventListener(type, hear, { capture: true });
}

/** A frame of another site forgets its field with the focus, and nobody else can see which one it was. */
export function keepFieldOfFrame(): void {
  let field: EventTarget | undefined;
  const follow = (event: Event) => {
    field = event.type === "focusout" ? event.composedPath()[0] : undefined;
  };
  for (const type of ["focusout", "focusin", "pointerup"]) addEventListener(type, follow, { capture: true });
  const hearPage = (event: MessageEvent) => {
    if (event.data !== BACK) return;
    event.stopImmediatePropagation();
    if (field !== undefined) focus(field as HTMLElement);
  };
  addEventListener("message", hearPage, { capture: true });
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
    if (tidings === null && event.target === window && event.isTrusted && tab !== null && !document.hasFocus())
      tellDesktop("end", String(tab.shiftKey));
  });
}
