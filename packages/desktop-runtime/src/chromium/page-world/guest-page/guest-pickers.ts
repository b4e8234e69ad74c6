/// <reference lib="dom" />
import { tellDesktop } from "../line.ts";
import { onOpened } from "./openings.ts";

/** A field in which the person chooses a date, a time, a colour or one of the texts that it suggests. */
export interface Picker {
  type: string;
  /** Each with what is shown for it. */
  suggested: [shown: string, text: string][];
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

/** Fields that suggest texts while the person writes. */
export const WRITTEN = ["text", "search", "email", "url", "tel", "number"];

/** As many as the engine itself shows. */
const MAX_SUGGESTED = 512;

/** Where a page has opened one unseen, it would take the person's keys. The page that shows this one opens its own instead. */
export function lendPickers(): void {
  let field: HTMLInputElement;
  let pressed = { x: 0, y: 0 };
  const press = ({ clientX: x, clientY: y }: PointerEvent) => {
    pressed = { x, y };
  };
  addEventListener("pointerdown", press, { capture: true });
  const lend = (opened: HTMLInputElement, suggested: Picker["suggested"]) => {
    field = opened;
    const { type, value, min, max, step } = field;
    const { left, top, width, height } = field.getBoundingClientRect();
    const place = { left: left - pressed.x, top: top - pressed.y, width, height };
    tellDesktop("picker", JSON.stringify({ type, suggested, value, min, max, step, ...place } satisfies Picker));
  };
  onOpened("input", (opened) => {
    closeUnseen(opened);
    lend(opened, []);
  });
  // No field is open while it suggests something.
  const suggest = (event: Event) => {
    const [target] = event.composedPath();
    if (!event.isTrusted || !(target instanceof HTMLInputElement) || !WRITTEN.includes(target.type)) return;
    if (target.list !== null && !target.readOnly) lend(target, suggestions(target.list, target.value));
  };
  for (const type of ["click", "input"]) addEventListener(type, suggest, { capture: true });
  // After the page, which may have a use of its own for these keys. In a number, they change that: "input" tells of it.
  addEventListener("keydown", (event) => {
    const [target] = event.composedPath();
    if (!["ArrowDown", "ArrowUp"].includes(event.key) || event.defaultPrevented) return;
    if ((target as HTMLInputElement).type !== "number") suggest(event);
  });
  const end = (event: Event) => event.composedPath()[0] === field && tellDesktop("picker", "null");
  addEventListener("blur", end, { capture: true });
  Object.assign(globalThis, {
    quillmoorPick({ event, value }: Picked): void {
      if (field.value !== value) field.value = value;
      field.dispatchEvent(new Event(event, { bubbles: true, composed: event === "input" }));
    },
  });
}

function suggestions({ options }: HTMLDataListElement, written: string): Picker["suggested"] {
  return [...options]
    .map(({ label, value }): [string, string] => [label, value])
    .filter((option) => option.join("\n").toLowerCase().includes(written.toLowerCase()))
    .slice(0, MAX_SUGGESTED);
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
