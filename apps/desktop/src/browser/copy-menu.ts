import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";
import { register } from "../bridge/register.ts";
import type { DesktopState } from "../desktop-state.ts";

const MAX_CLIPBOARD_LENGTH = 65_536;

interface RemoteBrowserMenuItem {
  readonly id: "copy" | "copy-link";
  readonly label: string;
  readonly enabled: boolean;
}

interface RemoteBrowserClipboardData {
  readonly text?: string;
  readonly html?: string;
}

/**
 * Menu and clipboard for a page that runs elsewhere and is only drawn in the workbench page. One menu is open at a time, and
 * none outlives the focus of its window.
 */
export function registerCopyMenuRequests(desktop: DesktopState): void {
  const { runtime } = desktop;
  let open: { readonly id: string; close(): void } | null = null;

  register(desktop, "quillmoor:remote-browser-menu-show", async (_caller, id, x, y, items) => {
    const { mainWindow } = desktop;
    if (mainWindow === null || mainWindow.destroyed || !isMenuId(id) || !isPlace(x) || !isPlace(y)) throw invalidMenu();
    const offered = requireItems(items);
    open?.close();
    const { width, height } = mainWindow.contentSize();
    const at = { x: clamp(Math.round(x), width - 1), y: clamp(Math.round(y), height - 1) };
    const menu = mainWindow.popUpMenu(
      offered.map(({ label, enabled }) => ({ label, enabled })),
      at,
    );
    const shown = { id, close: () => menu.close() };
    open = shown;
    const chosen = await menu.chosen;
    if (open === shown) open = null;
    return chosen === null ? null : offered[chosen]!.id;
  });
  register(desktop, "quillmoor:remote-browser-menu-cancel", (_caller, id) => {
    if (open?.id === id) open?.close();
  });
  runtime.on("windowBlur", () => open?.close());

  register(desktop, "quillmoor:remote-browser-clipboard-write", (_caller, data) =>
    runtime.writeClipboard(requireClipboardData(data)),
  );
}

function invalidMenu(): Error {
  return new Error("Invalid browser menu");
}

function isMenuId(id: unknown): id is string {
  return typeof id === "string" && /^[a-zA-Z0-9-]{20,100}$/.test(id);
}

function isPlace(value: unknown): value is number {
  return Number.isFinite(value);
}

function clamp(value: number, max: number): number {
  return Math.max(0, Math.min(value, max));
}

function requireItems(items: unknown): RemoteBrowserMenuItem[] {
  if (!Array.isArray(items) || items.length < 1 || items.length > 2) throw invalidMenu();
  if (!items.every(isMenuItem) || items[0]!.id === items[1]?.id) throw new Error("Invalid browser menu item");
  return items;
}

function isMenuItem(item: unknown): item is RemoteBrowserMenuItem {
  return (
    isRecord(item) &&
    (item.id === "copy" || item.id === "copy-link") &&
    isText(item.label, { max: 100 }) &&
    typeof item.enabled === "boolean"
  );
}

function requireClipboardData(data: unknown): RemoteBrowserClipboardData {
  if (isRecord(data) && hasMembers(data, [], ["text", "html"])) {
    const forms = [data.text, data.html].filter((form) => form !== undefined);
    const areTexts = forms.every((form) => typeof form === "string");
    if (areTexts && forms.length > 0 && forms.join("").length <= MAX_CLIPBOARD_LENGTH) return data;
  }
  throw new Error("Invalid clipboard data");
}
