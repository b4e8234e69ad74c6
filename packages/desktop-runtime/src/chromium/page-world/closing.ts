/// <reference lib="dom" />

const LEAVING_MS = 1000;

/** Lets the close button ask the desktop. Leaving for another document raises the same event, and asks nobody. */
export function askBeforeClosing(): void {
  let leaving: ReturnType<typeof setTimeout> | undefined;
  const leave = (time: number) => {
    clearTimeout(leaving);
    leaving = setTimeout(() => {
      leaving = undefined;
    }, time);
  };
  addEventListener("beforeunload", (event) => {
    if (leaving === undefined) event.preventDefault();
  });
  // The page's own steps raise it in the same turn; those of the desktop a moment after it has said so.
  navigation.addEventListener("navigate", () => leave(0));
  Object.assign(globalThis, { quillmoorLeave: () => leave(LEAVING_MS) });
}
