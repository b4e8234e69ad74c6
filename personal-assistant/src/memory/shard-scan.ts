/*
 * Turns the files of one shard into rows, tombstones and refresh times. The Markdown lines decide
 * which facts exist; the record file adds keys, revisions and evidence to them, and marker files
 * tell their origin. A record that no line accounts for becomes a deleted row. Reads go through
 * the `ScanReader`, which keeps each text so that a later scan can be compared with it. Malformed
 * metadata throws rather than being skipped, so a damaged shard yields no partial result.
 */
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { digest } from "../values.ts";
import { shardDocuments } from "./document-path.ts";
import { markerFolder, markerName, recordsPath, refreshPath, tombstoneFolder } from "./dreaming-paths.ts";
import { day, type FactLine, midnight, parseFactLine } from "./fact-line.ts";
import { isWholeKey, memoryKey } from "./memory-keys.ts";
import {
  MEMORY_KINDS,
  type MemoryFactRow,
  type MemoryKind,
  type MemoryOrigin,
  type MemoryRecord,
  type MemoryRefresh,
  type MemoryScope,
  type MemoryTombstone,
} from "./memory-rows.ts";
import type { ScanReader } from "./scan-reader.ts";

/**
 * Exactly this many records still pass; one more makes the whole shard unreadable.
 */
const MAX_RECORDS = 10_000;
const MAX_EVIDENCE = 32;
/**
 * Typed as unknown so that `includes` takes an unchecked value, while `satisfies` still holds the
 * entries to real origins.
 */
const ORIGINS: readonly unknown[] = ["explicit", "automatic", "legacy"] satisfies MemoryOrigin[];

/** The facts that one agent keeps for one scope. */
export interface Shard {
  readonly scope: MemoryScope;
  readonly projectId: string | null;
  readonly agentId: string;
  readonly agentName: string;
  /**
   * Prefix of the paths of the documents, markers and metadata that belong to the shard.
   */
  readonly directory: string;
}

/**
 * `rows` holds deleted facts as well as present ones, but only for the agent's own shard; for
 * another agent's, the other two lists are empty.
 */
export interface ShardContent {
  readonly rows: readonly MemoryFactRow[];
  readonly tombstones: readonly MemoryTombstone[];
  readonly refreshes: readonly MemoryRefresh[];
}

/** Of another agent's shard only the facts that are there now, under keys that no shard has. */
export function readShard(reader: ScanReader, shard: Shard): ShardContent {
  // Comes before the facts, whose keys and revisions depend on it. Another agent's records are
  // checked just as strictly.
  const records = readRecords(reader, shard);
  const facts = readFacts(reader, shard, records);
  if (shard.agentId !== reader.files.agentId) {
    return { rows: facts.map((row) => ({ ...row, key: sharedKey(row) })), tombstones: [], refreshes: [] };
  }
  // Compared by key, not by content: a record counts as gone only if no present fact goes by its
  // key.
  const keys = new Set(facts.map(({ key }) => key));
  const gone = records.filter(({ key }) => !keys.has(key)).map((record) => deletedRow(shard, record));
  return {
    rows: [...facts, ...gone],
    tombstones: readTombstones(reader, shard),
    refreshes: readRefresh(reader, shard),
  };
}

// Facts

/** A fact that stands twice counts where it comes first. */
function readFacts(reader: ScanReader, shard: Shard, records: readonly MemoryRecord[]): MemoryFactRow[] {
  const recordOf = liveRecords(records);
  const originOf = originReader(reader, shard.directory);
  const rows = new Map<string, MemoryFactRow>();
  for (const document of shardDocuments(reader.files, shard.directory)) {
    const path = `${shard.directory}/${document.path}`;
    for (const line of (reader.read(path) ?? "").split("\n")) {
      const fact = parseFactLine(line);
      // Content alone decides here, whatever the kind: a text that stands in two documents gives
      // one row, with the kind and path of the first.
      if (fact === null || rows.has(fact.contentId)) continue;
      // Needs the same kind too. A line moved to a document of another kind finds no record, so it
      // starts again at revision 1 as a `file-edit`.
      const record = recordOf.get(contentKey(fact.contentId, document.kind));
      rows.set(fact.contentId, {
        key: factKey(shard, fact, record),
        value: fact.text,
        revision: record?.revision ?? 1,
        input_id: record?.input_id ?? "file-edit",
        deleted: 0,
        scope: shard.scope,
        projectId: shard.projectId,
        kind: document.kind,
        // The record knows the time of the day, unless somebody has given the line another date.
        updatedAt: record && day(record.updatedAt) === fact.date ? record.updatedAt : midnight(fact.date),
        origin: originOf(fact.contentId),
        evidenceIds: record?.evidenceIds ?? [],
        agentId: shard.agentId,
        agentName: shard.agentName,
        contentId: fact.contentId,
        path,
      });
    }
  }
  return [...rows.values()];
}

function factKey({ scope, projectId }: Shard, { contentId }: FactLine, record: MemoryRecord | undefined): string {
  // A line without a record, such as one written by hand, gets a key made from its content, so
  // repeated scans give it the same one.
  if (record === undefined) return memoryKey(`fact_${contentId}`, scope, projectId);
  // The record file is plain text that could name any key, and a key of another scope or project
  // would let this shard's row pass for one of theirs.
  if (!isWholeKey(record.key, scope, projectId)) throw new Error("Memory metadata key escapes its shard");
  return record.key;
}

function sharedKey({ agentId, scope, projectId, key }: MemoryFactRow): string {
  // The agent's id keeps two agents' facts apart even if scope, project and key are equal, and the
  // digest gives the last part a bounded length.
  return `@shared/${agentId}/${digest([scope, projectId, key]).slice(0, 32)}`;
}

function originReader(reader: ScanReader, shard: string): (contentId: string) => MemoryOrigin {
  const isExplicit = markerReader(reader, markerFolder(shard, "explicit"));
  const isSynthesized = markerReader(reader, markerFolder(shard, "synthesized"));
  return (contentId) => {
    // Both are looked up in every case, since a scan's images tell whether memory has changed.
    const [explicit, synthesized] = [isExplicit(contentId), isSynthesized(contentId)];
    // Explicit wins if both markers exist; a fact with neither counts as legacy.
    if (explicit) return "explicit";
    return synthesized ? "automatic" : "legacy";
  };
}

function markerReader(reader: ScanReader, folder: string): (contentId: string) => boolean {
  // Obtained once for a folder and then asked about each fact.
  const marker = reader.files.markers(folder);
  return (contentId) => {
    const name = markerName(contentId);
    // An absent marker is kept as null, so that one which appears later shows up as a change.
    return reader.keep(`${folder}/${name}`, marker(name)) !== null;
  };
}

// Records

function readRecords(reader: ScanReader, shard: Shard): readonly MemoryRecord[] {
  // Without a record file there are simply no records, whereas a file without a list of them is an
  // error.
  const found = reader.json(recordsPath(shard.directory), { records: [] });
  const records = isRecord(found) ? found.records : undefined;
  // The count is checked first, so an oversized list is refused without a look at its entries.
  if (!Array.isArray(records) || records.length > MAX_RECORDS || !records.every(isMemoryRecord)) {
    throw new Error("Invalid memory record metadata");
  }
  return records;
}

function isMemoryRecord(value: unknown): value is MemoryRecord {
  if (!isRecord(value)) return false;
  const { key, revision, input_id, deleted, kind, updatedAt, contentId, origin, evidenceIds } = value;
  // The type guard vouches for each field that the rows take over: revisions start at 1, and
  // `contentId` is null or 16 lower-case hex digits.
  return (
    typeof key === "string" &&
    isWholeNumber(revision, 1) &&
    typeof input_id === "string" &&
    typeof deleted === "boolean" &&
    MEMORY_KINDS.some((known) => known === kind) &&
    isWholeNumber(updatedAt) &&
    (contentId === null || (typeof contentId === "string" && /^[0-9a-f]{16}$/.test(contentId))) &&
    ORIGINS.includes(origin) &&
    Array.isArray(evidenceIds) &&
    evidenceIds.length <= MAX_EVIDENCE &&
    evidenceIds.every((id) => typeof id === "string")
  );
}

function liveRecords(records: readonly MemoryRecord[]): Map<string, MemoryRecord> {
  const index = new Map<string, MemoryRecord>();
  for (const record of records) {
    // A deleted record never attaches to a line, so a text that comes back after its deletion
    // doesn't inherit the old record.
    if (record.deleted || record.contentId === null) continue;
    const key = contentKey(record.contentId, record.kind);
    // Of two live records for the same content and kind the first is used.
    if (!index.has(key)) index.set(key, record);
  }
  return index;
}

function contentKey(contentId: string, kind: MemoryKind): string {
  // Needs no separator, since a record's content id has a fixed length of 16.
  return contentId + kind;
}

/** A record whose line has gone belongs to a fact that was deleted, by whomever. */
function deletedRow(shard: Shard, record: MemoryRecord): MemoryFactRow {
  const { key, revision, input_id, deleted, kind, updatedAt, contentId, origin, evidenceIds } = record;
  const { scope, projectId, agentId, agentName } = shard;
  if (!isWholeKey(key, scope, projectId)) throw new Error("Invalid memory record key");
  // A deletion that the record doesn't know of yet counts as one more revision: revision 4 becomes
  // 5, but stays 4 if the record is already marked deleted. A scan stores nothing, so repeating it
  // gives 5 again, not 6.
  return {
    key,
    value: "",
    revision: deleted ? revision : revision + 1,
    input_id,
    deleted: 1,
    scope,
    projectId,
    kind,
    updatedAt,
    origin,
    evidenceIds,
    agentId,
    agentName,
    contentId,
    path: null,
  };
}

// What keeps forgotten facts away, and when to look at memory again

function readTombstones(reader: ScanReader, { scope, projectId, directory }: Shard): MemoryTombstone[] {
  const folder = tombstoneFolder(directory);
  const tombstone = reader.files.markers(folder);
  return reader.files.files(folder).map((name) => {
    // The name carries the whole id, 64 hex digits before `.deleted`. Any other name in the folder
    // stops the scan, as passing over it might bring a forgotten fact back.
    const id = /^([0-9a-f]{64})\.deleted$/.exec(name)?.[1];
    if (id === undefined) throw new Error("Invalid memory tombstone");
    // The text isn't used for the result, but keeping it counts the tombstone towards the reader's
    // bounds and lets a change be noticed.
    reader.keep(`${folder}/${name}`, tombstone(name));
    return { id, scope, project_id: projectId, content: "", created_at: 0 };
  });
}

function readRefresh(reader: ScanReader, { scope, projectId, directory }: Shard): MemoryRefresh[] {
  const text = reader.read(refreshPath(directory));
  // No marker means that no refresh is planned, which differs from one with a bad number.
  if (text === null) return [];
  const next_at = Number(text.trim());
  if (!isWholeNumber(next_at)) throw new Error("Invalid temporal refresh marker");
  return [{ scope: scope === "project" ? `@project/${projectId}` : scope, next_at }];
}
