import {
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  type Stats,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";

const windows = process.platform === "win32";
// Windows knows neither flag; its links are found by the look at the path.
const NO_FOLLOW = constants.O_NOFOLLOW ?? 0;
// A pipe in the place of a file would keep its opener waiting for a writer.
const NO_WAIT = constants.O_NONBLOCK ?? 0;

/** Creates an empty file that only its user may read. False when the name is taken. */
export function createPrivateFile(path: string): boolean {
  try {
    closeSync(openSync(path, constants.O_CREAT | constants.O_EXCL | constants.O_RDWR | NO_FOLLOW, 0o600));
    return true;
  } catch (error) {
    if (isFileError(error, "EEXIST")) return false;
    throw error;
  }
}

/** A name that stands for one file right in a directory, wherever it comes from. */
export function isPlainFileName(name: unknown): name is string {
  return typeof name === "string" && /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/.test(name) && !name.includes("..");
}

/** A regular file of the running user that nobody else may touch. Windows has neither owner nor mode to test. */
export function isPrivateFile(stats: Stats): boolean {
  return stats.isFile() && belongsToUserAlone(stats);
}

/** A directory, no link to one, that only the running user may enter. Windows has neither owner nor mode to test. */
export function isPrivateDirectory(stats: Stats): boolean {
  return stats.isDirectory() && belongsToUserAlone(stats);
}

/** A regular file that only its owner may touch, whoever that is. */
export function isClosedToOthers(stats: Stats): boolean {
  return stats.isFile() && isModeClosed(stats);
}

/** Looks at the path itself and never opens it: closing a descriptor would drop SQLite's locks on the file. */
export function isPrivatePath(path: string): boolean {
  return isPrivateFile(lstatSync(path));
}

/** Reads a whole file through one handle that follows no link; null when there is none. */
export function readPrivateFile(path: string, accept: (stats: Stats) => void): Buffer | null {
  let handle: number;
  try {
    handle = openSync(path, constants.O_RDONLY | NO_FOLLOW | NO_WAIT);
  } catch (error) {
    if (isFileError(error, "ENOENT")) return null;
    throw error;
  }
  try {
    const stats = fstatSync(handle);
    accept(stats);
    const bytes = Buffer.alloc(stats.size);
    let length = 0;
    while (length < bytes.length) {
      const read = readSync(handle, bytes, length, bytes.length - length, length);
      if (read === 0) break;
      length += read;
    }
    return bytes.subarray(0, length);
  } finally {
    closeSync(handle);
  }
}

/** Reads a whole file, whoever owns it and through links; null when there is none. */
export function readFileIfPresent(path: string): Buffer | null {
  try {
    return readFileSync(path);
  } catch (error) {
    if (isFileError(error, "ENOENT")) return null;
    throw error;
  }
}

/** Writes a new file that only its user may read; it has reached the disk once this returns. */
export function writePrivateFile(path: string, content: string | Uint8Array): void {
  writeFileSync(path, content, { flag: "wx", mode: 0o600, flush: true });
}

/** Opened for writing too, since Windows flushes no other handle. */
export function syncFile(path: string): void {
  syncHandle(openSync(path, "r+"));
}

/** Makes a rename or a new name last. Windows can't flush a directory and needs no flush. */
export function syncDirectory(path: string): void {
  if (!windows) syncHandle(openSync(path, "r"));
}

function syncHandle(handle: number): void {
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

/** Where the content of a file is written first: beside it, under a name of its own each time. */
export function temporaryPath(path: string): string {
  return `${path}.${crypto.randomUUID()}.tmp`;
}

const TEMPORARY_ENDING = /^\.[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;

/**
 * Removes the temporary files of writers that were killed. Only for a caller who knows that nobody else is writing the
 * file now: a replacement that loses its temporary file fails.
 */
export function removeTemporaryFiles(path: string): void {
  const directory = dirname(path);
  const name = basename(path);
  try {
    for (const file of readdirSync(directory)) {
      if (file.startsWith(name) && TEMPORARY_ENDING.test(file.slice(name.length))) {
        rmSync(join(directory, file), { force: true });
      }
    }
  } catch {
    // The file itself is as good as before. Whoever opens it next tries again.
  }
}

/** Puts a text in the place of a file, so that a reader or a crash finds the old text or the new, never a part. */
export function replacePrivateFile(path: string, text: string): void {
  const temporary = temporaryPath(path);
  try {
    writePrivateFile(temporary, text);
    renameSync(temporary, path);
    syncDirectory(dirname(path));
  } finally {
    rmSync(temporary, { force: true });
  }
}

function belongsToUserAlone(stats: Stats): boolean {
  return isModeClosed(stats) && (windows || stats.uid === process.getuid?.());
}

function isModeClosed(stats: Stats): boolean {
  return windows || (stats.mode & 0o077) === 0;
}

export function isFileError(error: unknown, code: string): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === code;
}
