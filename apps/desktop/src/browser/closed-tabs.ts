import type { Partition } from "@quillmoor/desktop-runtime/contract/partition";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { browserMetadataKeys } from "@quillmoor/workbench-runtime/browser-metadata-keys";
import { refusal } from "../bridge/channels.ts";
import type { DesktopState } from "../desktop-state.ts";
import { readBrowserMetadata, writeBrowserMetadata } from "./browser-metadata.ts";
import { browserPartition } from "./partitions.ts";

/** Deletes what closed tabs have left behind, if the person wants it. A tab that is open, or opened meanwhile, keeps all. */
export async function clearClosedTabs(desktop: DesktopState): Promise<{ cleared: number }> {
  const { runtime, mainWindow } = desktop;
  if (mainWindow === null) throw refusal("quillmoor:browser-clear-closed-data");
  const partitionOf = (storageId: unknown): Partition | null => {
    const name = browserPartition(storageId);
    return name === null ? null : runtime.partition(name);
  };
  const openPartitions = () => {
    const stored = openStorageIds(desktop).map(partitionOf);
    return new Set([...stored, ...(desktop.browserGuests?.pages ?? []).map((guest) => guest.partition)]);
  };

  const open = openPartitions();
  const closed = new Set(
    retiredStorageIds(desktop)
      .map(partitionOf)
      .filter((partition) => partition !== null)
      .filter((partition) => !open.has(partition)),
  );
  const question = {
    kind: "warning" as const,
    message: `清理 ${closed.size} 个已关闭标签的网站数据？`,
    detail: "将删除这些标签留下的 Cookie、缓存和网站存储，不影响当前打开的标签。",
    buttons: ["取消", "清理"],
    defaultButton: 0,
    cancelButton: 0,
  };
  if ((await runtime.ask(question, mainWindow)).response !== 1) return { cleared: 0 };

  let cleared = 0;
  for (const partition of closed) {
    if (!openPartitions().has(partition)) {
      desktop.sitePermissions!.clearPartition(partition.storagePath);
      await partition.clear();
      cleared++;
    }
    // At once, from the list as it is now: whatever is closed from here on leaves new data behind.
    const left = retiredStorageIds(desktop).filter((storageId) => partitionOf(storageId) !== partition);
    writeBrowserMetadata(desktop.browserMetadata!, browserMetadataKeys.retiredStorage, JSON.stringify(left));
  }
  return { cleared };
}

function openStorageIds({ browserMetadata }: DesktopState): unknown[] {
  const stored: unknown = JSON.parse(readBrowserMetadata(browserMetadata!)[browserMetadataKeys.storage] ?? "{}");
  // Without the list, every tab would count as closed.
  if (!isRecord(stored)) throw new Error("Invalid browser storage");
  return Object.values(stored);
}

function retiredStorageIds({ browserMetadata }: DesktopState): unknown[] {
  const stored: unknown = JSON.parse(readBrowserMetadata(browserMetadata!)[browserMetadataKeys.retiredStorage] ?? "[]");
  if (!Array.isArray(stored)) throw new Error("Invalid retired browser storage");
  return stored;
}
