/// <reference lib="dom" />
// Uses the clipboard of an engine, in a page of the desktop's own.
import { type ClipboardContent, contentOf, copyForDesktop, NOTHING } from "../page-world/clipboard.ts";

/** No person copies more, but a page may put any text in the place of what they copy. */
const MAX_COPY_LENGTH = 50_000_000;

async function read(data: DataTransfer): Promise<ClipboardContent | null> {
  const content = await contentOf(data);
  return NOTHING in content.texts || JSON.stringify(content).length > MAX_COPY_LENGTH ? null : content;
}

copyForDesktop();
addEventListener("paste", ({ clipboardData }) => {
  Object.assign(globalThis, { quillmoorPasted: read(clipboardData!) });
});
