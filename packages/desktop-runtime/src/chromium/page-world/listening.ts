/// <reference lib="dom" />
import { LISTENING_EVENT } from "./page-events.ts";

/** A page that writes a document anew takes all listeners from it and its window, also ours. Then this listens again. */
export function keepListening(listen: () => void): void {
  let isListening = false;
  const begin = () => {
    isListening = false;
    dispatchEvent(new Event(LISTENING_EVENT));
    if (isListening) return;
    addEventListener(LISTENING_EVENT, () => {
      isListening = true;
    });
    // In a frame, another document may take over the window of the empty one before it.
    addEventListener("DOMContentLoaded", follow);
    listen();
  };
  const writings = new MutationObserver(begin);
  const follow = () => writings.observe(document, { childList: true });
  begin();
  follow();
}
