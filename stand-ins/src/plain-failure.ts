import { DISK_FULL, WRITING_REFUSALS, writingFailure } from "@quillmoor/private-files/writing-failure";
import { primaryResultCode } from "@quillmoor/sqlite-node/errors";
import { WorkerOwnerUnavailable } from "@quillmoor/worker-owner/client";

/** Its message says all that whoever started the program needs to know. */
export class PlainFailure extends Error {
  override readonly name = "PlainFailure";
}

/** Why a directory that somebody has named by hand is of no use. */
export function cannotOpen(directory: string, error: unknown): Error {
  // The server ended before it could tell why. That is a fault of the program, and the cause shows where.
  if (error instanceof WorkerOwnerUnavailable) {
    return new Error(`Quillmoor can't open ${directory}`, { cause: error });
  }
  // A lock that can't be written fails like one that is held, so the reason may have to be looked for.
  const { code = "", message } = error as NodeJS.ErrnoException;
  const reason = REASONS[writingFailure(directory) ?? ""] ?? REASONS[code] ?? message;
  return new PlainFailure(`Quillmoor can't open ${directory}: ${reason}.`, { cause: error });
}

export function isDiskFull(error: unknown): boolean {
  return primaryResultCode(error) === SQLITE_FULL || REASONS[(error as NodeJS.ErrnoException).code ?? ""] === DISK_FULL;
}

const SQLITE_FULL = 13;

const REASONS: Readonly<Record<string, string>> = {
  ELOCKED: "it is in use, by Quillmoor's window or at another terminal",
  ENOTEMPTY: "it holds other files, and Quillmoor needs a directory of its own",
  ...WRITING_REFUSALS,
};
