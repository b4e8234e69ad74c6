/// <reference lib="dom" />

import { tellDesktop } from "../line.ts";
import { CLOSING_EVENT } from "../page-events.ts";
import { lendClipboard, reportSelections } from "./guest-clipboard.ts";
import { reportDrags } from "./guest-drags.ts";
import { followFocus, keepFieldOfFrame, reportEnds } from "./guest-focus.ts";
import { reportHover } from "./guest-hover.ts";
import { drawLists } from "./guest-lists.ts";
import { turnNumbers } from "./guest-numbers.ts";
import { lendPickers } from "./guest-pickers.ts";
import { reportSteps } from "./guest-steps.ts";
import { reportWriting } from "./guest-writing.ts";
import { reportZoom } from "./guest-zoom.ts";

/** What a page needs because the person sees only its picture: their mouse, keys and clipboard belong to another window. */
export function serveAsGuest(): void {
  lendClipboard();
  reportSelections();
  endPointerLocks();
  reportHover();
  reportWriting();
  drawLists();
  lendPickers();
  turnNumbers();
  leaveFullScreenByEscape();
  reportDrags();
  reportSteps();
  reportZoom();
  addEventListener(CLOSING_EVENT, () => tellDesktop("close"), { capture: true });
  reportVideos();
  if (self !== top) {
    keepFieldOfFrame();
    reportPresses();
    outliveQuestions();
    return;
  }
  reportFirstPaint();
  followFocus();
  reportEnds();
}

/** No page may have the pointer for itself, but the engine can't be told so. */
function endPointerLocks(): void {
  const end = (event: Event) => {
    // Whoever hears that a lock has ended may ask for the next one, as some games do without end.
    event.stopImmediatePropagation();
    document.exitPointerLock();
  };
  addEventListener("pointerlockchange", end, { capture: true });
  // The engine may move a locked pointer without end: on a busy machine, the page then hears of nothing else.
  addEventListener("mousemove", () => document.pointerLockElement && document.exitPointerLock(), { capture: true });
}

/** As in any browser. Here, the engine has no window that would do so. */
function leaveFullScreenByEscape(): void {
  const leave = ({ key }: KeyboardEvent) => {
    if (key === "Escape" && document.fullscreenElement !== null) document.exitFullscreen();
  };
  // Before the page's own listeners, which may keep the key for themselves.
  addEventListener("keydown", leave, { capture: true });
}

/** The engine gives the mouse to whatever is under it, also when something in a frame is held. */
function reportPresses(): void {
  addEventListener("pointerdown", ({ isTrusted }) => isTrusted && tellDesktop("press"), { capture: true });
}

/**
 * The engine crashes when the question of a frame ends later than the frame. One that is listened to has half a second to hear
 * that it goes.
 */
function outliveQuestions(): void {
  addEventListener("pagehide", () => {});
}

/** They tell of their time again and again while they play, and of nothing once they don't. */
function reportVideos(): void {
  const report = ({ target }: Event) => target instanceof HTMLVideoElement && tellDesktop("video");
  addEventListener("timeupdate", report, { capture: true });
}

function reportFirstPaint(): void {
  // The first is called just before the page is painted, the second after it.
  requestAnimationFrame(() => requestAnimationFrame(() => tellDesktop("painted")));
}
