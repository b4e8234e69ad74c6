/// <reference lib="dom" />
// The page world: the runtime's own script in each page. It runs before the page's code, in a world that the page can't reach.

import { listenToPage } from "./bridge.ts";
import { copyForDesktop } from "./clipboard.ts";
import { askBeforeClosing } from "./closing.ts";
import { showDialogs } from "./dialogs.ts";
import { showGuests } from "./guest-element/guests.ts";
import { serveAsGuest } from "./guest-page/guest-page.ts";
import { hearDesktop, onDesktop, tellDesktop } from "./line.ts";
import { keepListening } from "./listening.ts";
import { MAY_EVENT, PERMISSION_EVENT } from "./page-events.ts";

export interface PageWorldOptions {
  /** The page of a window, whose close button asks the desktop. */
  window: boolean;
  bridge: boolean;
  /** A page that is drawn into another one. */
  guest: boolean;
}

// A page may make its texts of any length, and change them all the time.
const MAX_TITLE_LENGTH = 4096;
/** More than the page's side of this needs. */
const MAX_PERMISSION_LENGTH = 1000;
/** The engine itself goes to no longer address. */
const MAX_ADDRESS_LENGTH = 2 * 1024 * 1024;

declare const quillmoorPageWorld: PageWorldOptions;

if (self === top) {
  tellDesktop("hello", location.href);
  hearDesktop();
  holdBackOtherAddresses();
  showDialogs();
  if (quillmoorPageWorld.window) askBeforeClosing();
  if (quillmoorPageWorld.bridge) {
    listenToPage();
    showGuests();
  }
}
keepListening(() => {
  copyForDesktop();
  if (self === top) {
    reportLook();
    if (location.href !== "about:blank") reportTitle();
    carryPermissions();
  }
  if (quillmoorPageWorld.guest) serveAsGuest();
});

function reportLook(): void {
  const report = () => {
    const look = [document.hasFocus(), !document.hidden, innerWidth, innerHeight];
    tellDesktop("look", look.map(Number).join(" "));
  };
  for (const event of ["focus", "blur", "resize"]) addEventListener(event, report);
  document.addEventListener("visibilitychange", report);
  report();
}

/** The engine tells nobody when a title changes. */
function reportTitle(): void {
  let known: string | undefined;
  const report = () => {
    // An element of that name takes the title's place.
    if (typeof document.title !== "string") return;
    const title = document.title.slice(0, MAX_TITLE_LENGTH);
    if (title === known) return;
    known = title;
    tellDesktop("title", title);
  };
  const observer = new MutationObserver(report);
  const follow = () => {
    report();
    observer.observe(document.head ?? document, { childList: true, subtree: true, characterData: true });
  };
  if (document.readyState === "loading") {
    // The title is there with the first frame. The page's scripts may keep it loading long after that.
    requestAnimationFrame(follow);
    document.addEventListener("DOMContentLoaded", follow);
  } else {
    follow();
  }
  onDesktop("title", (title) => {
    document.title = title;
  });
}

function carryPermissions(): void {
  addEventListener(PERMISSION_EVENT, (event) => {
    const { data } = event as MessageEvent<unknown>;
    if (typeof data === "string" && data.length <= MAX_PERMISSION_LENGTH) tellDesktop("permission", data);
  });
  onDesktop("permission", (id) => dispatchEvent(new MessageEvent(MAY_EVENT, { data: id })));
}

/** The engine asks the desktop about web addresses; about all others, nobody does. */
function holdBackOtherAddresses(): void {
  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || /^https?:/.test(url) || !event.cancelable || event.navigationType === "traverse") return;
    // The page stays where it is.
    if (event.downloadRequest !== null) return;
    event.preventDefault();
    if (url.length <= MAX_ADDRESS_LENGTH) tellDesktop("leave", url);
  });
}
