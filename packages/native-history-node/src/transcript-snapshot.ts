import { randomUUID } from "@quillmoor/encoding/digests";
import { dropThread, putMeta, type StoredThread, type TranscriptMeta, type TranscriptSource } from "./stored-thread.ts";
import { type EncodedTurn, encodeTurn, type ImageResources, type TranscriptTurn } from "./turn-projection.ts";
import { storeTurns } from "./turn-writer.ts";

export interface SnapshotResult {
  /** Page cursors survive an increment. */
  readonly kind: "rebuild" | "increment";
  readonly nativeBytes: 0;
}

interface ProjectedTurn {
  readonly turn: TranscriptTurn;
  readonly encoded: EncodedTurn;
}

interface IndexedTurn {
  readonly seq: number;
  readonly turnId: string;
  readonly hash: string;
  readonly status: string;
  readonly length: number;
  readonly lineEnd: number;
}

/** Beyond this many bytes, a turn file is written anew when the lines in use are less than a sixteenth of it. */
const MAX_SPARSE_SIZE = 2 ** 25;

/** Projects the oldest turn first. Nothing changes when one of them can't be projected. */
export function projectTurns(newestFirst: readonly TranscriptTurn[], resources?: ImageResources): ProjectedTurn[] {
  const turns = newestFirst.toReversed().map((turn) => ({ turn, encoded: encodeTurn(turn, resources) }));
  if (new Set(turns.map(({ turn }) => turn.id)).size < turns.length) throw new Error("Native transcript repeated Turn");
  return turns;
}

/** Brings a thread up to date with its whole native transcript: `meta` is what the caller knows of the last time. */
export function storeSnapshot(
  thread: StoredThread,
  turns: readonly ProjectedTurn[],
  source: Omit<TranscriptSource, "epoch">,
  meta: TranscriptMeta | null,
): SnapshotResult {
  const indexed = indexedTurns(thread);
  const isContinued = meta?.total_turns === indexed.length && continues(turns, indexed, thread.files.size);
  const continued = isContinued ? meta : null;
  if (!continued) dropThread(thread);
  const known = continued ? indexed : [];
  const firstNew = (known.at(-1)?.seq ?? -1) + 1;
  storeTurns(thread, (writer) => {
    for (const [position, { turn, encoded }] of turns.entries()) {
      // An unchanged one too: its large outputs may have gone from the disk since.
      writer.put(turn, encoded, known[position]?.seq ?? firstNew + position - known.length);
    }
    putMeta(thread, { ...source, epoch: continued?.epoch ?? randomUUID() });
  });
  thread.files.begin();
  return { kind: continued ? "increment" : "rebuild", nativeBytes: 0 };
}

/**
 * Whether the transcript has only grown since it was indexed. Its last turn may still have been running then. Somebody may
 * have deleted the turn file since, or a power cut shortened it, and then the indexed lines could never be read again. And
 * each look at a long turn that runs appends all of it once more.
 */
function continues(turns: readonly ProjectedTurn[], indexed: readonly IndexedTurn[], turnFileSize: number): boolean {
  if (turns.length < indexed.length) return false;
  const usedSize = indexed.reduce((sum, { length }) => sum + length, 0);
  if (turnFileSize > Math.max(MAX_SPARSE_SIZE, 16 * usedSize)) return false;
  return indexed.every(({ turnId, hash, status, lineEnd }, position) => {
    const { turn, encoded } = turns[position]!;
    const wasRunning = position === indexed.length - 1 && status === "inProgress";
    return turn.id === turnId && (encoded.hash === hash || wasRunning) && lineEnd <= turnFileSize;
  });
}

function indexedTurns({ index, id }: StoredThread): IndexedTurn[] {
  return index
    .sql<IndexedTurn>(`
      SELECT turn_seq AS seq, turn_id AS turnId, content_sha256 AS hash, status,
        byte_length AS length, byte_offset + byte_length AS lineEnd
      FROM quillmoor_turn_offset_index WHERE thread_id = ? ORDER BY turn_seq`)
    .all(id);
}
