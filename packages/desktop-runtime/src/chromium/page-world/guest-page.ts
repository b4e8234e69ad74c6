/// <reference lib="dom" />
import { tellDesktop } from "./line.ts";

/** What a page needs because it is only a picture: for the person, it is in another window's clipboard and screen. */
export function serveAsGuest(): void {
  reportCopies();
  drawDropdowns();
  endPointerLocks();
  leaveFullScreenByEscape();
  if (self === top) reportFirstPaint();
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
