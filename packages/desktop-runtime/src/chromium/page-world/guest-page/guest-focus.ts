/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";

/**
 * Where the person is: elsewhere, or in the page. There, they are back where they were, press something just now, or come with Tab,
 * before its first or behind its last element.
 */
export type Whereabouts = "away" | "back" | "pressing" | "before" | "behind";

/** What the page's own window says to a frame of another site. Only the page world there hears it, and answers. */
const BACK = "quillmoor: the person is back";
/** What a frame says to a frame around it as it loses the focus. Only the page world there hears it. */
const LEFT = "quillmoor: the person has left";
/** A frame that hangs keeps nobody for longer from what is beside it. */
const PATIENCE_MS = 1000;

/** Where the focus is in the page, or was when the person left. */
interface Place {
  window: Window;
  /** Null in a frame of another site, into which nobody else can look. */
  element: HTMLElement | null;
  /** Around it, the innermost first. */
  frames: HTMLElement[];
}

/** The person is elsewhere, and the page knows it. */
let isAway = false;
/** Tab can lead there. For the page, it isn't there. */
let stop: HTMLElement;
/** While we move the focus, the page hears only this of it, in this order. Else it hears everything. */
let tidings: [type: string, target: EventTarget][] | null = null;
/** Runs when all windows of the page lose the focus, before any of them hears it. */
let beforeBlur: (() => void) | null = null;

/**
 * Lets the desktop tell where the person is: the engine's own window always has the focus. A page that they leave hears and finds
 * what it would in a window that loses it: its active element stays the same, with its caret.
 *
 * - As the person leaves, a frame of ours gets the focus, and takes it along as it goes.
 * - The engine raises more events at that than a window that loses the focus. The page hears only those that `move` names.
 * - Until the person is back, the engine may give the page its focus again. Then it is given away once more.
 */
export function followFocus(): void {
  stop = createStop();
  hearFirst(window);
  // The desktop tells of the person's before they press. This is an agent's.
  addEventListener("pointerdown", () => (isAway = false), { capture: true });
  Object.assign(globalThis, {
    async quillmoorFocus(where: Whereabouts): Promise<void> {
      if (where === "away") {
        // It knows already when Tab has led out of it.
        if (!isAway) leave();
        return;
      }
      isAway = false;
      stop.remove();
      const isBack = document.hasFocus() ? null : comeBack(where !== "back");
      if (where === "before" || where === "behind") beginTabs(where);
      await isBack;
    },
  });
}

/** Moves the focus. Of that, the page hears only the given events. */
function move<Result>(heard: NonNullable<typeof tidings>, action: () => Result): Result {
  tidings = heard;
  try {
    return action();
  } finally {
    tidings = null;
  }
}

function leave(): void {
  isAway = true;
  if (!document.hasFocus()) return;
  const { window, element } = findFocus();
  const option = element?.querySelector<HTMLElement>("option:focus");
  if (option) {
    move([], () => {
      // That closes the list.
      option.blur();
      focus(element!);
    });
  }
  if (element?.matches(":focus")) {
    const heard: typeof tidings = [
      ["blur", element],
      ["focusout", element],
    ];
    move(heard, () => element.blur());
  }
  move([["blur", window]], () => {
    if (document.hasFocus()) giveFocusAway();
    // It went with that of the element. Once more would cost the page another frame.
    else window.dispatchEvent(new FocusEvent("blur"));
    // The page may have asked for the focus when it heard that.
    if (document.hasFocus()) giveFocusAway();
  });
}

/** A frame that goes takes the focus along. What was active before stays so. */
function giveFocusAway(left = findFocus()): void {
  // The engine ends its own page of an error for a frame in it.
  if (location.protocol === "chrome-error:") return;
  // The engine tells only windows of this site.
  if (left.element === null) window.focus();
  const taker = create("iframe");
  taker.hidden = true;
  // It comes sooner without scripts, our own among them.
  taker.sandbox.add("allow-same-origin");
  document.documentElement.append(taker);
  beforeBlur = () => {
    // Until all have heard it, the engine gives no other window the focus: an element that asks for it only becomes active.
    for (const each of [left.element, ...left.frames]) if (each !== null) focus(each);
    taker.remove();
  };
  taker.contentWindow?.focus();
  beforeBlur = null;
  taker.remove();
}

/** Done when the person's keys reach what they have left. */
async function comeBack(isPressing: boolean): Promise<void> {
  const { window, element, frames } = findFocus();
  // What is pressed gets the focus, perhaps before a frame of another site hears of all this.
  const isPressed = isPressing && element === null;
  const field = move([["focus", isPressed ? globalThis : window]], () => {
    for (const frame of frames) frame.blur();
    if (isPressed) return null;
    window.focus();
    if (element === null) return null;
    // The page may have chosen another one when it heard that.
    const chosen = findFocus().element;
    chosen?.blur();
    return chosen;
  });
  if (field !== null) focus(field);
  if (element === null && !isPressed) await wakeField(window);
}

/** Done when the frame of another site has given its field the focus. */
function wakeField(frame: Window): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve();
    frame.postMessage(BACK, "*", [port2]);
    setTimeout(resolve, PATIENCE_MS);
  });
}

function hear(event: Event): void {
  const { type, currentTarget } = event;
  const [target] = event.composedPath();
  const isOfWindow = target === currentTarget;
  if (type === "blur" && isOfWindow) beforeBlur?.();
  if (tidings === null) {
    if (isAway) hearAway(event, isOfWindow);
    return;
  }
  const [next] = tidings;
  if (type !== next?.[0] || target !== next[1]) {
    event.stopImmediatePropagation();
    return;
  }
  tidings.shift();
  // When the page hears that its element has lost the focus, everything is as it will be.
  if (type === "blur" && !isOfWindow) giveFocusAway({ ...findFocus(), element: target as HTMLElement });
}

/**
 * The engine gives a page without the focus this back when the page hides or leaves its active element, and when Tab has led out
 * of it. In plain Chromium, no page hears anything of that.
 */
function hearAway(event: Event, isOfWindow: boolean): void {
  // An agent writes there, or the page wants that.
  if (!isOfWindow && ["focus", "focusin"].includes(event.type)) isAway = false;
  else event.stopImmediatePropagation();
  // The engine may still be at it.
  setTimeout(stayAway);
}

function stayAway(): void {
  stop.remove();
  if (!isAway) return;
  // The page may have found in between that it has the focus.
  move([["blur", findFocus().window]], giveFocusAway);
}

function focus(element: HTMLElement): void {
  element.focus({ preventScroll: true });
}

function findFocus(): Place {
  const frames: HTMLElement[] = [];
  for (let { document } = globalThis; ; ) {
    let element = (document.activeElement ?? document.documentElement) as HTMLElement;
    // An element may keep others to itself.
    while (element.shadowRoot?.activeElement) element = element.shadowRoot.activeElement as HTMLElement;
    // Also one of a frameset or in another frame, where elements have classes of their own.
    const { contentWindow, contentDocument } = element as Partial<HTMLIFrameElement>;
    // An open list has the focus in one of its options.
    if (!contentWindow) return { window: document.defaultView!, element: element.closest("select") ?? element, frames };
    frames.unshift(element);
    if (!contentDocument) return { window: contentWindow, element: null, frames };
    document = contentDocument;
    hearFirst(contentWindow);
  }
}

/** Before the page's own listeners, but for those that a frame of the page already has at its window. */
function hearFirst(window: Window): void {
  for (const type of ["focus", "focusin", "blur", "focusout"]) window.addEventListener(type, hear, { capture: true });
}

/** A frame of another site forgets its field with the focus, and nobody else can see which one it was. */
export function keepFieldOfFrame(): void {
  /** Has just lost the focus. */
  let left: Element | undefined;
  /** Had the focus when the frame lost it: an element, or a frame in this one. */
  let field: Element | Window | undefined;
  const follow = (event: Event) => {
    if (event.type === "focusout") {
      left = event.composedPath()[0] as Element;
      // When the whole frame loses the focus, its window hears so in the same step. Else somebody has left the field alone.
      setTimeout(() => (left = undefined));
    } else if (event.target === window) {
      field = left;
      if (parent !== top) parent.postMessage(LEFT, "*");
    }
  };
  for (const type of ["focusout", "blur"]) addEventListener(type, follow, { capture: true });
  const hearAround = async (event: MessageEvent) => {
    const { data, source, ports } = event;
    if (data !== BACK && data !== LEFT) return;
    event.stopImmediatePropagation();
    if (data === LEFT) {
      field = source as Window;
      return;
    }
    // This frame may lose the focus to it at once.
    const next = field;
    if (next instanceof Element) {
      focus(next as HTMLElement);
    } else if (next !== undefined) {
      next.focus();
      await wakeField(next);
    }
    ports[0]?.postMessage(null);
  };
  addEventListener("message", hearAround, { capture: true });
}

function createStop(): HTMLElement {
  const place = create("span");
  place.style.cssText = "position: fixed; opacity: 0";
  for (const type of ["focus", "focusin", "blur", "focusout"]) {
    // Before the page's own listeners, and our others.
    addEventListener(type, (event) => event.target === place && event.stopImmediatePropagation(), { capture: true });
  }
  return place;
}

/** Tab begins at one end of the page: it goes on from where an element has had the focus last. */
function beginTabs(where: "before" | "behind"): void {
  stop.tabIndex = 0;
  if (where === "before") document.documentElement.prepend(stop);
  else document.documentElement.append(stop);
  stop.focus({ preventScroll: true });
  stop.remove();
}

/** Tab has led out of the page, and the engine is about to begin anew at its other end. */
function catchTab(isBackwards: boolean): void {
  // The first place is that of a positive index.
  stop.tabIndex = isBackwards ? 0 : 1;
  if (isBackwards) document.documentElement.append(stop);
  else document.documentElement.prepend(stop);
}

/** Also in a document of another kind, as a picture. */
function create<Name extends "iframe" | "span">(name: Name): HTMLElementTagNameMap[Name] {
  return document.createElementNS("http://www.w3.org/1999/xhtml", name) as HTMLElementTagNameMap[Name];
}

/** Past the last element, the person goes on with what is around the page. */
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
    if (isAway || !event.isTrusted || event.target !== window || tab === null || document.hasFocus()) return;
    // The engine may give the page the focus back before the desktop tells that.
    isAway = true;
    catchTab(tab.shiftKey);
    tellDesktop("end", String(tab.shiftKey));
  });
}
