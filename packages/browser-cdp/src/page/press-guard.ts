/// <reference lib="dom" />

const PRESS_EVENTS = ["pointerdown", "mousedown", "pointerup", "mouseup", "click"] as const;

/** The press follows at once. Where it was called off instead, the person's own must reach the page. */
const LONGEST_WAIT_MS = 500;

/**
 * Keeps the next press from a page unless it comes to what was meant. Between the last look at an element and the press, a
 * list may have moved on, or used the element for another row. Gives what ends this and tells whether a press was kept back.
 */
export function guardPress(isMeant: (hit: Node) => boolean): () => boolean {
  let isKept: boolean | null = null;
  const hear = (event: Event) => {
    if (!event.isTrusted) return;
    isKept ??= !isMeant(event.composedPath()[0] as Node);
    if (!isKept) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of PRESS_EVENTS) addEventListener(type, hear, { capture: true });
  const end = () => {
    for (const type of PRESS_EVENTS) removeEventListener(type, hear, { capture: true });
    return isKept === true;
  };
  setTimeout(end, LONGEST_WAIT_MS);
  return end;
}
