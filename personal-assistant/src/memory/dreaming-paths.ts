// What memory synthesis keeps about the facts of a shard, in a hidden folder beside them.

export function recordsPath(shard: string): string {
  return `${shard}/.dreaming/records.json`;
}

/** Holds an empty file for each fact that somebody stated, or that was worked out. */
export function markerFolder(shard: string, origin: "explicit" | "synthesized"): string {
  return `${shard}/.dreaming/${origin}`;
}

export function markerName(contentId: string): string {
  return `${contentId}.memory`;
}

export function tombstoneFolder(shard: string): string {
  return `${shard}/.dreaming/tombstones`;
}

export function refreshPath(shard: string): string {
  return `${shard}/.dreaming/next-refresh-at`;
}
