/// <reference lib="dom" />
// Fills the clipboard, from a page of the desktop's own.
import { type ClipboardContent, writeClipboardItem } from "../page-world/clipboard.ts";

declare const content: ClipboardContent;

Object.assign(globalThis, { written: writeClipboardItem(content) });
