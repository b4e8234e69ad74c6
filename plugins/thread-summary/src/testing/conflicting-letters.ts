import { encodeBase64 } from "@quillmoor/encoding/digests";
import { NOTE_TEXT } from "../thread-note-store.ts";

/**
 * A note's update that keeps the library busy for a time which grows with the square of its size: one client's letters,
 * and as many of another client, each put before a different one of them. When the typist is client 2, merging takes so
 * long; when it is client 1, the update merges at once, and only what the library makes of it takes long to load.
 */
export function conflictingLetters(count: number, typist: 1 | 2 = 2): string {
  const size = (number: number): number[] => (number < 128 ? [number] : [128 | (number & 127), ...size(number >> 7)]);
  const row = [4, 1, NOTE_TEXT.length, ...Buffer.from(NOTE_TEXT), ...size(count), ...Buffer.alloc(count, "a")];
  const typed = [1, typist, 0, ...row];
  const places = Array.from({ length: count }, (_, index) => [0x44, typist, ...size(count - 1 - index), 1, 98]);
  const inserted = [...size(count), 3 - typist, 0, ...places.flat()];
  // The library expects the clients in falling order.
  return encodeBase64(Uint8Array.from([2, ...(typist === 2 ? [...typed, ...inserted] : [...inserted, ...typed]), 0]));
}
