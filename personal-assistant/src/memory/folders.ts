import { mkdirSync, readdirSync, renameSync, rmSync, unlinkSync } from "node:fs";
import { dirname } from "node:path";
import { randomUUID } from "@quillmoor/encoding/digests";
import { isFileError, syncDirectory, writePrivateFile } from "@quillmoor/private-files/private-files";

/** What a crash leaves of a file that was being replaced. */
const TEMPORARY = /.\.tmp-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
/** The link that Emacs puts beside a file with unsaved changes; it leads nowhere. */
const EDITOR_LOCK = /^\.#/;

export type EntryKind = "file" | "folder" | "link" | "other";

/** By name; a missing folder is empty. */
export function readFolder(path: string): Map<string, EntryKind> {
  const entries = new Map<string, EntryKind>();
  try {
    for (const entry of readdirSync(path, { withFileTypes: true })) {
      if (TEMPORARY.test(entry.name) || EDITOR_LOCK.test(entry.name)) continue;
      if (entry.isFile()) entries.set(entry.name, "file");
      else if (entry.isDirectory()) entries.set(entry.name, "folder");
      else entries.set(entry.name, entry.isSymbolicLink() ? "link" : "other");
    }
  } catch (error) {
    if (!isFileError(error, "ENOENT")) throw error;
  }
  return entries;
}

// Each of these gives the folders in which a name came or went: it lasts once they are synced. `confirm` is called right
// before a file changes, and leaves it as it is by raising.

export function makeFolder(path: string): string[] {
  const first = mkdirSync(path, { recursive: true, mode: 0o700 });
  const changed: string[] = [];
  if (first === undefined) return changed;
  for (let made = path; made.length >= first.length; made = dirname(made)) changed.push(dirname(made));
  return changed;
}

export function replaceFile(path: string, text: string, confirm: () => void): string[] {
  const temporary = `${path}.tmp-${randomUUID()}`;
  try {
    writePrivateFile(temporary, text);
    confirm();
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  return [dirname(path)];
}

export function removeFile(path: string, confirm: () => void): string[] {
  confirm();
  try {
    unlinkSync(path);
    return [dirname(path)];
  } catch (error) {
    if (isFileError(error, "ENOENT")) return [];
    throw error;
  }
}

export function syncFolders(paths: Iterable<string>): void {
  for (const path of new Set(paths)) syncDirectory(path);
}
