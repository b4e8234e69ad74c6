/// <reference lib="dom" />

/** What a clipboard has of a text, by its type: plain, formatted, or in a page's own words. */
export type ClipboardTexts = Record<string, string>;

export function textsIn(data: DataTransfer): ClipboardTexts {
  const types = [...data.items].filter(({ kind }) => kind === "string").map(({ type }) => type);
  return Object.fromEntries(types.map((type) => [type, data.getData(type)]));
}

/** What is being copied by `copy`. */
let copied: ClipboardTexts | null = null;

/** Needs neither the focus nor a permission. False when the engine refuses, as in a password field. */
export function copy(texts: ClipboardTexts): boolean {
  copied = texts;
  try {
    return document.execCommand("copy") && copied === null;
  } finally {
    copied = null;
  }
}

export function copyForDesktop(): void {
  // Here before the page's own listeners, so that none of them changes what the desktop copies.
  addEventListener(
    "copy",
    (event) => {
      if (copied === null) return;
      event.stopImmediatePropagation();
      event.preventDefault();
      for (const [type, text] of Object.entries(copied)) event.clipboardData?.setData(type, text);
      copied = null;
    },
    true,
  );
  Object.assign(globalThis, { quillmoorCopy: copy });
}
