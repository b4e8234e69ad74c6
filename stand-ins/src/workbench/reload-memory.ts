/// <reference lib="dom" />

/** Where a page keeps what a reload, as by F5, would else lose: the browser keeps no fields of a page that isn't to be stored. */
export type ReloadMemory = Pick<Storage, "getItem" | "setItem" | "removeItem">;

export function remember(memory: ReloadMemory, key: string, text: string): void {
  try {
    memory.setItem(key, text);
  } catch {
    // It is full. What was kept before isn't true any more.
    memory.removeItem(key);
  }
}
