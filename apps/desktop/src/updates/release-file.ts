import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { open, stat, statfs } from "node:fs/promises";
import { dirname } from "node:path";
import { pipeline } from "node:stream/promises";
import type { ReleasePlatformArtifact } from "@quillmoor/app-host-protocol/release-channel";
import { DesktopUpdateError, type StagedDesktopUpdate } from "./desktop-update-state.ts";

/** What an update leaves on the disk for everybody who writes there meanwhile. */
const SPARE_BYTES = 64 * 1024 * 1024;

interface FileDigest {
  readonly sha256: string;
  readonly size: number;
}

export function isSameFile(a: FileDigest | null, b: FileDigest): boolean {
  return a?.size === b.size && a.sha256 === b.sha256;
}

/** Null when there is no regular file that can be read. */
export async function computeLocalFileSha256(path: string): Promise<FileDigest | null> {
  try {
    if (!(await stat(path)).isFile()) return null;
    const hash = createHash("sha256");
    let size = 0;
    // Larger pieces than the stream's own, since a release is hashed at each start that finds it waiting.
    for await (const chunk of createReadStream(path, { highWaterMark: 1 << 20 })) {
      hash.update(chunk);
      size += chunk.length;
    }
    return { sha256: hash.digest("hex"), size };
  } catch {
    return null;
  }
}

/** Fails unless a file is the release that was downloaded and verified. */
export async function verifyStagedFile(path: string, { artifact }: StagedDesktopUpdate): Promise<void> {
  if (isSameFile(await computeLocalFileSha256(path), artifact)) return;
  const message = "Staged installer is missing or modified; please download the update again.";
  throw new DesktopUpdateError("checksum-mismatch", message);
}

/**
 * Streams an artifact into a new file, stops at the first byte too many, and answers what has arrived.
 * @param progress told at each piece how many bytes are there
 */
export async function downloadArtifact(
  artifact: ReleasePlatformArtifact,
  path: string,
  signal: AbortSignal,
  progress: (bytes: number) => void,
): Promise<FileDigest> {
  await requireSpace(dirname(path), artifact.size);
  const response = await fetch(artifact.url, { signal });
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    throw new DesktopUpdateError("download-failed", `Download failed (HTTP ${response.status})`);
  }
  const hash = createHash("sha256");
  let size = 0;
  const measure = async function* (body: AsyncIterable<Uint8Array>) {
    for await (const chunk of body) {
      size += chunk.length;
      if (size > artifact.size) {
        throw new DesktopUpdateError("checksum-mismatch", "Downloaded payload exceeded declared artifact size");
      }
      hash.update(chunk);
      progress(size);
      yield chunk;
    }
  };
  // Closed before this ends, also by an abort: who removes the file then won't find it back.
  await using file = await open(path, "wx", 0o600);
  // Takes more pieces than the stream's own, which are then written together while the next ones are hashed.
  await pipeline(response.body, measure, file.createWriteStream({ highWaterMark: 1 << 20 }), { signal });
  return { sha256: hash.digest("hex"), size };
}

/** Fails unless so much fits on the disk, and something is left. */
export async function requireSpace(directory: string, bytes: number): Promise<void> {
  const { blocks, bavail, bsize } = await statfs(directory);
  // A file system without any blocks is one that doesn't tell.
  if (blocks === 0 || bavail * bsize >= bytes + SPARE_BYTES) return;
  throw new Error("There is not enough space on the disk for the update");
}
