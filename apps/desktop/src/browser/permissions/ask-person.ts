import type { Question } from "@quillmoor/desktop-runtime/contract/runtime";
import type { DesktopState } from "../../desktop-state.ts";
import { readBrowserEntry } from "../browser-metadata.ts";
import { BrowserPermissionPolicy, type PermissionPromptResult } from "./browser-permission-policy.ts";
import { type BrowserPermissionKind, PERMISSION_LABELS } from "./kinds.ts";

/** What the person allows sites, kept in the profile. Its browser storage must be open by now. */
export function createSitePermissions(desktop: DesktopState): BrowserPermissionPolicy {
  const storage = desktop.browserMetadata!;
  return new BrowserPermissionPolicy(
    {
      read: () => readBrowserEntry(storage, "permissions"),
      write: (decisions) => storage.write("permissions", JSON.stringify(decisions)),
    },
    (origin, kind, withdrawn) => askPerson(desktop, origin, kind, withdrawn),
  );
}

async function askPerson(
  { runtime, mainWindow }: DesktopState,
  origin: string,
  kind: BrowserPermissionKind,
  withdrawn: AbortSignal,
): Promise<PermissionPromptResult> {
  if (mainWindow === null || mainWindow.destroyed) return { allow: false, remember: false };
  const question: Question = {
    kind: "question",
    message: `${origin} 请求使用${PERMISSION_LABELS[kind]}`,
    detail: "只授权给当前网站。可从浏览器的“网站权限”入口撤销。",
    buttons: ["不允许", "允许"],
    defaultButton: 0,
    cancelButton: 0,
    checkbox: "记住此网站的选择",
  };
  const { response, checkboxChecked } = await runtime.ask(question, mainWindow, withdrawn);
  return { allow: response === 1, remember: checkboxChecked };
}
