import { statSync } from "node:fs";
import type { MenuItem } from "./contract/tray.ts";

/** The first image of a tray icon that is there and isn't empty. */
export function trayImage(icon: { path: string; fallback?: string }): string {
  for (const path of [icon.path, icon.fallback]) {
    if (path !== undefined && (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0) return path;
  }
  throw new Error("Packaged tray icon is missing");
}

/** The person has chosen the item: a check box changes, a radio item is checked now. */
export function chooseItem(item: MenuItem): void {
  if (item.enabled !== false) item.click?.(item.kind === "checkbox" ? item.checked !== true : item.kind === "radio");
}
