/// <reference lib="dom" />
import type { Pasted } from "./guest-pastes.ts";
import { tellDesktop } from "./line.ts";

/** No person copies more, but a page may put any text in the place of what they copy. */
const MAX_COPY_LENGTH = 50_000_000;

/** What is copied goes to the desktop's clipboard: this engine may have one of its own. */
export function reportCopies(): void {
  for (const type of ["copy", "cut"] as const) {
    // After the page's own listeners, which may put something else into the event.
    addEventListener(type, (event) => {
      // A script may raise one too, without anybody's wish to copy.
      if (!event.isTrusted) return;
      const own = event.clipboardData;
      const text = event.defaultPrevented ? (own?.getData("text/plain") ?? "") : selectedText();
      const html = event.defaultPrevented ? (own?.getData("text/html") ?? "") : selectedHtml();
      const { length } = text + html;
      if (length === 0 || length > MAX_COPY_LENGTH) return;
      tellDesktop("copied", JSON.stringify(html === "" ? { text } : { text, html }));
    });
  }
}

function selectedText(): string {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    return field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  }
  return String(getSelection());
}

function selectedHtml(): string {
  const selection = getSelection();
  if (selection === null || selection.isCollapsed || selection.rangeCount === 0) return "";
  const part = document.createElement("div");
  part.append(selection.getRangeAt(0).cloneContents());
  return part.innerHTML;
}

/** A middle click pastes what the person has selected last, and the engine knows only of its own pages. The desktop brings it. */
export function refuseMiddlePastes(): void {
  let isMiddle = false;
  addEventListener("mouseup", ({ button }) => (isMiddle = button === 1), { capture: true });
  addEventListener("keydown", () => (isMiddle = false), { capture: true });
  const refuse = (event: Event) => {
    if (!isMiddle || !event.isTrusted) return;
    event.stopImmediatePropagation();
    event.preventDefault();
  };
  addEventListener("paste", refuse, { capture: true });
}

export function takePictures(): void {
  const paste = ({ text, html, pictures }: Pasted): boolean => {
    const data = new DataTransfer();
    if (text !== "") data.setData("text/plain", text);
    if (html !== "") data.setData("text/html", html);
    for (const picture of pictures) {
      const [, type = "", content = ""] = /^data:(.*);base64,(.*)$/.exec(picture) ?? [];
      const bytes = Uint8Array.from(atob(content), (character) => character.charCodeAt(0));
      data.items.add(new File([bytes], `image.${type.split("/")[1]}`, { type }));
    }
    const event = new ClipboardEvent("paste", { clipboardData: data, bubbles: true, cancelable: true, composed: true });
    if (!(document.activeElement ?? document.body).dispatchEvent(event)) return true;
    return text + html === "" && document.execCommand("insertImage", false, pictures[0]);
  };
  Object.assign(globalThis, { quillmoorPaste: paste });
}
