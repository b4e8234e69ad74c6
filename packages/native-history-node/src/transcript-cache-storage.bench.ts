// A page of 50 turns of 13 KB, held against reading, hashing and parsing the same lines; and storing 2,000 such turns,
// held against writing them as JSON, hashing and appending them.
import { appendFileSync, closeSync, mkdtempSync, openSync, readSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sha256Hex } from "@quillmoor/encoding/digests";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { TranscriptCacheStorage } from "./transcript-cache-storage.ts";
import type { TranscriptTurn } from "./turn-projection.ts";

const TURNS = 2000;
const PAGE = 50;
/**
 * Built with the oldest first and then reversed, as `snapshot` takes the newest turn first.
 */
const newestFirst = Array.from({ length: TURNS }, (_, index): TranscriptTurn => {
  const item = (at: number) => ({ id: `${index}-${at}`, type: "agentMessage", text: `${index} `.padEnd(1000, "x") });
  return { id: `turn-${index}`, status: "completed", items: Array.from({ length: 12 }, (_, at) => item(at)) };
}).reverse();
const source = { position: 0, identity: "1:2", path: "/transcript" };

const directory = mkdtempSync(join(tmpdir(), "quillmoor-transcripts-"));
try {
  const storage = new TranscriptCacheStorage(directory, 1);
  // Without a record and with a rebuild asked for, each run stores all the turns; otherwise later
  // runs would find nothing new and measure hardly any writing.
  const store = () => storage.snapshot("thread", newestFirst, source, "watermark", null, true);
  const plainFile = join(directory, "plain.jsonl");
  const storePlainly = () => {
    // The file is opened for appending, so the lines of an earlier run have to go first.
    rmSync(plainFile, { force: true });
    const handle = openSync(plainFile, "a");
    for (const turn of newestFirst) {
      const line = Buffer.from(`${JSON.stringify(turn)}\n`);
      // The digest is thrown away: only the time it takes belongs in the comparison.
      sha256Hex(line);
      appendFileSync(handle, line);
    }
    closeSync(handle);
  };
  // Has to come before the reads, which need the stored thread and the plain file that it leaves.
  await reportComparedTimes(`storing ${TURNS} turns`, store, storePlainly, "writing, hashing and appending them", 2);

  // One more for the line break. The text is plain ASCII, so a string's length is also its length
  // in bytes.
  const lengths = newestFirst.slice(0, PAGE).map((turn) => JSON.stringify(turn).length + 1);
  const readPlainly = () => {
    const handle = openSync(plainFile, "r");
    // The plain file starts with the newest turn, so the lines of the newest page lie one after
    // the other from its beginning.
    let offset = 0;
    const turns = lengths.map((length) => {
      const line = Buffer.allocUnsafe(length);
      readSync(handle, line, 0, length, offset);
      offset += length;
      sha256Hex(line);
      return JSON.parse(line.toString());
    });
    closeSync(handle);
    return turns;
  };
  // Messages have no shorter form in this view, so the page carries the same text as the plain
  // lines.
  const read = () => storage.readPage("thread", null, PAGE, "presentation", "desc");
  await reportComparedTimes(`a page of ${PAGE} turns`, read, readPlainly, "reading, hashing and parsing them", 1.5);
  storage.close();
} finally {
  rmSync(directory, { recursive: true });
}
