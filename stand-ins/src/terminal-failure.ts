import { randomUUID } from "node:crypto";
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** What whoever started the program can mend, told by its message alone. */
export class TerminalFailure extends Error {
  override readonly name = "TerminalFailure";
}

const IN_USE = "Another process has it open. End that one, or name another directory with --directory.";
const NO_DIRECTORY = "There is a file in its place.";
const NO_ACCESS = "You may not write there.";
const DISK_FULL = "The disk is full.";

const REASONS: Readonly<Record<string, string>> = {
  ELOCKED: IN_USE,
  EEXIST: NO_DIRECTORY,
  ENOTDIR: NO_DIRECTORY,
  EACCES: NO_ACCESS,
  EPERM: NO_ACCESS,
  EROFS: NO_ACCESS,
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
};

/** Why a server directory can't be opened, in words. An error that there are none for stays as it is. */
export function openingFailure(directory: string, error: unknown): unknown {
  // A lock that can't be written fails like one that is held, so the directory is tried first.
  const reason = REASONS[writingFailure(directory) ?? ""] ?? REASONS[(error as NodeJS.ErrnoException).code ?? ""];
  return reason === undefined ? error : new TerminalFailure(`Can't open the server directory ${directory}. ${reason}`);
}

function writingFailure(directory: string): string | undefined {
  const path = join(directory, `${randomUUID()}.tmp`);
  try {
    // More than fits beside a file's name.
    writeFileSync(path, Buffer.alloc(65_536));
  } catch (error) {
    return (error as NodeJS.ErrnoException).code;
  } finally {
    if (existsSync(path)) rmSync(path);
  }
}
