/// <reference lib="dom" />
import { type Picked, type Picker, WRITTEN } from "../guest-page/guest-pickers.ts";

const TYPES = ["color", "date", "datetime-local", "month", "time", "week", ...WRITTEN];

/** Lets the person choose for a field of the guest, in one of ours that stands at its place unseen. */
export class GuestPicker {
  readonly #surface: HTMLElement;
  readonly #keys: HTMLElement;
  readonly #tell: (picked: Picked) => void;
  #pressed = { x: 0, y: 0 };
  #field = document.createElement("input");

  /** `keys` has the focus for the guest. */
  constructor(surface: HTMLElement, keys: HTMLElement, tell: (picked: Picked) => void) {
    this.#surface = surface;
    this.#keys = keys;
    this.#tell = tell;
    // It takes the focus when `show` moves that, and never by Tab.
    surface.tabIndex = -1;
    surface.addEventListener("mousedown", ({ offsetX: x, offsetY: y }) => {
      this.#pressed = { x, y };
    });
  }

  /** Null once the guest's field has lost the focus, or is gone. */
  show(picker: Picker | null): void {
    if (picker === null && this.#field.isConnected && this.#keys.matches(":focus")) {
      // Suggestions stay until the focus moves.
      this.#surface.focus({ preventScroll: true });
      this.#keys.focus({ preventScroll: true });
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
    this.#surface.append(field);
    this.#field = field;
    // The engine would take a place that it hasn't worked out yet for the corner.
    field.getBoundingClientRect();
    try {
      field.showPicker();
    } catch {
      // Nobody has pressed anything just now.
    }
  }
}
