/// <reference lib="dom" />
import { type Picked, type Picker, WRITTEN } from "../guest-page/guest-pickers.ts";

const TYPES = ["color", "date", "datetime-local", "month", "time", "week", ...WRITTEN];

/** Lets the person choose for a field of the guest, in one of ours that stands at its place unseen. */
export class GuestPicker {
  readonly #surface: HTMLElement;
  readonly #tell: (picked: Picked) => void;
  #pressed = { x: 0, y: 0 };
  #field = document.createElement("input");

  constructor(surface: HTMLElement, tell: (picked: Picked) => void) {
    this.#surface = surface;
    this.#tell = tell;
    surface.addEventListener("mousedown", ({ offsetX: x, offsetY: y }) => {
      this.#pressed = { x, y };
    });
  }

  /** Null once the guest's field is gone. */
  show(picker: Picker | null): void {
    if (picker === null && this.#field.list !== null) {
      // Suggestions stay until there are none.
      this.#field.list.replaceChildren();
      this.#open();
    }
    this.#field.remove();
    // The guest may say anything.
    if (picker === null || !TYPES.includes(picker.type)) return;
    const { type, suggested, value, min, max, step, left, top, width, height } = picker;
    const field = document.createElement("input");
    Object.assign(field, { type, min, max, step, value, tabIndex: -1 });
    const { x, y } = this.#pressed;
    const place = { left: `${x + left}px`, top: `${y + top}px`, width: `${width}px`, height: `${height}px` };
    Object.assign(field.style, place);
    for (const event of ["input", "change"] as const) {
      field.addEventListener(event, () => this.#tell({ event, value: field.value }));
    }
    const list = document.createElement("datalist");
    list.id = "suggested";
    list.append(...suggested.map((option) => new Option(...option)));
    // Colours and dates would be chosen from the list alone.
    if (WRITTEN.includes(type)) field.setAttribute("list", list.id);
    field.append(list);
    // Last: whoever comes back to the guest gets the focus into the first one there.
    this.#surface.parentNode!.append(field);
    this.#field = field;
    this.#open();
  }

  #open(): void {
    // The engine would take a place that it hasn't worked out yet for the corner.
    this.#field.getBoundingClientRect();
    try {
      this.#field.showPicker();
    } catch {
      // Nobody has pressed anything just now.
    }
  }
}
