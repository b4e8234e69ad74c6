/// <reference lib="dom" />
import type { Hover, Pasted } from "./guests.ts";
import { onDesktop, tellDesktop } from "./line.ts";

/** What a page needs because it is only a picture: for the person, it is in another window's clipboard and screen. */
export function serveAsGuest(): void {
  reportCopies();
  drawDropdowns();
  endPointerLocks();
  leaveFullScreenByEscape();
  reportHover();
  pasteOnce();
  if (self !== top) return;
  reportFirstPaint();
  followAttention();
  reportEnds();
  takePictures();
}

/** No person copies more, but a page may put any text in the place of what they copy. */
const MAX_COPY_LENGTH = 50_000_000;

/** What is copied goes to the desktop's clipboard: this engine may have one of its own. */
function reportCopies(): void {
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

/**
 * The engine draws the lists and calendars of fields outside the page, where no picture is taken. An unseen calendar would
 * besides take the keys of whoever goes on to write the date.
 */
function drawDropdowns(): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`
    ::-webkit-calendar-picker-indicator { display: none !important; }
    select:not([multiple], [size]), select:not([multiple], [size])::picker(select) { appearance: base-select !important; }
    :where(select:not([multiple], [size])) { align-items: center; align-content: center; }
    /* Beside the text also where the page makes the list a block, and never higher than that. */
    :where(select)::picker-icon { float: inline-end; margin-block: -1lh; }
  `);
  document.adoptedStyleSheets.push(sheet);
}

/** No page may have the pointer for itself, but the engine can't be told so. */
function endPointerLocks(): void {
  const end = (event: Event) => {
    // Whoever hears that a lock has ended may ask for the next one, as some games do without end.
    event.stopImmediatePropagation();
    document.exitPointerLock();
  };
  addEventListener("pointerlockchange", end, { capture: true });
}

/** As in any browser. Here, the engine has no window that would do so. */
function leaveFullScreenByEscape(): void {
  const leave = ({ key }: KeyboardEvent) => {
    if (key === "Escape" && document.fullscreenElement !== null) document.exitFullscreen();
  };
  // Before the page's own listeners, which may keep the key for themselves.
  addEventListener("keydown", leave, { capture: true });
}

function reportFirstPaint(): void {
  // The first is called just before the page is painted, the second after it.
  requestAnimationFrame(() => requestAnimationFrame(() => tellDesktop("painted", "")));
}

const MAX_TITLE_LENGTH = 4096;

/** The engine shows its pointer and the titles of elements to nobody. */
function reportHover(): void {
  const report = (event: MouseEvent) => {
    const [target] = event.composedPath();
    if (!(target instanceof Element)) return;
    const title = target.closest("[title]")?.getAttribute("title") ?? "";
    const look: Hover = { cursor: cursorAt(target, event), title: title.slice(0, MAX_TITLE_LENGTH) };
    tellDesktop("hover", JSON.stringify(look));
  };
  addEventListener("mousemove", report, { capture: true });
}

function cursorAt(target: Element, { clientX: x, clientY: y }: MouseEvent): string {
  const { cursor, resize, userSelect } = getComputedStyle(target);
  const { right, bottom } = target.getBoundingClientRect();
  if (resize !== "none" && right - x < 16 && bottom - y < 16) return "se-resize";
  // Behind pictures stands what takes their place.
  const own = cursor.split(",").at(-1)!.trim();
  if (own !== "auto") return own;
  if ((target as HTMLElement).isContentEditable) return "text";
  const text = document.caretPositionFromPoint(x, y)?.offsetNode;
  if (!(text instanceof Text) || userSelect === "none") return "default";
  const range = document.createRange();
  range.selectNodeContents(text);
  const isOver = [...range.getClientRects()].some(
    (box) => box.left <= x && x <= box.right && box.top <= y && y <= box.bottom,
  );
  return isOver ? "text" : "default";
}

/** A middle click pastes what the person has selected last, and the engine knows only of its own pages. The desktop brings it. */
function pasteOnce(): void {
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

/** The engine's window always has the focus, but pages save what was written once its field has lost it. */
function followAttention(): void {
  let left: Element | null = null;
  addEventListener("pointerdown", () => (left = null), { capture: true });
  onDesktop("attention", (has) => {
    if (has === "true") {
      if (document.activeElement === document.body) (left as HTMLElement | null)?.focus({ preventScroll: true });
      dispatchEvent(new FocusEvent("focus"));
    } else {
      left = document.activeElement;
      (left as HTMLElement | null)?.blur();
      dispatchEvent(new FocusEvent("blur"));
    }
  });
}

/** Past the last element, the engine would begin anew with the first. */
function reportEnds(): void {
  let tab: KeyboardEvent | null = null;
  addEventListener("keydown", (event) => (tab = event.key === "Tab" ? event : null), { capture: true });
  addEventListener("keyup", () => (tab = null), { capture: true });
  addEventListener("blur", (event) => {
    if (event.target === window && event.isTrusted && tab !== null && !document.hasFocus())
      tellDesktop("end", String(tab.shiftKey));
  });
}

function takePictures(): void {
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
