import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { primaryResultCode } from "@quillmoor/sqlite-node/errors";
import { SERVER_LOCK } from "@quillmoor/storage-node/server-directory";
import type { StandInEngineHost } from "./engine-host.ts";
import { NetworkSide, type NetworkSideOptions } from "./network-side.ts";

/** Its message says all that whoever started the program needs to know. */
export class PlainFailure extends Error {
  override readonly name = "PlainFailure";
}

/** Opens a server directory, or creates it, for somebody who named it by hand. */
export async function openDirectory(
  directory: string,
  host: StandInEngineHost,
  options: NetworkSideOptions,
): Promise<NetworkSide> {
  try {
    assertOwnDirectory(directory);
    return await NetworkSide.open(directory, host, options);
  } catch (error) {
    // A lock that can't be written fails like one that is held, so the reason may have to be looked for.
    const { code = "", message } = error as NodeJS.ErrnoException;
    const reason = REASONS[writingFailure(directory) ?? ""] ?? REASONS[code] ?? message;
    throw new PlainFailure(`The server directory ${directory} can't be opened: ${reason}.`, { cause: error });
  }
}

/** About what an empty server needs. */
const NEW_SERVER_BYTES = 2 * 1024 * 1024;

const NO_DIRECTORY = "there is a file in its place";
const NO_ACCESS = "you may not write there";
const DISK_FULL = "the disk is full";

const REASONS: Readonly<Record<string, string>> = {
  ELOCKED: "another process has it open",
  ENOTEMPTY: "it holds other files, and a server needs a directory of its own",
  EEXIST: NO_DIRECTORY,
  ENOTDIR: NO_DIRECTORY,
  EACCES: NO_ACCESS,
  EPERM: NO_ACCESS,
  EROFS: NO_ACCESS,
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
};

export function isDiskFull(error: unknown): boolean {
  return primaryResultCode(error) === SQLITE_FULL || REASONS[(error as NodeJS.ErrnoException).code ?? ""] === DISK_FULL;
}

const SQLITE_FULL = 13;

/** A server closes its directory to everybody else, which must not happen to one that was named by mistake. */
function assertOwnDirectory(directory: string): void {
  const names = existsSync(directory) ? readdirSync(directory) : [];
  const isOwn = names.length === 0 || names.some((name) => name === SERVER_LOCK || name.endsWith(".sqlite"));
  if (!isOwn) throw Object.assign(new Error("Not a server directory"), { code: "ENOTEMPTY" });
}

function writingFailure(directory: string): string | undefined {
  const path = join(directory, `${randomUUID()}.tmp`);
  try {
    writeFileSync(path, Buffer.alloc(NEW_SERVER_BYTES));
  } catch (error) {
    return (error as NodeJS.ErrnoException).code;
  } finally {
    if (existsSync(path)) rmSync(path);
  }
}
