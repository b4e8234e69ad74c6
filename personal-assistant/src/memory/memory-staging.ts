import { isDeepStrictEqual } from "node:util";
import { PROFILE_DOCUMENT, shardDocuments } from "./document-path.ts";
import { markerFolder, markerName, recordsPath, refreshPath, tombstoneFolder } from "./dreaming-paths.ts";
import { day, fileContentId, normalizeMemory, parseFactLine, writeFactLine } from "./fact-line.ts";
import type { MemoryFileStore } from "./memory-file-store.ts";
import { jsonText } from "./memory-json.ts";
import { stageWorkspaceProject } from "./memory-projects.ts";
import type {
  MemoryFactChange,
  MemoryFactRow,
  MemoryOrigin,
  MemoryRecord,
  MemoryRefresh,
  MemoryTombstone,
} from "./memory-rows.ts";
import { scanMemory } from "./memory-scan.ts";

/**
 * Stages what turns the agent's own facts from `before`, as a scan gave them, into `after`. Each shard that `after`
 * touches must be whole there, deleted rows included. The tombstones are the whole set too.
 */
export function stageRecords(
  files: MemoryFileStore,
  before: readonly MemoryFactRow[],
  after: readonly MemoryFactChange[],
  tombstones: readonly MemoryTombstone[],
  refreshes: readonly MemoryRefresh[],
): void {
  const shards = groupByShard(files, before, after);
  for (const [directory, shard] of shards) {
    const pairs = pairRows(shard);
    if (hasChanged(shard, pairs)) stageShard(files, directory, pairs);
  }
  stageTombstones(files, [...shards.keys()], tombstones);
  for (const { scope, next_at } of refreshes) files.stage(refreshPath(shardOfRefresh(files, scope)), `${next_at}\n`);
  // What could not be read again must not be written.
  scanMemory(files);
}

// Which facts change

interface ShardRows {
  readonly before: MemoryFactRow[];
  readonly after: MemoryFactChange[];
}

function groupByShard(
  files: MemoryFileStore,
  before: readonly MemoryFactRow[],
  after: readonly MemoryFactChange[],
): Map<string, ShardRows> {
  const shards = new Map<string, ShardRows>();
  const rowsOf = ({ scope, projectId }: MemoryFactChange) => {
    const directory = files.shard(scope, projectId);
    const found = shards.get(directory) ?? { before: [], after: [] };
    shards.set(directory, found);
    return found;
  };
  for (const row of before) if (row.agentId === files.agentId) rowsOf(row).before.push(row);
  for (const row of after) if ((row.agentId ?? files.agentId) === files.agentId) rowsOf(row).after.push(row);
  return shards;
}

/** A fact as it shall be, and as it was. */
interface Pair {
  readonly row: MemoryFactChange;
  readonly old: MemoryFactRow | undefined;
  /** Whether the fact needs another line than it has. */
  readonly isRewritten: boolean;
  readonly contentId: string | null;
  readonly origin: MemoryOrigin;
}

function pairRows({ before, after }: ShardRows): Pair[] {
  const unpaired = Map.groupBy(before, ({ key }) => key);
  const take = (row: MemoryFactChange, fits: (old: MemoryFactRow) => boolean) => {
    const candidates = unpaired.get(row.key) ?? [];
    const index = candidates.findIndex(fits);
    return index === -1 ? undefined : candidates.splice(index, 1)[0];
  };
  // Two facts may have one key. The one that stays as it is must not be taken for the old form of the other.
  const unchanged = after.map((row) => take(row, (old) => hasSameLine(old, row)));
  return after.map((row, index) => {
    const isRewritten = unchanged[index] === undefined;
    const old = unchanged[index] ?? take(row, () => true);
    return { row, old, isRewritten, contentId: contentIdOf(row, old, isRewritten), origin: row.origin ?? "legacy" };
  });
}

function hasSameLine(old: MemoryFactRow, row: MemoryFactChange): boolean {
  return (
    old.value === row.value && old.deleted === row.deleted && old.kind === row.kind && old.updatedAt === row.updatedAt
  );
}

function contentIdOf(row: MemoryFactChange, old: MemoryFactRow | undefined, isRewritten: boolean): string | null {
  if (row.deleted || !isRewritten) return old?.contentId ?? row.contentId ?? null;
  return fileContentId(normalizeMemory(row.value));
}

function hasChanged({ before, after }: ShardRows, pairs: readonly Pair[]): boolean {
  if (before.length !== after.length) return true;
  return pairs.some(
    ({ row, old, isRewritten, origin }, index) =>
      isRewritten ||
      // In another order, the records are others.
      old !== before[index] ||
      old?.revision !== row.revision ||
      old.origin !== origin ||
      !isDeepStrictEqual(old.evidenceIds, row.evidenceIds ?? []),
  );
}

// How a shard's files change

function stageShard(files: MemoryFileStore, shard: string, pairs: readonly Pair[]): void {
  const { scope, projectId } = pairs[0]?.row ?? {};
  if (scope === "project" && projectId && files.project(projectId) === null) stageWorkspaceProject(files, projectId);
  const rewritten = pairs.filter(({ isRewritten }) => isRewritten);
  // First all old lines go and then all new ones come, or a text that moves to another key would be lost.
  removeLines(files, shard, rewritten);
  appendLines(files, shard, rewritten);
  stageMarkers(files, shard, pairs);
  files.stage(recordsPath(shard), jsonText({ records: pairs.map(recordOf) }));
}

/** A fact may also stand in a second file, from where it would come back. */
function removeLines(files: MemoryFileStore, shard: string, rewritten: readonly Pair[]): void {
  const old = new Set(rewritten.flatMap((pair) => (pair.old?.deleted === 0 ? [pair.old.contentId] : [])));
  if (old.size === 0) return;
  for (const document of shardDocuments(files, shard)) {
    const path = `${shard}/${document.path}`;
    const text = files.read(path);
    if (text === null) continue;
    const lines = text.split("\n");
    const kept = lines.filter((line) => {
      const fact = parseFactLine(line);
      return fact === null || !old.has(fact.contentId);
    });
    // An empty document would look as if an editor were about to write it.
    if (kept.length < lines.length) files.stage(path, kept.join("\n") || "\n", text);
  }
}

function appendLines(files: MemoryFileStore, shard: string, rewritten: readonly Pair[]): void {
  const live = rewritten.filter(({ row }) => !row.deleted);
  for (const [path, pairs] of Map.groupBy(live, ({ row }) => `${shard}/${documentOf(row)}`)) {
    const found = files.read(path);
    const text = found ?? (path.endsWith(PROFILE_DOCUMENT) ? "# About the user\n\n" : "# Memory log\n\n");
    const lines = pairs.map(({ row }) => writeFactLine(row)).join("");
    files.stage(path, text + (text.endsWith("\n") ? "" : "\n") + lines, found);
  }
}

function documentOf({ kind, updatedAt }: MemoryFactChange): string {
  return kind === "profile" ? PROFILE_DOCUMENT : `log/${day(updatedAt).slice(0, 7)}.md`;
}

/** Facts of one text share their markers, so what the live ones say is decided for all of them at once. */
function stageMarkers(files: MemoryFileStore, shard: string, pairs: readonly Pair[]): void {
  const live = pairs.filter(({ row }) => !row.deleted);
  const sharing = Map.groupBy(live, ({ contentId }) => contentId);
  const markExplicit = markerSetter(files, markerFolder(shard, "explicit"));
  const markSynthesized = markerSetter(files, markerFolder(shard, "synthesized"));
  // A fact whose line somebody has removed by hand came here as a deleted one, and may still have its marker.
  const changed = pairs.filter(
    ({ row, old, isRewritten, origin }) => row.deleted || isRewritten || old?.origin !== origin,
  );
  for (const contentId of new Set(changed.flatMap((pair) => [pair.old?.contentId, pair.contentId]))) {
    if (!contentId) continue;
    const origins = sharing.get(contentId)?.map(({ origin }) => origin) ?? [];
    const isExplicit = origins.includes("explicit");
    markExplicit(contentId, isExplicit);
    markSynthesized(contentId, !isExplicit && origins.includes("automatic"));
  }
}

function markerSetter(files: MemoryFileStore, folder: string): (contentId: string, isSet: boolean) => void {
  const marker = files.markers(folder);
  return (contentId, isSet) => {
    const name = markerName(contentId);
    if ((marker(name) !== null) !== isSet) files.stage(`${folder}/${name}`, isSet ? "" : null);
  };
}

function recordOf({ row, contentId, origin }: Pair): MemoryRecord {
  const { key, revision, input_id, deleted, kind, updatedAt, evidenceIds = [] } = row;
  return {
    key,
    revision,
    input_id,
    deleted: deleted === 1,
    kind,
    // A line may have a date from before 1970, and keeps it.
    updatedAt: Math.max(updatedAt, 0),
    contentId,
    origin,
    evidenceIds,
  };
}

// What keeps forgotten facts away, and when to look at memory again

function stageTombstones(
  files: MemoryFileStore,
  shards: readonly string[],
  tombstones: readonly MemoryTombstone[],
): void {
  const wanted = new Set(tombstones.map((tombstone) => tombstonePath(files, tombstone)));
  const found = new Set(
    shards.map(tombstoneFolder).flatMap((folder) => files.files(folder).map((name) => `${folder}/${name}`)),
  );
  for (const path of wanted) if (!found.has(path)) files.stage(path, "");
  for (const path of found) if (!wanted.has(path)) files.stage(path, null);
}

function tombstonePath(files: MemoryFileStore, { id, scope, project_id }: MemoryTombstone): string {
  if (!/^[0-9a-f]{64}$/.test(id)) throw new Error("Invalid memory tombstone");
  return `${tombstoneFolder(files.shard(scope, project_id))}/${id}.deleted`;
}

function shardOfRefresh(files: MemoryFileStore, scope: string): string {
  if (scope === "agent" || scope === "user") return files.shard(scope);
  return files.shard("project", scope.replace(/^@project\//, ""));
}
