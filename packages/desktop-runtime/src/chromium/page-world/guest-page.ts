/// <reference lib="dom" />
import { lendClipboard } from "./guest-clipboard.ts";
import { followFocus, keepFieldOfFrame, reportEnds } from "./guest-focus.ts";
import { reportHover } from "./guest-hover.ts";
import { tellDesktop } from "./line.ts";

/** What a page needs because it is only a picture: for the person, it is in another window's clipboard and screen. */
export function serveAsGuest(): void {
  lendClipboard();
  drawDropdowns();
  endPointerLocks();
  leaveFullScreenByEscape();
  reportHover();
  if (self !== top) {
    keepFieldOfFrame();
    return;
  }
  reportFirstPaint();
  followFocus();
  reportEnds();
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
