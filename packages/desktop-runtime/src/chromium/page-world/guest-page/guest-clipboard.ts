/// <reference lib="dom" />
import { type ClipboardContent, copy, picturesIn, textsIn } from "../clipboard.ts";
import { CLIPBOARD_KEYS } from "../clipboard-keys.ts";
import { tellDesktop } from "../line.ts";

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
  /** The last press was one that presses buttons. */
  let hasPressed = false;
  // All before the page's own listeners.
  const hear = <Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => void) =>
    addEventListener(type, (event) => event.isTrusted && listener(event), { capture: true });

  for (const type of ["copy", "cut"] as const) {
    hear(type, () => {
      // Nothing may be selected, or the page forbids it: then the person's clipboard stays as it is.
      copy({ [NOTHING]: "-" });
      tellDesktop("copied", "");
    });
  }
  // A "Copy" button of the page raises no event of its own. What the desktop brings to be pasted follows a key or the middle button.
  navigator.clipboard?.addEventListener("clipboardchange", () => hasPressed && tellDesktop("copied", ""));
  hear("mouseup", ({ button }) => {
    isMiddle = button === 1;
    hasPressed = button === 0;
  });
  hear("keydown", (event) => {
    isMiddle = false;
    hasPressed = ["Enter", " "].includes(event.key);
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
    const texts = textsIn(event.clipboardData);
    if (NOTHING in texts) return;
    void picturesIn(event.clipboardData).then(([picture]) => {
      const content = JSON.stringify({ texts, picture } satisfies ClipboardContent);
      if (content.length <= MAX_COPY_LENGTH) tellDesktop("clipboard", content);
    });
  });
}
