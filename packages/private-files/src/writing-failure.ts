import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** About what an empty server needs. */
const NEEDED_BYTES = 2 * 1024 * 1024;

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
