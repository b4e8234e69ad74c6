import { constants, rmSync } from "node:fs";
import { copyFile, link, open, readdir, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isFileError, syncDirectory } from "@quillmoor/private-files/private-files";
import { isRunning, processStat } from "@quillmoor/sqlite-node/process-stat";
import type { StagedDesktopUpdate } from "./desktop-update-state.ts";
import { requireSpace, verifyStagedFile } from "./release-file.ts";

/** Follows the program's own name in that of each copy, and the id of the process that has made it ends it. */
const COPY = ".quillmoor-";

/**
 * Puts a staged release in the place of an AppImage. After a kill or a power cut at any moment the old program is there
 * or the new one, whole.
 */
export class AppImageReplacement {
  readonly #staged: StagedDesktopUpdate;
  readonly #appImage: string;
  readonly #next: string;
  /** The old program, which comes back when the new one doesn't start. */
  readonly #previous: string;

  constructor(staged: StagedDesktopUpdate, appImage: string) {
    this.#staged = staged;
    this.#appImage = appImage;
    this.#next = `${appImage}${COPY}update-${process.pid}`;
    this.#previous = `${appImage}${COPY}previous-${process.pid}`;
  }

  /** Makes the copies, for which there may be no space. */
  async prepare(): Promise<void> {
    // Whoever quits doesn't wait for us.
    process.on("exit", this.discard);
    await copyProgram(this.#staged.filePath, this.#next);
    // Much may have happened to the staged file while the person was asked.
    await verifyStagedFile(this.#next, this.#staged);
    try {
      await link(this.#appImage, this.#previous);
    } catch (error) {
      // Not every file system has links. But where the person has moved the program, there is none to come back.
      if (!isFileError(error, "ENOENT")) await copyProgram(this.#appImage, this.#previous);
    }
  }

  /** @param start fails when the new program doesn't run */
  async replace(start: () => Promise<void>): Promise<void> {
    // The copy has lain beside the program while all else stopped.
    await verifyStagedFile(this.#next, this.#staged);
    await rename(this.#next, this.#appImage);
    syncDirectory(dirname(this.#appImage));
    try {
      await start();
    } catch (error) {
      // There is none when the person had moved it.
      await rename(this.#previous, this.#appImage).catch(() => {});
      throw error;
    }
  }

  /** Removes what is left of the copies. */
  readonly discard = (): void => {
    process.off("exit", this.discard);
    try {
      for (const copy of [this.#next, this.#previous]) rmSync(copy, { force: true });
    } catch {
      // The next start tries again.
    }
  };
}

/** Done when the copy has reached the disk. */
async function copyProgram(from: string, to: string): Promise<void> {
  await requireSpace(dirname(to), (await stat(from)).size);
  await copyFile(from, to, constants.COPYFILE_EXCL);
  await using copy = await open(to);
  await copy.chmod(0o755);
  await copy.sync();
}

/** Removes what updates that were killed have left beside the program: as much as the program itself. */
export async function removeAbandonedCopies(appImage: string): Promise<void> {
  const directory = dirname(appImage);
  try {
    for (const name of await readdir(directory)) {
      if (!name.startsWith(basename(appImage) + COPY)) continue;
      const maker = Number(name.slice(name.lastIndexOf("-") + 1));
      // The desktop of another profile may be replacing the same program.
      const isInUse = maker !== process.pid && isRunning(processStat(maker));
      // What isn't a file, or somebody else's, stays.
      if (!isInUse) await rm(join(directory, name), { force: true }).catch(() => {});
    }
  } catch {
    // They are in nobody's way.
  }
}
