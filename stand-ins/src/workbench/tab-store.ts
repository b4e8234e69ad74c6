import { browserMetadataKeys } from "@quillmoor/workbench-runtime/browser-metadata-keys";
import type { DesktopBridge } from "./desktop-bridge.ts";
import { NewestWriter } from "./newest-writer.ts";

const { tabs: TABS, storage: STORAGE, retiredStorage: RETIRED } = browserMetadataKeys;

// The desktop keeps 64 KiB for all tabs, and some pages have a whole drawing in their address.
const MAX_ADDRESS_LENGTH = 4000;
const MAX_TITLE_LENGTH = 200;

interface StoredTab {
  readonly id: string;
  readonly url: string;
  readonly title: string;
}

interface StoredTabs {
  readonly isOpen: boolean;
  readonly selected: string | null;
  readonly tabs: readonly StoredTab[];
}

/** Where a tab keeps its cookies and the like. */
export function storageIdOf(tabId: string): string {
  return `browser-${tabId}`;
}

/** Keeps the tabs for the next start. */
export class TabStore {
  readonly #state: DesktopBridge["browserState"];
  readonly #writer = new NewestWriter((tabs: StoredTabs) => this.#write(tabs));

  constructor(state: DesktopBridge["browserState"]) {
    this.#state = state;
  }

  async read(): Promise<StoredTabs> {
    const { [TABS]: text } = await this.#state.read();
    return text === undefined ? { isOpen: false, selected: null, tabs: [] } : JSON.parse(text);
  }

  save(tabs: StoredTabs): Promise<void> {
    return this.#writer.save(tabs);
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
      [TABS, { ...stored, tabs: stored.tabs.map(shortened) }],
    ] as const) {
      const text = JSON.stringify(value);
      if (known[key] !== text) await this.#state.write(key, text);
    }
  }
}

/** With too long an address, the tab comes back at the first page of its site. */
function shortened({ id, url, title }: StoredTab): StoredTab {
  const address = url.length > MAX_ADDRESS_LENGTH ? new URL(url).origin : url;
  return { id, url: address, title: title.slice(0, MAX_TITLE_LENGTH) };
}
