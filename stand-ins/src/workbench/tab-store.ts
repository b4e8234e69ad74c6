import { browserMetadataKeys } from "@quillmoor/workbench-runtime/browser-metadata-keys";
import type { DesktopBridge } from "./desktop-bridge.ts";

const { tabs: TABS, storage: STORAGE, retiredStorage: RETIRED } = browserMetadataKeys;

interface StoredTabs {
  readonly isOpen: boolean;
  readonly selected: string | null;
  readonly tabs: readonly { readonly id: string; readonly url: string; readonly title: string }[];
}

/** Where a tab keeps its cookies and the like. */
export function storageIdOf(tabId: string): string {
  return `browser-${tabId}`;
}

/** Keeps the tabs for the next start. */
export class TabStore {
  readonly #state: DesktopBridge["browserState"];
  #next: StoredTabs | null = null;
  #isWriting = false;

  constructor(state: DesktopBridge["browserState"]) {
    this.#state = state;
  }

  async read(): Promise<StoredTabs> {
    const { [TABS]: text } = await this.#state.read();
    return text === undefined ? { isOpen: false, selected: null, tabs: [] } : JSON.parse(text);
  }

  /** Only the newest state is written, when there are many at once. */
  async save(tabs: StoredTabs): Promise<void> {
    this.#next = tabs;
    if (this.#isWriting) return;
    this.#isWriting = true;
    try {
      for (let next = this.#take(); next; next = this.#take()) await this.#write(next);
    } finally {
      this.#isWriting = false;
    }
  }

  #take(): StoredTabs | null {
    const next = this.#next;
    this.#next = null;
    return next;
  }

  /** The desktop learns too where open tabs have their data, and where closed ones have left some that it may clear. */
  async #write(stored: StoredTabs): Promise<void> {
    const known = await this.#state.read();
    const open = Object.fromEntries(stored.tabs.map(({ id }) => [id, storageIdOf(id)]));
    const used: string[] = [
      ...JSON.parse(known[RETIRED] ?? "[]"),
      ...Object.values(JSON.parse(known[STORAGE] ?? "{}")),
    ];
    const retired = used.filter((id) => !Object.values(open).includes(id));
    for (const [key, value] of [
      [RETIRED, [...new Set(retired)]],
      [STORAGE, open],
      [TABS, stored],
    ] as const) {
      const text = JSON.stringify(value);
      if (known[key] !== text) await this.#state.write(key, text);
    }
  }
}
