/// <reference lib="dom" />

/** What a clipboard has of a text, by its type: plain, formatted, or in a page's own words. */
type ClipboardTexts = Record<string, string>;

export interface ClipboardContent {
  texts: ClipboardTexts;
  /** As data URLs. Nothing stands for one that can't be read. */
  pictures: string[];
}

/** Given less, a clipboard keeps what it has, perhaps a password. */
export const NOTHING: ClipboardContent = { texts: { "text/plain": "" }, pictures: [] };

export async function contentOf(data: DataTransfer): Promise<ClipboardContent> {
  const [texts, pictures] = [textsOf(data), picturesOf(data)];
  if (Object.keys(texts).length + pictures.length === 0) return NOTHING;
  return { texts, pictures: await Promise.all(pictures.map(dataUrl)) };
}

export function textsOf(data: DataTransfer): ClipboardTexts {
  const types = [...data.items].filter(({ kind }) => kind === "string").map(({ type }) => type);
  return Object.fromEntries(types.map((type) => [type, data.getData(type)]));
}

export function picturesOf(data: DataTransfer): File[] {
  return [...data.files].filter(({ type }) => type.startsWith("image/"));
}

export function dataUrl(file: File): Promise<string> {
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.onloadend = () => resolve((reader.result ?? "") as string);
    reader.readAsDataURL(file);
  });
}

/** Only where the page may copy by itself, and has the focus. A clipboard holds one picture at a time. */
async function writeClipboardItem({ texts, pictures: [picture] }: ClipboardContent): Promise<void> {
  const items: Record<string, Blob> = {};
  for (const type of ["text/plain", "text/html"]) {
    if (texts[type] !== undefined) items[type] = new Blob([texts[type]], { type });
  }
  // A broken picture is none.
  const image = picture === undefined ? null : await png(picture).catch(() => null);
  if (image !== null) items["image/png"] = image;
  else items["text/plain"] ??= new Blob([""], { type: "text/plain" });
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
  Object.assign(globalThis, {
    quillmoorCopy: (content: ClipboardContent) =>
      content.pictures.length > 0 ? writeClipboardItem(content).then(() => true) : copy(content.texts),
  });
}
