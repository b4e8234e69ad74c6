import { statSync } from "node:fs";

/** The first image of a tray icon that is there and isn't empty. */
export function trayImage(icon: { path: string; fallback?: string }): string {
  for (const path of [icon.path, icon.fallback]) {
    if (path !== undefined && (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0) return path;
  }
  throw new Error("Packaged tray icon is missing");
}
