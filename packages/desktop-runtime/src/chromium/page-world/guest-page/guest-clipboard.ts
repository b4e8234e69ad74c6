/// <reference lib="dom" />
import { contentOf, copy } from "../clipboard.ts";
import { CLIPBOARD_KEYS } from "../clipboard-keys.ts";
import { tellDesktop } from "../line.ts";
import { COPIED_EVENT } from "../page-events.ts";

/** No person copies more, but a page may put any text in the place of what they copy. */
const MAX_COPY_LENGTH = 50_000_000;

/** In the clipboard while nothing was copied since the last copy began. */
const NOTHING = "application/x-quillmoor-nothing";

/**
 * The engine has a clipboard of its own. What is copied in the page is in there, just as any browser would have it; with a key
 * that only we hear, the desktop lets us read it.
 */
export function lendClipboard(): void {
  let key = 0;
  let isMiddle = false;
  /** The desktop is still to read what was copied last. */
  let isUnread = false;
  const tellCopied = () => {
    isUnread = true;
    tellDesktop("copied", "");
  };

  for (const type of ["copy", "cut"] as const) {
    hear(type, () => {
      // Nothing may be selected, or the page forbids it: then the person has what they have copied before.
      if (!isUnread) copy({ [NOTHING]: "-" });
      tellCopied();
    });
  }
  addEventListener(COPIED_EVENT, tellCopied, { capture: true });
  hear("mouseup", ({ button }) => {
    isMiddle = button === 1;
  });
  hear("keydown", (event) => {
    isMiddle = false;
    key = event.keyCode;
    if (Object.values(CLIPBOARD_KEYS).includes(key)) event.stopImmediatePropagation();
  });
  hear("paste", (event) => {
    const isRead = key === CLIPBOARD_KEYS.read;
    // A middle click pastes what the person has selected last. The engine knows only of its own pages: the desktop brings it.
    if (!isRead && !isMiddle) return;
    event.stopImmediatePropagation();
    event.preventDefault();
    if (!isRead || event.clipboardData === null) return;
    isUnread = false;
    void contentOf(event.clipboardData).then((copied) => {
      const content = JSON.stringify(copied);
      if (!(NOTHING in copied.texts) && content.length <= MAX_COPY_LENGTH) tellDesktop("clipboard", content);
    });
  });
}

/** Tells what the person selects, by mouse or by keys. What a page selects by itself is none of theirs. */
export function reportSelections(): void {
  /** The last press selects, if there is something to select. */
  let isSelecting = false;
  let last = "";
  const look = () => {
    const text = String(getSelection());
    const isNew = text !== last;
    last = text;
    // A password is nothing but dots here.
    if (isSelecting && isNew && /[^•]/.test(text) && text.length <= MAX_COPY_LENGTH) tellDesktop("selected", text);
  };
  // After what the engine and the page do with it.
  const lookSoon = () => setTimeout(look);
  hear("mousedown", ({ detail, shiftKey }) => {
    isSelecting = detail > 1 || shiftKey;
  });
  hear("mousemove", ({ buttons }) => {
    isSelecting ||= buttons === 1;
  });
  hear("mouseup", lookSoon);
  hear("keydown", ({ key, ctrlKey, shiftKey }) => {
    // To ask what is selected takes its time where that is long.
    isSelecting = (shiftKey && /^(Arrow|Home|End|Page)/.test(key)) || (ctrlKey && key.toLowerCase() === "a");
    if (isSelecting) lookSoon();
  });
}

/** Before the page's own listeners. */
function hear<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => void): void {
  addEventListener(type, (event) => event.isTrusted && listener(event), { capture: true });
}
