// Where the profiles of an engine lie that many tabs share.
import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, readdirSync, readlinkSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { DISK_FULL, writingFailure } from "@quillmoor/private-files/writing-failure";

const PREFIX = "fresh-";

/** The engine may still have any other in its memory, and write there. */
export function newProfileName(): string {
  return PREFIX + randomUUID();
}

/**
 * An engine that finds no room for a site's storage begins that anew, and all that the site has kept is lost. So none opens a
 * profile on a full disk.
 */
export function needRoom(directory: string): void {
  const code = writingFailure(directory);
  if (code === "ENOSPC" || code === "EDQUOT") throw Object.assign(new Error(DISK_FULL), { code: "ENOSPC" });
}

/**
 * Deletes a profile at once, although the engine may keep it for a while. A file in its place lets the engine write nothing more
 * there.
 */
export async function deleteProfile(directory: string): Promise<void> {
  if (!existsSync(directory)) return;
  const moved = join(dirname(directory), newProfileName());
  renameSync(directory, moved);
  try {
    writeFileSync(directory, "");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EISDIR") throw error;
    // The engine was faster.
    await deleteProfile(directory);
  } finally {
    await rm(moved, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Deletes those that no tab has taken before their engine ended, and what is left of others. */
export async function forgetFreshProfiles(directory: string): Promise<void> {
  const names = readdirSync(directory);
  const taken = names.map((name) => linkAt(join(directory, name)));
  const left = names.filter((name) => name.startsWith(PREFIX) && !taken.includes(name));
  await Promise.allSettled(left.map((name) => rm(join(directory, name), { recursive: true, force: true })));
}

/**
 * A tab's place once was its profile itself, and before that, an engine of its own had that one level further down. A crash may
 * come between any two of these steps.
 */
export async function linkOldProfile(place: string): Promise<void> {
  const link = `${place}.link`;
  if (!existsSync(link) && lstatSync(place, { throwIfNoEntry: false })?.isDirectory()) {
    await rm(link, { force: true });
    const name = newProfileName();
    symlinkSync(name, link);
    const own = join(place, "Default");
    renameSync(existsSync(own) ? own : place, join(dirname(place), name));
  }
  if (!existsSync(link)) return;
  await rm(place, { recursive: true, force: true });
  renameSync(link, place);
}

/** Null for all that is no link. */
export function linkAt(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
