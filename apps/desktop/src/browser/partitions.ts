/** Whether a tab of the browser may keep its data under this name: never where the desktop or a server keeps its own. */
export function isBrowserPartition(name: string): boolean {
  return /^persist:quillmoor-browser:browser-[a-zA-Z0-9-]+$/.test(name);
}

/** Where the tab with this storage id keeps its data; null when the workbench page can't have given such an id. */
export function browserPartition(storageId: unknown): string | null {
  if (typeof storageId !== "string" || !/^browser[:-][a-zA-Z0-9-]+$/.test(storageId)) return null;
  return `persist:quillmoor-browser:${storageId.replace("browser:", "browser-")}`;
}
