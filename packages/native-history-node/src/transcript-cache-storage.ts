import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ManagedDatabaseOutcome } from "@quillmoor/sqlite-node/open";
import {
  dropThread,
  findTurn,
  lastSequence,
  putMeta,
  readMeta,
  type StoredThread,
  type TranscriptMeta,
} from "./stored-thread.ts";
import { ThreadFiles } from "./thread-files.ts";
import { TranscriptIndex } from "./transcript-index.ts";
import { readPage, type TranscriptPage } from "./transcript-page.ts";
import { projectTurns, type SnapshotResult, storeSnapshot } from "./transcript-snapshot.ts";
import { encodeTurn, type ImageResources, type TranscriptTurn } from "./turn-projection.ts";
import { storeTurns } from "./turn-writer.ts";

/**
 * The histories of threads in a form that is read page by page. All of it reflects engines' own transcripts: it may be
 * deleted at any time and is built anew from them.
 */
export class TranscriptCacheStorage {
  readonly #index: TranscriptIndex;
  readonly #schema: number;
  readonly #now: () => number;

  constructor(directory: string, schema: number, now: () => number = Date.now) {
    this.#index = new TranscriptIndex(join(directory, "cache"));
    this.#schema = schema;
    this.#now = now;
  }

  /** Of the last opening of the index; null while no operation has needed it. */
  get outcome(): ManagedDatabaseOutcome | null {
    return this.#index.outcome;
  }

  drop(threadId: string): void {
    this.#use(threadId, dropThread);
  }

  meta(threadId: string): TranscriptMeta | undefined {
    return this.#use(threadId, readMeta);
  }

  turn(threadId: string, turnId: string): { turn_seq: number } | undefined {
    return this.#use(threadId, (thread) => findTurn(thread, turnId));
  }

  maximum(threadId: string): { seq: number | null } {
    return this.#use(threadId, lastSequence);
  }

  exists(threadId: string): boolean {
    return existsSync(this.#files(threadId).turns);
  }

  /** Stores each turn at the place that is named for it. */
  batch(threadId: string, entries: readonly { turn: TranscriptTurn; seq: number }[], resources?: ImageResources): void {
    this.#use(threadId, (thread) =>
      storeTurns(thread, (writer) => {
        for (const { turn, seq } of entries) writer.put(turn, encodeTurn(turn, resources), seq);
      }),
    );
  }

  /** Stores known turns at their places, and new ones from `firstNew` on. */
  append(threadId: string, turns: readonly TranscriptTurn[], firstNew: number, resources?: ImageResources): void {
    this.#use(threadId, (thread) =>
      storeTurns(thread, (writer) => {
        let next = firstNew;
        for (const turn of turns) {
          const encoded = encodeTurn(turn, resources);
          writer.put(turn, encoded, findTurn(thread, turn.id)?.turn_seq ?? next++);
        }
      }),
    );
  }

  /** Stores turns again that are known already. */
  hydrate(threadId: string, turns: readonly TranscriptTurn[], resources?: ImageResources): void {
    this.#use(threadId, (thread) =>
      storeTurns(thread, (writer) => {
        for (const turn of turns) {
          const known = findTurn(thread, turn.id);
          if (!known) throw new Error("Transcript Turn disappeared during hydration");
          writer.put(turn, encodeTurn(turn, resources), known.turn_seq);
        }
      }),
    );
  }

  /** Notes what the stored turns reflect, which makes them readable. */
  finish(
    threadId: string,
    watermark: string,
    sourceCursor: number,
    sourceIdentity: string,
    sourcePath: string,
    epoch: string,
  ): void {
    this.#use(threadId, (thread) => {
      thread.files.begin();
      putMeta(thread, {
        projection_schema_version: this.#schema,
        native_watermark: watermark,
        source_cursor: sourceCursor,
        source_identity: sourceIdentity,
        source_path: sourcePath,
        epoch,
      });
    });
  }

  /** Stores a whole transcript, given with its newest turn first. `meta` is what the caller knows of the last time. */
  snapshot(
    threadId: string,
    turns: readonly TranscriptTurn[],
    source: { readonly position: number; readonly identity: string; readonly path: string },
    watermark: string,
    meta: TranscriptMeta | null | undefined,
    rebuild: boolean,
    resources?: ImageResources,
  ): SnapshotResult {
    return this.#use(threadId, (thread) => {
      const reflected = {
        projection_schema_version: this.#schema,
        native_watermark: watermark,
        source_cursor: source.position,
        source_identity: source.identity,
        source_path: source.path,
      };
      return storeSnapshot(thread, projectTurns(turns, resources), reflected, rebuild ? null : (meta ?? null));
    });
  }

  /** The view is "notLoaded", "text", "presentation" or any other for full items; the direction "asc" or "desc". */
  readPage(
    threadId: string,
    cursor: string | null,
    limit: number,
    view: string,
    direction: string,
    itemId?: string | null,
    showsImages = false,
    turnId?: string | null,
  ): TranscriptPage {
    return this.#use(threadId, (thread) =>
      readPage(thread, {
        cursor: cursor ?? null,
        limit,
        view,
        direction,
        itemId: itemId ?? null,
        showsImages,
        turnId: turnId ?? null,
      }),
    );
  }

  close(): void {
    this.#index.close();
  }

  #use<Result>(threadId: string, operation: (thread: StoredThread) => Result): Result {
    return this.#index.use((index) => operation({ id: threadId, index, files: this.#files(threadId), now: this.#now }));
  }

  #files(threadId: string): ThreadFiles {
    return new ThreadFiles(this.#index.transcripts, threadId);
  }
}
