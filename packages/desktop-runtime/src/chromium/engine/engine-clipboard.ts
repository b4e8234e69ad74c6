import { pageScript } from "../../page-script.ts";
import type { ClipboardContent } from "../page-world/clipboard.ts";
import { PASTE_KEY } from "../page-world/clipboard-keys.ts";
import { type Engine, OWN_ADDRESS } from "./engine.ts";
import type { Session } from "./pipe-client.ts";

let script: string | undefined;

/**
 * Only a page can use the clipboard that all pages of an engine share. Each web page could hear what is in there: so a page of
 * ours stays open for it.
 */
const ownPages = new WeakMap<Engine, Promise<Session>>();

/** Also with a picture. What it doesn't take leaves it empty: a page would else get what was there before. */
export async function fillClipboard(engine: Engine, content: ClipboardContent): Promise<void> {
  const fill = async (what: ClipboardContent) => run(await ownPage(engine), `quillmoorCopy(${JSON.stringify(what)})`);
  await fill(content).catch(() => fill({ texts: { "text/plain": "" }, pictures: [] }));
}

/** Null when nothing was copied since the last copy began. */
export async function readClipboard(engine: Engine): Promise<ClipboardContent | null> {
  const page = await ownPage(engine);
  await page.send("Input.dispatchKeyEvent", PASTE_KEY);
  return (await run(page, "quillmoorPasted")) as ClipboardContent | null;
}

function ownPage(engine: Engine): Promise<Session> {
  const known = ownPages.get(engine);
  if (known !== undefined) return known;
  const page = open(engine);
  ownPages.set(engine, page);
  page.catch(() => ownPages.delete(engine));
  return page;
}

async function open(engine: Engine): Promise<Session> {
  const page = await engine.openOwn();
  const { promise: isThere, resolve } = Promise.withResolvers<unknown>();
  page.on("ended", () => resolve(null));
  // What a web page copies may be too much for it.
  page.on("Inspector.targetCrashed", () => {
    ownPages.delete(engine);
    engine.browser.send("Target.closeTarget", { targetId: page.targetId! }).catch(() => {}); // The engine has ended.
  });
  page.on("Runtime.executionContextCreated", ({ context }) => {
    if (OWN_ADDRESS.startsWith(`${context.origin}/`)) resolve(context);
  });
  const permit = (allowWithoutSanitization: boolean) => {
    const permission = { name: "clipboard-write", allowWithoutSanitization };
    return engine.setPermission(page, undefined, { permission, origin: OWN_ADDRESS, setting: "granted" });
  };
  await Promise.all([
    // A page without the focus may not write.
    page.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
    permit(false),
    // This one counts once the press is 5 s ago: a large picture takes longer, and so does a busy machine.
    permit(true),
    page.send("Inspector.enable"),
    page.send("Runtime.enable"),
    page.send("Runtime.runIfWaitingForDebugger"),
    isThere,
  ]);
  script ??= pageScript(import.meta.url, "clipboard");
  await run(page, script);
  return page;
}

async function run(page: Session, expression: string): Promise<unknown> {
  const call = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
  const { result, exceptionDetails } = await page.send("Runtime.evaluate", call);
  if (exceptionDetails !== undefined) throw new Error(exceptionDetails.exception?.description);
  return result.value;
}
