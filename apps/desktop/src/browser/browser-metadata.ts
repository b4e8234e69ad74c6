import { isRecord } from "@quillmoor/encoding/value-rules";
import { browserMetadataKeys } from "@quillmoor/workbench-runtime/browser-metadata-keys";
import type { PrivateStorage } from "../storage/private-storage.ts";

type MetadataKey = (typeof browserMetadataKeys)[keyof typeof browserMetadataKeys];

/** What the workbench page keeps of its browser: JSON texts by their keys. */
type BrowserMetadata = Partial<Record<MetadataKey, string>>;

const KEYS: readonly MetadataKey[] = Object.values(browserMetadataKeys);

const FORMER_NAMES: BrowserMetadata = {
  [browserMetadataKeys.pages]: "zorn.browser-pages.v1",
  [browserMetadataKeys.tabs]: "zorn.browser-tabs.v1",
  [browserMetadataKeys.bindings]: "zorn.conversation-bindings.v1",
};

export function isMetadataKey(key: unknown): key is MetadataKey {
  return KEYS.some((known) => known === key);
}

export function readBrowserMetadata(storage: PrivateStorage): BrowserMetadata {
  return normalizeBrowserMetadata(readBrowserEntry(storage, "state"));
}

export function writeBrowserMetadata(storage: PrivateStorage, key: MetadataKey, value: string): void {
  storage.write("state", JSON.stringify({ ...readBrowserMetadata(storage), [key]: value }));
}

/**
 * One of the two records in the browser's storage. A file that can't be read counts as an empty one: the storage puts it
 * aside when the entry is written anew.
 */
export function readBrowserEntry(storage: PrivateStorage, name: "permissions" | "state"): Record<string, unknown> {
  let text: string | null;
  try {
    text = storage.read(name);
  } catch {
    return {};
  }
  const entry: unknown = text === null ? {} : JSON.parse(text);
  if (!isRecord(entry)) throw new Error("Invalid browser metadata");
  return entry;
}

export function normalizeBrowserMetadata(stored: Readonly<Record<string, unknown>>): BrowserMetadata {
  const found = KEYS.map((key) => [key, stored[Object.hasOwn(stored, key) ? key : (FORMER_NAMES[key] ?? key)]]);
  return Object.fromEntries(found.filter(([, value]) => typeof value === "string"));
}
