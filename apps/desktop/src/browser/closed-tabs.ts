import type { Partition } from "@quillmoor/desktop-runtime/contract/partition";
import type { Question } from "@quillmoor/desktop-runtime/contract/runtime";
import { isRecord } from "@quillmoor/encoding/value-rules";
import { browserMetadataKeys } from "@quillmoor/workbench-runtime/browser-metadata-keys";
import { refusal } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";
import { readBrowserMetadata, writeBrowserMetadata } from "./browser-metadata.ts";
import { browserPartition } from "./partitions.ts";

/** Deletes what closed tabs have left behind, if the person wants it. A tab that is open, or opened meanwhile, keeps all. */
export async function clearClosedTabs(desktop: DesktopState): Promise<{ cleared: number }> {
  const { runtime, mainWindow } = desktop;
  if (mainWindow === null) throw refusal("quillmoor:browser-clear-closed-data");
  const open = openPartitions(desktop);
  const retired = partitionsOf(desktop, retiredStorageIds(desktop));
  const closed = new Set(retired.filter((partition) => !open.includes(partition)));
  const question: Question = {
    kind: "warning",
    message: `清理 ${closed.size} 个已关闭标签的网站数据？`,
    detail: "将删除这些标签留下的 Cookie、缓存和网站存储，不影响当前打开的标签。",
    buttons: ["取消", "清理"],
    defaultButton: 0,
    cancelButton: 0,
  };
  if ((await runtime.ask(question, mainWindow)).response !== 1) return { cleared: 0 };

  let cleared = 0;
  for (const partition of closed) {
    if (!openPartitions(desktop).includes(partition)) {
      desktop.sitePermissions!.clearPartition(partition.storagePath);
      await partition.clear();
      cleared++;
    }
    // At once, from the list as it is now: a tab that is closed from here on leaves new data behind.
    const left = retiredStorageIds(desktop).filter((id) => !partitionsOf(desktop, [id]).includes(partition));
    writeBrowserMetadata(desktop.browserMetadata!, browserMetadataKeys.retiredStorage, JSON.stringify(left));
  }
  return { cleared };
}

/** Those that the page has written down, which may be out of date, and those of the tabs that are there. */
function openPartitions(desktop: DesktopState): Partition[] {
  const shown = desktop.browserGuests?.pages ?? [];
  return [...partitionsOf(desktop, openStorageIds(desktop)), ...shown.map(({ partition }) => partition)];
}

/** To be compared instead of storage ids, which can be written in two ways. */
function partitionsOf({ runtime }: DesktopState, storageIds: unknown[]): Partition[] {
  const names = storageIds.map(browserPartition).filter((name) => name !== null);
  return names.map((name) => runtime.partition(name));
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
