import type { Caller } from "@quillmoor/desktop-runtime/contract/bridge";
import type { DesktopState } from "../desktop-state.ts";

/** What a guard needs to know of the desktop. */
export type CallerContext = Pick<DesktopState, "mainPage" | "rendererOrigin">;

/** Whether the workbench page itself calls: the main page's main frame, on the origin that we serve it from. */
export function trustedLoginCaller({ mainPage, rendererOrigin }: CallerContext, caller: Caller): boolean {
  return (
    caller.page === mainPage &&
    caller.mainFrame &&
    rendererOrigin !== null &&
    caller.frameUrl.startsWith(`${rendererOrigin}/`)
  );
}
