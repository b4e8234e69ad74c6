/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";
import { onOpened } from "./openings.ts";

/** A field in which the person chooses a date, a time or a colour. */
export interface Picker {
  type: string;
  value: string;
  min: string;
  max: string;
  step: string;
  /** Seen from where the person has pressed last: a frame doesn't know its own place. */
  left: number;
  top: number;
  width: number;
  height: number;
}

/** What the person has done there. */
export interface Picked {
  event: "input" | "change";
  value: string;
}

/** Where a page has opened one unseen, it would take the person's keys. The page that shows this one opens its own instead. */
export function lendPickers(): void {
  let field: HTMLInputElement;
  let pressed = { x: 0, y: 0 };
  const press = ({ clientX: x, clientY: y }: PointerEvent) => {
    pressed = { x, y };
  };
  addEventListener("pointerdown", press, { capture: true });
  onOpened("input", (opened) => {
    field = opened;
    const { type, value, min, max, step } = field;
    const { left, top, width, height } = field.getBoundingClientRect();
    const place = { left: left - pressed.x, top: top - pressed.y, width, height };
    closeUnseen(field);
    tellDesktop("picker", JSON.stringify({ type, value, min, max, step, ...place } satisfies Picker));
  });
  Object.assign(globalThis, {
    quillmoorPick({ event, value }: Picked): void {
      if (field.value !== value) field.value = value;
      field.dispatchEvent(new Event(event, { bubbles: true, composed: event === "input" }));
    },
  });
}

/** A field of another kind of box is laid out anew: it loses what it has opened, and nothing else. */
function closeUnseen(field: HTMLInputElement): void {
  const sheet = new CSSStyleSheet();
  // Without the second rule, the engine would keep the field as it is now.
  sheet.replaceSync("input:open { display: flow-root !important } input { --quillmoor-closed: 1 }");
  const { adoptedStyleSheets } = field.getRootNode() as Document | ShadowRoot;
  adoptedStyleSheets.push(sheet);
  field.getBoundingClientRect();
  adoptedStyleSheets.pop();
}
