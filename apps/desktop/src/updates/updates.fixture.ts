import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { ReleaseFeed } from "@quillmoor/stand-ins/release-feed";
import { DesktopUpdateCoordinator, type DesktopUpdateOptions } from "./desktop-update-coordinator.ts";

/** A desktop of version 1.1.0 that can install what a feed of its own offers. */
export async function openUpdates(context: TestContext, changes: Partial<DesktopUpdateOptions> = {}) {
  const feed = await ReleaseFeed.start();
  const updatesDirectory = mkdtempSync(join(tmpdir(), "quillmoor-updates-"));
  const opened: DesktopUpdateCoordinator[] = [];
  context.after(async () => {
    for (const updates of opened) await updates.close();
    await feed.close();
    rmSync(updatesDirectory, { recursive: true });
  });
  const start = async (startChanges: Partial<DesktopUpdateOptions> = {}) => {
    const updates = new DesktopUpdateCoordinator({
      platform: "darwin",
      mode: "in-place",
      disabledReason: null,
      currentVersion: "1.1.0",
      updatesDirectory,
      releasesOrigin: feed.origin,
      allowHttpLoopback: true,
      openExternalUrl: async () => {},
      applyStagedInstall: async () => "cancelled",
      onChange() {},
      ...changes,
      ...startChanges,
    });
    opened.push(updates);
    await updates.initialize();
    return updates;
  };
  return { feed, updatesDirectory, downloads: join(updatesDirectory, "downloads"), updates: await start(), start };
}
