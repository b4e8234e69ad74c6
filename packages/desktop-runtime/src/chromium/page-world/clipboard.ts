/// <reference lib="dom" />

/** What a clipboard has of a text, by its type: plain, formatted, or in a page's own words. */
export type ClipboardTexts = Record<string, string>;

export function textsIn(data: DataTransfer): ClipboardTexts {
  const types = [...data.items].filter(({ kind }) => kind === "string").map(({ type }) => type);
  return Object.fromEntries(types.map((type) => [type, data.getData(type)]));
}

/** Lets the desktop copy. It needs neither the focus nor a permission. */
export function copyForDesktop(): void {
  let texts: ClipboardTexts | null = null;
  // Here before the page's own listeners, so that none of them changes what the desktop copies.
  addEventListener(
    "copy",
    (event) => {
      if (texts === null) return;
      event.stopImmediatePropagation();
      event.preventDefault();
      for (const [type, text] of Object.entries(texts)) event.clipboardData?.setData(type, text);
      texts = null;
    },
    true,
  );
  Object.assign(globalThis, {
    quillmoorCopy(wanted: ClipboardTexts): boolean {
      texts = wanted;
      try {
        // In a password field, no event comes.
        return document.execCommand("copy") && texts === null;
      } finally {
        texts = null;
      }
    },
  });
}
