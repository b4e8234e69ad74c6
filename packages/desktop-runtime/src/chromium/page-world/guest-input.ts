/// <reference lib="dom" />
import type { Protocol } from "devtools-protocol";

const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
const MOUSE_TYPES: Record<string, Protocol.Input.DispatchMouseEventRequest["type"]> = {
  mousedown: "mousePressed",
  mouseup: "mouseReleased",
};

/** What the person does over a guest, as the guest's engine wants to hear it. */
export function pointerInput(event: MouseEvent): Protocol.Input.DispatchMouseEventRequest {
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
  };
}

export function wheelInput(event: WheelEvent): Protocol.Input.DispatchMouseEventRequest {
  const { offsetX: x, offsetY: y, deltaX, deltaY } = event;
  return { type: "mouseWheel", x, y, deltaX, deltaY, modifiers: modifiers(event) };
}

/** Null for a key that begins a composition, pastes, or brings a character that no key has. */
export function keyInput(event: KeyboardEvent): Protocol.Input.DispatchKeyEventRequest | null {
  const { key, code, ctrlKey, altKey, metaKey, shiftKey } = event;
  if (event.isComposing || ["Process", "Dead", "Unidentified", "\0"].includes(key)) return null;
  const pastes = (ctrlKey && !altKey && key.toLowerCase() === "v") || (shiftKey && !ctrlKey && key === "Insert");
  if (event.type === "keydown" && pastes) return null;
  const text = key === "Enter" ? "\r" : key.length === 1 && !ctrlKey && !metaKey ? key : "";
  return {
    type: event.type === "keyup" ? "keyUp" : text === "" ? "rawKeyDown" : "keyDown",
    modifiers: modifiers(event),
    key,
    code,
    ...(text === "" || event.type === "keyup" ? {} : { text }),
    windowsVirtualKeyCode: event.keyCode,
    location: event.location,
    isKeypad: event.location === KeyboardEvent.DOM_KEY_LOCATION_NUMPAD,
    autoRepeat: event.repeat,
  };
}

function modifiers({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
}
