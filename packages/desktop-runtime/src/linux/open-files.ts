import { readdirSync, readlinkSync } from "node:fs";
import { join } from "node:path";

/** Whether a process of this user has a file open below the directory. */
export function isInUse(directory: string): boolean {
  return readdirSync("/proc").some((name) => /^\d+$/.test(name) && hasOpen(join("/proc", name, "fd"), `${directory}/`));
}

function hasOpen(files: string, place: string): boolean {
  try {
    return readdirSync(files).some((file) => targetOf(join(files, file)).startsWith(place));
  } catch {
    // It has ended, or is somebody else's.
    return false;
  }
}

function targetOf(link: string): string {
  try {
    return readlinkSync(link);
  } catch {
    // It was closed meanwhile.
    return "";
  }
}
