import { encodeBase64 } from "@quillmoor/encoding/digests";
import { NOTE_TEXT } from "../thread-note-store.ts";

/**
 * A note's update that the library merges in a time which grows with the square of its size: one client's letters, and
 * as many of another client, each put before a different one of them.
 */
export function conflictingLetters(count: number): string {
  const size = (number: number): number[] => (number < 128 ? [number] : [128 | (number & 127), ...size(number >> 7)]);
  const row = [4, 1, NOTE_TEXT.length, ...Buffer.from(NOTE_TEXT), ...size(count), ...Buffer.alloc(count, "a")];
  const inserted = Array.from({ length: count }, (_, index) => [0x44, 2, ...size(count - 1 - index), 1, 98]);
  return encodeBase64(Uint8Array.from([2, 1, 2, 0, ...row, ...size(count), 1, 0, ...inserted.flat(), 0]));
}
