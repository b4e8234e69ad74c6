/// <reference lib="dom" />
import { PASTE_KEY } from "../clipboard-keys.ts";
import { tellDesktop } from "../line.ts";
import { COPIED_EVENT } from "../page-events.ts";

const MAX_SELECTION_LENGTH = 50_000_000;

/** What is copied in the page is in the engine's clipboard, just as any browser would have it. The desktop takes it from there. */
export function lendClipboard(): void {
  let isMiddle = false;
  /** What was copied last. A page that goes on copying is heard once for each time that the desktop has taken something. */
  let last: "taken" | "told" | "outdated" = "taken";
  const tell = () => {
    last = "told";
    tellDesktop("copied");
  };
  const hearCopy = () => {
    if (last === "taken") tell();
    else last = "outdated";
  };
  Object.assign(globalThis, {
    quillmoorTaken(): void {
      if (last === "outdated") tell();
      else last = "taken";
    },
  });
  for (const type of ["copy", "cut"] as const) hear(type, hearCopy);
  addEventListener(COPIED_EVENT, hearCopy, { capture: true });
  hear("mouseup", ({ button }) => {
    isMiddle = button === 1;
  });
  hear("keydown", (event) => {
    isMiddle = false;
    if (event.keyCode === PASTE_KEY.windowsVirtualKeyCode) event.stopImmediatePropagation();
  });
  hear("paste", (event) => {
    // A middle click pastes what the person has selected last. The engine knows nothing of that: the desktop brings it.
    if (!isMiddle) return;
    event.stopImmediatePropagation();
    event.preventDefault();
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
    if (isSelecting && isNew && /[^•]/.test(text) && text.length <= MAX_SELECTION_LENGTH) tellDesktop("selected", text);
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
