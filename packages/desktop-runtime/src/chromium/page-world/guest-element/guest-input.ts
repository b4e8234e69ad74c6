/// <reference lib="dom" />
import type { Protocol } from "devtools-protocol";
import { clipboardUse } from "../clipboard-keys.ts";
import type { Whereabouts } from "../guest-page/guest-focus.ts";

export interface GuestInput {
  method:
    | "Input.dispatchMouseEvent"
    | "Input.emulateTouchFromMouseEvent"
    | "Input.dispatchKeyEvent"
    | "Input.insertText"
    | "Input.imeSetComposition";
  params: object;
}

/** Tells the desktop what the person does over a guest's element. */
export type Tell = (what: string, value: unknown) => void;

export function passOnMouse(surface: HTMLElement, field: HTMLElement, tell: Tell): void {
  const input = (params: object) => tell("input", { method: "Input.dispatchMouseEvent", params } satisfies GuestInput);
  surface.addEventListener("pointerdown", ({ pointerId }) => surface.setPointerCapture(pointerId));
  surface.addEventListener("mousedown", (event) => {
    // Here the system shows what a composition offers.
    field.style.transform = `translate(${event.offsetX}px, ${event.offsetY}px)`;
    field.focus({ preventScroll: true });
    event.preventDefault();
  });
  // Where something of the page lies over the guest, the pointer leaves it in its midst.
  for (const type of ["mousemove", "mouseleave"] as const) {
    surface.addEventListener(type, ({ offsetX: x, offsetY: y }) =>
      tell("pointer", { x, y, leave: type === "mouseleave" }),
    );
  }
  // The browser sums up what the mouse does between two pictures, and a line that is drawn there would get corners.
  surface.addEventListener("pointermove", (event) => {
    if (event.buttons !== 0) for (const move of event.getCoalescedEvents().slice(0, -1)) input(pointerInput(move));
  });
  for (const type of ["mousedown", "mouseup", "mousemove", "mouseleave"] as const) {
    surface.addEventListener(type, (event) => input(pointerInput(event)));
  }
  surface.addEventListener("wheel", (event) => {
    event.preventDefault();
    tell("input", wheelInput(event));
  });
  surface.addEventListener("contextmenu", (event) => event.preventDefault());
  // A mouse that has a button for "Back" would lead the page around the guest back too. The middle one has to paste.
  surface.addEventListener("mouseup", (event) => event.button > 2 && event.preventDefault());
}

/** Has the focus for the page: compositions and pastes need a real text field. */
export function passOnKeys(field: HTMLInputElement, tell: Tell): void {
  const input = (method: GuestInput["method"], params: object) =>
    tell("input", { method, params } satisfies GuestInput);
  const held = new Set<string>();
  onFocus(field, "blur", () => held.clear());
  for (const type of ["keydown", "keyup"] as const) {
    field.addEventListener(type, (event) => {
      event.stopPropagation();
      // One that was pressed elsewhere, as Enter in the address, is none of the page's.
      if (type === "keydown") held.add(event.code);
      else if (!held.delete(event.code)) return;
      if (type === "keydown" && isPasteKey(event)) return;
      input("Input.dispatchKeyEvent", keyInput(event));
      if (type === "keydown" && event.altKey && event.key.length === 1) {
        input("Input.dispatchKeyEvent", { ...characterInput(event, event.key), isSystemKey: true });
      }
      // The field itself takes part in compositions, and hears which character comes of a key.
      if (!isComposed(event) && !isWriting(event)) event.preventDefault();
    });
  }
  field.addEventListener("keypress", (event) => {
    input("Input.dispatchKeyEvent", characterInput(event, String.fromCharCode(event.charCode)));
    event.preventDefault();
  });
  // Only text that stays is told by "textInput", also when it ends a composition.
  field.addEventListener("textInput", (event) => {
    input("Input.insertText", { text: (event as TextEvent).data });
    event.preventDefault();
  });
  field.addEventListener("input", (event) => {
    const { data } = event as InputEvent;
    // A composition that was given up has none.
    if (data === null) return;
    input("Input.imeSetComposition", { text: data, selectionStart: data.length, selectionEnd: data.length });
  });
  field.addEventListener("compositionend", () => {
    field.value = "";
  });
}

export function passOnFocus(field: HTMLElement, tell: Tell, ended: AbortSignal): void {
  const reportActive = () => tell("active", (field.getRootNode() as ShadowRoot).activeElement === field);
  const report = (where: Whereabouts) => {
    tell("focus", where);
    // A window that loses the focus keeps its active element.
    reportActive();
  };
  let way: Whereabouts = "back";
  const follow = (event: Event) => {
    const isInside = event.target === (field.getRootNode() as ShadowRoot).host;
    if (!(event instanceof KeyboardEvent)) way = isInside ? "pressing" : "back";
    else if (event.key === "Tab" && !isInside) way = event.shiftKey ? "behind" : "before";
    else way = "back";
  };
  for (const type of ["keydown", "pointerdown"]) addEventListener(type, follow, { capture: true, signal: ended });
  onFocus(field, "focus", () => report(way));
  onFocus(field, "blur", () => {
    report("away");
    // The window may get the focus back without any of those events.
    way = "back";
  });
  // Meanwhile, nobody hears when another element becomes the active one.
  addEventListener("focus", reportActive, { signal: ended });
}

/** Hears when the person comes or goes, and not when the focus only moves within the guest's element. */
function onFocus(field: HTMLElement, type: "focus" | "blur", listener: () => void): void {
  field.addEventListener(type, ({ relatedTarget }) => {
    if (!field.getRootNode().contains(relatedTarget as Node | null)) listener();
  });
}

const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
const MOUSE_TYPES: Record<string, Protocol.Input.DispatchMouseEventRequest["type"]> = {
  mousedown: "mousePressed",
  mouseup: "mouseReleased",
};

/** What the person does over a guest, as the guest's engine wants to hear it. */
function pointerInput(event: MouseEvent): Protocol.Input.DispatchMouseEventRequest {
  const type = MOUSE_TYPES[event.type] ?? "mouseMoved";
  return {
    type,
    x: event.offsetX,
    y: event.offsetY,
    modifiers: modifiers(event),
    // A move with the left button held marks text, or takes along what is under the mouse.
    button: type === "mouseMoved" ? (event.buttons & 1 ? "left" : "none") : (BUTTONS[event.button] ?? "none"),
    buttons: event.buttons,
    clickCount: event.detail,
    // As for any mouse. Without it, a brush in a page leaves no trace.
    force: event.buttons === 0 ? 0 : 0.5,
  };
}

/** For each notch of a wheel, a page glides on. It follows fingers on a touchpad closely. */
function wheelInput(event: WheelEvent): GuestInput {
  const { offsetX: x, offsetY: y } = event;
  // A page that the person has enlarged moves as far on the screen as any other.
  const scale = Number((event.currentTarget as HTMLElement).style.scale || 1);
  const [deltaX, deltaY] = [event.deltaX / scale, event.deltaY / scale];
  const wheel = { type: "mouseWheel", x, y, modifiers: modifiers(event) };
  if (!isNotched(event)) return { method: "Input.dispatchMouseEvent", params: { ...wheel, deltaX, deltaY } };
  return {
    method: "Input.emulateTouchFromMouseEvent",
    params: { ...wheel, button: "none", deltaX: -deltaX, deltaY: -deltaY },
  };
}

const NOTCH = 120;

function isNotched(event: WheelEvent): boolean {
  // The types of the platform leave these out, since not all browsers have them.
  const { wheelDeltaX, wheelDeltaY } = event as WheelEvent & { wheelDeltaX: number; wheelDeltaY: number };
  return wheelDeltaX % NOTCH === 0 && wheelDeltaY % NOTCH === 0;
}

export function isPasteKey(event: KeyboardEvent): boolean {
  return event.key === "Paste" || clipboardUse(keyInput(event)) === "paste";
}

/** A key that begins a composition or goes on with it, or brings a character that no key has. */
function isComposed({ isComposing, key }: KeyboardEvent): boolean {
  return isComposing || ["Process", "Dead", "Unidentified", "\0"].includes(key);
}

function isWriting({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  return key === "Enter" ? !altKey : key.length === 1 && !ctrlKey && !altKey && !metaKey;
}

export function keyInput(event: KeyboardEvent): Protocol.Input.DispatchKeyEventRequest {
  return {
    type: event.type === "keyup" ? "keyUp" : "rawKeyDown",
    modifiers: modifiers(event),
    key: event.key,
    code: event.code,
    windowsVirtualKeyCode: event.keyCode,
    location: event.location,
    isKeypad: event.location === KeyboardEvent.DOM_KEY_LOCATION_NUMPAD,
    autoRepeat: event.repeat,
  };
}

/** The engine writes this, and looks for an access key when Alt is held. */
function characterInput(event: KeyboardEvent, text: string): Protocol.Input.DispatchKeyEventRequest {
  return { ...keyInput(event), type: "char", text, unmodifiedText: text };
}

function modifiers({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
}
