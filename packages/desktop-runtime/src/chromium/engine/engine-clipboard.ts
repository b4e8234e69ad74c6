import { pageScript } from "../../page-script.ts";
import type { ClipboardContent } from "../page-world/clipboard.ts";
import { type Engine, OWN_ADDRESS } from "./engine.ts";

let script: string | undefined;

/**
 * Fills the clipboard that all pages of an engine share, also with a picture. Only a page can do that, and the person's own may
 * not be allowed to: a page of ours opens for it, and closes again.
 */
export async function fillClipboard(engine: Engine, content: ClipboardContent): Promise<void> {
  const page = await engine.openOwn();
  try {
    const { promise: isThere, resolve } = Promise.withResolvers<unknown>();
    page.on("ended", () => resolve(null));
    page.on("Runtime.executionContextCreated", ({ context }) => {
      if (OWN_ADDRESS.startsWith(`${context.origin}/`)) resolve(context);
    });
    const permission = { name: "clipboard-write" };
    await Promise.all([
      // A page without the focus may not write.
      page.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
      engine.browser.send("Browser.setPermission", { permission, origin: OWN_ADDRESS, setting: "granted" }),
      page.send("Runtime.enable"),
      page.send("Runtime.runIfWaitingForDebugger"),
      isThere,
    ]);
    script ??= pageScript(import.meta.url, "clipboard");
    const expression = `const content = ${JSON.stringify(content)}; ${script}; written`;
    const answer = await page.send("Runtime.evaluate", { expression, awaitPromise: true, userGesture: true });
    if (answer.exceptionDetails !== undefined) throw new Error(answer.exceptionDetails.exception?.description);
  } finally {
    await engine.browser.send("Target.closeTarget", { targetId: page.targetId! }).catch(() => {}); // The engine has ended.
  }
}
