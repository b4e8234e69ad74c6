import { sha256Hex, utf8ByteLength, utf8Decode } from "@quillmoor/encoding/digests";

export interface TranscriptItem {
  readonly [field: string]: unknown;
}

/** One turn of an engine's transcript. All fields that aren't known here are carried along. */
export interface TranscriptTurn {
  readonly id: string;
  readonly items: readonly TranscriptItem[];
  readonly [field: string]: unknown;
}

/** Records of image files, by the JSON text of [turn id, item id]. */
export type ImageResources = Readonly<Record<string, unknown>>;

/** Stands in an item's `outputBlobRef` under the name of the field that was moved out. */
export interface OutputBlobRef {
  readonly sha256: string;
  readonly byteSize: number;
  readonly encoding: "utf8" | "json";
  readonly imageResource?: unknown;
}

export interface OutputBlob {
  readonly hash: string;
  readonly size: number;
  readonly body: Uint8Array;
}

export interface EncodedTurn {
  /** The turn's line, with its line feed. */
  readonly buffer: Uint8Array;
  readonly hash: string;
  /** One for each field that was moved out: some may be equal. */
  readonly blobs: readonly OutputBlob[];
}

/** The fields of an item that may be too large for its turn's line. */
export const OUTPUT_FIELDS = ["aggregatedOutput", "output", "result", "structuredResult", "contentItems", "results"];

const MAX_INLINE_BYTES = 1024;

/** The line that stands for a turn. Large outputs move to blobs and leave their beginnings. */
export function encodeTurn(turn: TranscriptTurn, resources: ImageResources = {}): EncodedTurn {
  if (typeof turn?.id !== "string" || !Array.isArray(turn.items)) throw new Error("Invalid native Turn");
  const blobs: OutputBlob[] = [];
  const items = turn.items.map((item) => projectItem(turn.id, item, resources, blobs));
  const buffer = Buffer.from(`${JSON.stringify({ ...turn, items })}\n`);
  return { buffer, hash: sha256Hex(buffer), blobs };
}

function projectItem(turnId: string, item: TranscriptItem, resources: ImageResources, blobs: OutputBlob[]) {
  const projected: Record<string, unknown> = { ...item };
  delete projected.outputBlobRef;
  const references: Record<string, OutputBlobRef> = {};
  for (const field of OUTPUT_FIELDS) {
    const value = item[field];
    if (value === undefined || value === null) continue;
    const text = typeof value === "string" ? value : JSON.stringify(value);
    if (utf8ByteLength(text) <= MAX_INLINE_BYTES) continue;
    const body = Buffer.from(text);
    const hash = sha256Hex(body);
    blobs.push({ hash, size: body.length, body });
    projected[field] = utf8Decode(body.subarray(0, MAX_INLINE_BYTES));
    const key = JSON.stringify([turnId, item.id]);
    const isPictured = field === "result" && item.type === "imageGeneration" && Object.hasOwn(resources, key);
    references[field] = {
      sha256: hash,
      byteSize: body.length,
      encoding: typeof value === "string" ? "utf8" : "json",
      ...(isPictured && { imageResource: resources[key] }),
    };
  }
  return Object.keys(references).length > 0 ? { ...projected, outputBlobRef: references } : projected;
}
