import { rename, rm, writeFile } from "node:fs/promises";

interface Replacement {
  /** Where the new text is written first: a path in the same directory, for this one call alone. */
  readonly temporary: string;
  /** Whether the text reaches the disk before it counts. */
  readonly flush: boolean;
}

/**
 * Puts a text in the place of a file, as `replacePrivateFile` does, without blocking. The directory isn't flushed:
 * after a power cut the old text may be back.
 */
export async function replaceFile(path: string, text: string, { temporary, flush }: Replacement): Promise<void> {
  try {
    // A process that was killed may have left one of the same name.
    await rm(temporary, { force: true });
    await writeFile(temporary, text, { flag: "wx", mode: 0o600, flush });
    await rename(temporary, path);
  } finally {
    await rm(temporary, { force: true });
  }
}
