/*
 * Gathers all facts, tombstones and refresh times that one agent may see into a single snapshot.
 * `scanMemory` picks the private or the shared layout, which decides the shards to read, and joins
 * what `readShard` finds in each. All lookups go through one `ScanReader`, whose `images` record
 * the text behind the result, so that a later scan can be compared by its fingerprint.
 */
import { isRecord } from "@quillmoor/encoding/value-rules";
import { compareNames, digest } from "../values.ts";
import type { MemoryFileStore } from "./memory-file-store.ts";
import { safeId } from "./memory-keys.ts";
import { projectDescriptionPath, projectIdentityPath } from "./memory-projects.ts";
import type { MemoryFactRow, MemoryRefresh, MemoryScope, MemoryTombstone, ProjectIdentity } from "./memory-rows.ts";
import { ScanReader } from "./scan-reader.ts";
import { readShard, type Shard, type ShardContent } from "./shard-scan.ts";

/**
 * Counts the rows of all shards together, deleted ones included. Exactly 10,000 still pass.
 */
const MAX_ROWS = 10_000;
const MAX_NAME = 120;

export interface MemoryScan {
  readonly rows: readonly MemoryFactRow[];
  readonly tombstones: readonly MemoryTombstone[];
  readonly refreshes: readonly MemoryRefresh[];
  /** Every path that the scan looked up, with its text; null for a missing file. */
  readonly images: ReadonlyMap<string, string | null>;
  /** Differs when any of the images does. Worked out when it is read. */
  readonly fingerprint: string;
  /**
   * Holds projects that the agent hasn't joined too; empty in the private layout.
   */
  readonly projects: readonly ProjectIdentity[];
}

/** Reads all that the agent may see of a memory, staged changes included. */
export function scanMemory(files: MemoryFileStore): MemoryScan {
  const reader = new ScanReader(files);
  const { images } = reader;
  // The text isn't used here. Reading it puts the file among the images, so a change of owner
  // changes the fingerprint.
  reader.read(files.ownerPath);
  const { projects, shards } = files.botLayout ? readPrivate(reader) : readShared(reader);
  const rows = shards.flatMap((shard) => shard.rows);
  if (rows.length > MAX_ROWS) throw new Error("Memory fact count exceeds limit");
  return {
    rows,
    tombstones: shards.flatMap((shard) => shard.tombstones),
    refreshes: shards.flatMap((shard) => shard.refreshes),
    images,
    // Sorted by path, so that the order of the lookups doesn't count. Each access works the digest
    // out anew.
    get fingerprint() {
      return digest([...images].sort(([left], [right]) => compareNames(left, right)));
    },
    projects,
  };
}

interface MemoryContent {
  readonly projects: readonly ProjectIdentity[];
  readonly shards: readonly ShardContent[];
}

function readPrivate(reader: ScanReader): MemoryContent {
  const { agentId, agentPath } = reader.files;
  const names = new Map([[agentId, readName(reader, agentId, agentPath)]]);
  return { projects: [], shards: [readShard(reader, shardOf(reader.files, names, "agent"))] };
}

function readShared(reader: ScanReader): MemoryContent {
  const { files } = reader;
  reader.read(files.membershipPath);
  const joined = files.membership().projects;
  const projects = files
    .directories("projects")
    .map((slug) => files.project(slug))
    .filter((project) => project !== null);
  const agentIds = files.directories("agents").map(safeId);
  const names = new Map(agentIds.map((id) => [id, readName(reader, id, `agents/${id}/agent.json`)]));
  const shards = [readShard(reader, shardOf(files, names, "agent"))];
  // The agent's own shard is read even if it has no directory yet, and the set keeps it from being
  // read twice.
  for (const agentId of new Set([...files.directories("user-memory/agents"), files.agentId])) {
    shards.push(readShard(reader, shardOf(files, names, "user", null, agentId)));
  }
  for (const { slug } of projects) {
    reader.read(projectIdentityPath(slug));
    reader.read(projectDescriptionPath(slug));
    // Who hasn't joined a project sees only what it has written there itself.
    const others = joined.includes(slug) ? files.directories(`projects/${slug}/memory/agents`) : [];
    // The agent's own facts come first here: for agent "two" and the directories "one" and "two",
    // the order is "two", "one".
    for (const agentId of new Set([files.agentId, ...others])) {
      shards.push(readShard(reader, shardOf(files, names, "project", slug, agentId)));
    }
  }
  return { projects, shards };
}

/**
 * Falls back to the id when the file holds no object or the object no name. An empty name stays
 * empty.
 */
function readName(reader: ScanReader, agentId: string, path: string): string {
  const identity = reader.json(path);
  return isRecord(identity) ? String(identity.name ?? agentId).slice(0, MAX_NAME) : agentId;
}

function shardOf(
  files: MemoryFileStore,
  names: ReadonlyMap<string, string>,
  scope: MemoryScope,
  projectId: string | null = null,
  agentId = files.agentId,
): Shard {
  const directory = files.shard(scope, projectId, agentId);
  // An agent may have left facts without having a directory under "agents"; it then goes by its
  // id.
  return { scope, projectId, agentId, agentName: names.get(agentId) ?? agentId, directory };
}
