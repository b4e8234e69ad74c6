import { constants } from "node:fs";
import { chmod, copyFile, link, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { syncDirectory, syncFile } from "@quillmoor/private-files/private-files";
import type { StagedDesktopUpdate } from "./desktop-update-state.ts";
import { verifyStagedFile } from "./release-file.ts";

/**
 * Puts a staged release in the place of an AppImage and starts it. After a kill or a power cut at any moment the old
 * program is there or the new one, whole. When the new one doesn't start, the old one comes back.
 */
export async function replaceAppImage(
  staged: StagedDesktopUpdate,
  appImage: string,
  start: () => Promise<void>,
): Promise<void> {
  const next = `${appImage}.quillmoor-update-${process.pid}`;
  const previous = `${appImage}.quillmoor-previous`;
  try {
    await rm(next, { force: true });
    await copyFile(staged.filePath, next, constants.COPYFILE_EXCL);
    // The copy itself: much may have happened to the staged file while the person was asked and all else stopped.
    await verifyStagedFile(next, staged);
    await chmod(next, 0o755);
    syncFile(next);
    await rm(previous, { force: true });
    // Not every file system has links, and the person may have moved the program. Then there is no way back.
    await link(appImage, previous).catch(() => {});
    await rename(next, appImage);
    syncDirectory(dirname(appImage));
    try {
      await start();
    } catch (error) {
      await rename(previous, appImage).catch(() => {});
      throw error;
    }
  } finally {
    await rm(next, { force: true });
    await rm(previous, { force: true });
  }
}
