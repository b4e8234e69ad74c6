/// <reference lib="dom" />
// Fills the clipboard, from a page of the desktop's own.
import type { ClipboardContent } from "./engine-clipboard.ts";

declare const content: ClipboardContent;

Object.assign(globalThis, { written: write(content) });

async function write({ texts, picture }: ClipboardContent): Promise<void> {
  const items: Record<string, Blob> = {};
  for (const type of ["text/plain", "text/html"]) {
    if (texts[type] !== undefined) items[type] = new Blob([texts[type]], { type });
  }
  if (picture !== undefined) items["image/png"] = await png(picture);
  await navigator.clipboard.write([new ClipboardItem(items)]);
}

/** A clipboard takes pictures of no other kind. */
async function png(picture: string): Promise<Blob> {
  const image = new Image();
  image.src = picture;
  await image.decode();
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
  canvas.getContext("2d")!.drawImage(image, 0, 0);
  return canvas.convertToBlob({ type: "image/png" });
}
