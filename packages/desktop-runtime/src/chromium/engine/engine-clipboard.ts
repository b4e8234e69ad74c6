import { pageScript } from "../../page-script.ts";
import type { ClipboardTexts } from "../page-world/clipboard.ts";
import type { Engine } from "./engine.ts";

export interface ClipboardContent {
  texts: ClipboardTexts;
  /** As a data URL. */
  picture: string | undefined;
}

/** No server can have it. So no page of the person's has its permission, and nothing that a site has kept answers there. */
const ADDRESS = "https://clipboard.invalid/";

let script: string | undefined;

/**
 * Fills the clipboard that all pages of an engine share, also with a picture. Only a page can do that, and the person's own may
 * not be allowed to: a page of ours opens for it, and closes again.
 */
export async function fillClipboard(engine: Engine, content: ClipboardContent): Promise<void> {
  const { browser } = engine;
  const page = await engine.openUnseen(ADDRESS);
  try {
    page.on("Fetch.requestPaused", ({ requestId }) => {
      page.send("Fetch.fulfillRequest", { requestId, responseCode: 200 }).catch(() => {}); // It went meanwhile.
    });
    const permission = { name: "clipboard-write" };
    await Promise.all([
      page.send("Fetch.enable", {}),
      // A page without the focus may not write.
      page.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
      browser.send("Browser.setPermission", { permission, origin: ADDRESS, setting: "granted" }),
      page.send("Runtime.runIfWaitingForDebugger"),
    ]);
    script ??= pageScript(import.meta.url, "clipboard");
    const expression = `const content = ${JSON.stringify(content)}; ${script}; written`;
    const answer = await page.send("Runtime.evaluate", { expression, awaitPromise: true, userGesture: true });
    if (answer.exceptionDetails !== undefined) throw new Error(answer.exceptionDetails.exception?.description);
  } finally {
    await browser.send("Target.closeTarget", { targetId: page.targetId! }).catch(() => {}); // The engine has ended.
  }
}
