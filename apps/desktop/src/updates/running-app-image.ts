import { realpathSync } from "node:fs";
import { sep } from "node:path";

/**
 * The AppImage that this program runs from, or null. The variables alone don't tell: every program that is started from
 * an AppImage inherits them, and would take that file for its own.
 */
export function runningAppImage(): string | null {
  const { APPIMAGE = "", APPDIR = "" } = process.env;
  if (APPIMAGE.trim() === "" || APPDIR === "") return null;
  try {
    const inside = realpathSync(process.execPath).startsWith(realpathSync(APPDIR) + sep);
    return inside ? APPIMAGE.trim() : null;
  } catch {
    // The directory is gone, so we can't be in it.
    return null;
  }
}
