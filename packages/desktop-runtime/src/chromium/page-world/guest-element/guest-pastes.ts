/// <reference lib="dom" />
import { type ClipboardContent, contentOf } from "../clipboard.ts";
import { PASTE_KEY } from "../clipboard-keys.ts";
import { type GuestInput, isPasteKey, keyInput, type Tell } from "./guest-input.ts";

/** What a person pastes. */
export interface Pasted extends ClipboardContent {
  /** When, by `Date.now()`: it may take a while to read a picture. */
  at: number;
}

/** What a person pastes, and the key by which the page's engine is to paste it. */
export interface Paste {
  pasted: Pasted;
  key: GuestInput;
}

export function passOnPastes(field: HTMLElement, tell: Tell): void {
  let key: KeyboardEvent | null = null;
  field.addEventListener("keydown", (event) => {
    key = isPasteKey(event) ? event : null;
  });
  field.addEventListener("paste", (event) => {
    event.preventDefault();
    const { clipboardData } = event;
    if (clipboardData === null) return;
    const at = Date.now();
    // A middle click pastes too.
    const params = key === null ? PASTE_KEY : keyInput(key);
    key = null;
    tell(
      "paste",
      contentOf(clipboardData).then(
        (content): Paste => ({ pasted: { ...content, at }, key: { method: "Input.dispatchKeyEvent", params } }),
      ),
    );
  });
}

/** What takes its time, as a picture that is read, keeps back all that is told after it. */
export function inOrder(tell: Tell): Tell {
  let last: Promise<unknown> | null = null;
  return (what, value) => {
    if (last === null && !(value instanceof Promise)) {
      tell(what, value);
      return;
    }
    const told = Promise.all([value, last]).then(([ready]) => {
      tell(what, ready);
      if (last === told) last = null;
    });
    last = told;
  };
}
