import { statSync } from "node:fs";

/** What tells one state of a file from another without reading it. */
export interface NativeTranscriptStamp {
  /** The same for as long as it is the same file. */
  readonly identity: string;
  /** Another one after each change. */
  readonly watermark: string;
  /** The file's size in bytes. */
  readonly position: number;
}

/** Some changes leave the content as it is and move the change time alone: `withCtime` counts them too. */
export function stamp(path: string, withCtime = true): NativeTranscriptStamp {
  // By its path: closing a handle would drop SQLite's locks on the file in the whole process.
  const stats = statSync(path, { bigint: true });
  if (!stats.isFile() || stats.size > Number.MAX_SAFE_INTEGER) throw new Error("Invalid native transcript");
  const identity = `${stats.dev}:${stats.ino}`;
  const watermark = `${identity}:${stats.size}:${stats.mtimeNs}${withCtime ? `:${stats.ctimeNs}` : ""}`;
  return { identity, watermark, position: Number(stats.size) };
}
