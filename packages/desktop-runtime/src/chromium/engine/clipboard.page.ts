/// <reference lib="dom" />
// Uses the clipboard of an engine, in a page of the desktop's own.
import {
  type ClipboardContent,
  copy,
  copyForDesktop,
  dataUrl,
  NOTHING,
  picturesOf,
  textsOf,
} from "../page-world/clipboard.ts";

/** No person copies more, but a page may put any text in the place of what they copy. */
const MAX_COPY_LENGTH = 50_000_000;

/** Leaves nothing behind. */
async function take(data: DataTransfer): Promise<ClipboardContent | null> {
  const [texts, pictures] = [textsOf(data), picturesOf(data)];
  // Also when a page copies at this very moment, it is for the next who looks.
  if (pictures.length === 0 && Object.values(texts).join("") === "") return null;
  copy(NOTHING.texts);
  const content = { texts, pictures: await Promise.all(pictures.map(dataUrl)) };
  return JSON.stringify(content).length > MAX_COPY_LENGTH ? null : content;
}

copyForDesktop();
addEventListener("paste", ({ clipboardData }) => {
  Object.assign(globalThis, { quillmoorCopied: take(clipboardData!) });
});
