/// <reference lib="dom" />

interface Item {
  text?: string;
  html?: string;
}

/** Lets the desktop copy. It needs neither the focus nor a permission. */
export function copyForDesktop(): void {
  let item: Item | null = null;
  // Here before the page's own listeners, so that none of them changes what the desktop copies.
  addEventListener(
    "copy",
    (event) => {
      if (item === null) return;
      event.stopImmediatePropagation();
      event.preventDefault();
      if (item.text !== undefined) event.clipboardData?.setData("text/plain", item.text);
      if (item.html !== undefined) event.clipboardData?.setData("text/html", item.html);
      item = null;
    },
    true,
  );
  Object.assign(globalThis, {
    quillmoorCopy(wanted: Item): boolean {
      item = wanted;
      try {
        // In a password field, no event comes.
        return document.execCommand("copy") && item === null;
      } finally {
        item = null;
      }
    },
  });
}
