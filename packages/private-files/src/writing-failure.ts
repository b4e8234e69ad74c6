import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** About what an empty server needs. */
const NEEDED_BYTES = 2 * 1024 * 1024;

const NO_DIRECTORY = "there is a file in its place";
const NO_ACCESS = "you may not write there";
export const DISK_FULL = "the disk is full";

/** Why the system refuses to write in a directory, by its code, as people say it. */
export const WRITING_REFUSALS: Readonly<Record<string, string>> = {
  EEXIST: NO_DIRECTORY,
  ENOTDIR: NO_DIRECTORY,
  EACCES: NO_ACCESS,
  EPERM: NO_ACCESS,
  EROFS: NO_ACCESS,
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
};

/** The code with which the system refuses to have files written in a directory now; undefined when it doesn't. */
export function writingFailure(directory: string): string | undefined {
  const path = join(directory, `${crypto.randomUUID()}.tmp`);
  try {
    writeFileSync(path, Buffer.alloc(NEEDED_BYTES));
  } catch (error) {
    return (error as NodeJS.ErrnoException).code;
  } finally {
    if (existsSync(path)) rmSync(path);
  }
  return undefined;
}
