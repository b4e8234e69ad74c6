/*
 * Turns items as they are stored, with large outputs moved to blobs, into what a reader gets.
 * `restoredItem` puts each output back after checking it against its digest. `presentedItem` tries
 * the cheap forms first, a picture by its path or a preview, and reads blobs only when neither
 * applies. Whatever is left out is replaced by a `historyDetail` with the cursor that leads to it.
 */
import { sha256Hex, utf8ByteLength, utf8Decode } from "@quillmoor/encoding/digests";
import { isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { presentationItem } from "./presentation-preview.ts";
import type { ThreadFiles } from "./thread-files.ts";
import { OUTPUT_FIELDS, type OutputBlobRef, type TranscriptItem } from "./turn-projection.ts";

/** A picture that a view can load by itself. */
interface ImageResource {
  readonly path: string;
  readonly width: number;
  readonly height: number;
}

const DIGEST = /^[0-9a-f]{64}$/;
const MAX_TOOL_RESULT_BYTES = 1024;

/** The item as a history shows it. Its details are read with `cursor`. */
export function presentedItem(
  item: TranscriptItem,
  files: ThreadFiles,
  cursor: string,
  showsImages: boolean,
): TranscriptItem {
  const picture = showsImages ? pictureOf(item, cursor) : null;
  // The order matters: a finished command ends at its preview and reads no blob. Only a restored
  // item can be measured by `withoutToolResult`, as its result may have been in a blob.
  return picture ?? presentationItem(item, cursor) ?? withoutToolResult(restoredItem(item, files), cursor);
}

/** The item as its engine wrote it. */
export function restoredItem(item: TranscriptItem, files: ThreadFiles): TranscriptItem {
  const { outputBlobRef, ...restored } = item as TranscriptItem & {
    readonly outputBlobRef?: Readonly<Record<string, OutputBlobRef>>;
  };
  const outputs = Object.entries(outputBlobRef ?? {}).map(([field, reference]) => {
    // The field comes from stored data and is written over the item below, so a name outside the
    // list must not replace, say, its `id`.
    if (!OUTPUT_FIELDS.includes(field)) throw new Error("Invalid transcript blob field");
    return [field, readOutput(reference, files)];
  });
  return { ...restored, ...Object.fromEntries(outputs) };
}

function readOutput({ sha256, encoding }: OutputBlobRef, files: ThreadFiles): unknown {
  // The digest becomes part of a file name, so its form is checked before anything is read.
  if (typeof sha256 !== "string" || !DIGEST.test(sha256)) throw new Error("Invalid transcript blob");
  const bytes = files.readBlob(sha256);
  if (sha256Hex(bytes) !== sha256) throw new Error("Corrupt transcript blob");
  const text = utf8Decode(bytes);
  // Outputs that weren't plain text were stored as JSON and get their structure back here.
  return encoding === "json" ? JSON.parse(text) : text;
}

/** Leads to the generated image itself, in the place of its data. */
function pictureOf(item: TranscriptItem, cursor: string): TranscriptItem | null {
  if (item.type !== "imageGeneration") return null;
  const { outputBlobRef, ...kept } = item as TranscriptItem & {
    readonly outputBlobRef?: { readonly result?: OutputBlobRef };
  };
  const resource = outputBlobRef?.result?.imageResource;
  // Without a valid resource the item falls through to the other forms, and its data is shown as
  // usual.
  if (!isImageResource(resource)) return null;
  const { path, width, height } = resource;
  return { ...kept, result: null, src: path, imageDimensions: { width, height }, historyDetail: { cursor } };
}

/**
 * Both sides and their product are limited: 8192 × 8192 is just allowed, while 32,768 × 32,768 is
 * refused although each side is within its range.
 */
function isImageResource(value: unknown): value is ImageResource {
  return (
    isRecord(value) &&
    value.version === 1 &&
    isText(value.path, { max: 8192, controls: "no NUL, LF or CR" }) &&
    value.path.startsWith("/") &&
    isWholeNumber(value.byteSize, 1, 33_554_432) &&
    typeof value.sha256 === "string" &&
    DIGEST.test(value.sha256) &&
    value.mimeType === "image/png" &&
    isWholeNumber(value.width, 1, 32_768) &&
    isWholeNumber(value.height, 1, 32_768) &&
    value.width * value.height <= 67_108_864
  );
}

/** Leaves out what a finished tool call has answered when it is large, unless an app shows it. */
function withoutToolResult(item: TranscriptItem, cursor: string): TranscriptItem {
  const { result } = item;
  if (item.type !== "mcpToolCall" || item.status === "inProgress" || !isRecord(result)) return item;
  // One of the three fields with a value other than null is enough to keep the result whole.
  if ((item.mcpAppUi ?? item.appContext ?? item.mcpAppResourceUri ?? null) !== null) return item;
  const { content, structuredContent, ...kept } = result;
  if (!Array.isArray(content)) return item;
  // Both parts are measured together, in UTF-8 bytes of their JSON, and exactly 1024 still stays.
  // Beyond that both go, while other fields of the result, such as `isError`, remain.
  if (utf8ByteLength(JSON.stringify([content, structuredContent ?? null])) <= MAX_TOOL_RESULT_BYTES) return item;
  return { ...item, result: { ...kept, content: [] }, historyDetail: { cursor } };
}
