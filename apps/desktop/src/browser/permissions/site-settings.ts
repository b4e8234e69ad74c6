import type { Question } from "@quillmoor/desktop-runtime/contract/runtime";
import type { DesktopState } from "../../desktop-state.ts";
import { originOf } from "./guest-requests.ts";
import { PERMISSION_KINDS } from "./kinds.ts";

type SiteSettingsAction = "permissions" | "clear-data";

/** Lets the person take back what the site in a tab may do, or delete all that the tab keeps. */
export async function changeSiteSettings(
  desktop: DesktopState,
  guestId: number,
  action: SiteSettingsAction,
): Promise<{ changed: boolean }> {
  const { runtime, browserGuests, mainWindow } = desktop;
  if (browserGuests === null || mainWindow === null) throw new Error("Browser page is unavailable");
  const { guest } = browserGuests.require(guestId);
  const origin = originOf(guest.url());
  if (origin === null) throw new Error("当前页面没有网站权限");
  const decisions = desktop.sitePermissions!;
  const { storagePath } = guest.partition;

  const question =
    action === "clear-data"
      ? CLEAR_DATA
      : permissionsQuestion(origin, (kind) => decisions.check(storagePath, origin, kind));
  const { response } = await runtime.ask({ ...question, defaultButton: 0, cancelButton: 0 }, mainWindow);
  if (response !== 1) return { changed: false };
  if (guest.destroyed || originOf(guest.url()) !== origin) throw new Error("页面已改变，请重新操作");

  decisions.revoke(storagePath, origin);
  // This loads the page anew as well.
  if (action === "clear-data") await guest.partition.clear();
  else guest.reload();
  return { changed: true };
}

type SettingsQuestion = Omit<Question, "defaultButton" | "cancelButton">;

const CLEAR_DATA: SettingsQuestion = {
  kind: "warning",
  message: "清除此浏览器标签的网站数据？",
  detail: "将清除此标签独立分区中的 Cookie、缓存及网站存储，网站可能退出登录。不会影响其他标签。",
  buttons: ["取消", "清除数据"],
};

function permissionsQuestion(origin: string, isAllowed: (kind: string) => boolean): SettingsQuestion {
  const states = PERMISSION_KINDS.map((kind) => `${kind}: ${isAllowed(kind) ? "已允许" : "未允许"}`);
  return {
    kind: "info",
    message: `网站权限：${origin}`,
    detail: [...states, "撤销后会重新加载页面，停止当前页面使用这些权限。"].join("\n"),
    buttons: ["取消", "撤销权限并重新加载"],
  };
}
