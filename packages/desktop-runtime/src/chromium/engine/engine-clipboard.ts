import { pageScript } from "../../page-script.ts";
import { pause } from "../../pause.ts";
import { type ClipboardContent, NOTHING } from "../page-world/clipboard.ts";
import { PASTE_KEY } from "../page-world/clipboard-keys.ts";
import { closePage, type Engine, OWN_ADDRESS, onePerEngine } from "./engine.ts";
import type { Session } from "./pipe-client.ts";

/** A page that hangs keeps the others from the clipboard for no longer. */
const PATIENCE_MS = 5000;

/** The clipboard that all pages of an engine share. They have it one after another, and each leaves it empty. */
export class EngineClipboard {
  static readonly of = onePerEngine((engine) => new EngineClipboard(engine));
  readonly #engine: Engine;
  /** Only a page can use it, and a web page would hear what is in there: so one of ours stays open for it. */
  #page: Promise<Session> | null = null;
  /** Done when nobody has it any more. */
  #isFree: Promise<unknown> = Promise.resolve();

  private constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** A page may paste this while the action lasts. What the clipboard doesn't take, it has as nothing. */
  paste(content: ClipboardContent, action: () => Promise<unknown>): Promise<void> {
    return this.#inTurn(async () => {
      await this.#fill(content).catch(() => this.#fill(NOTHING));
      await inTime(action());
      await this.#fill(NOTHING);
    });
  }

  /** What a page has copied, at the latest by this action. Null when it has copied nothing. */
  copy(action: () => Promise<unknown> = async () => {}): Promise<ClipboardContent | null> {
    return this.#inTurn(async () => {
      await inTime(action());
      const page = await this.#ownPage();
      await page.send("Input.dispatchKeyEvent", PASTE_KEY);
      return (await run(page, "quillmoorCopied")) as ClipboardContent | null;
    });
  }

  #inTurn<Result>(action: () => Promise<Result>): Promise<Result> {
    const turn = this.#isFree.then(action);
    // Whatever went wrong. Then the engine may have ended, too.
    this.#isFree = turn.catch(() => this.#fill(NOTHING)).catch(() => {});
    return turn;
  }

  async #fill(content: ClipboardContent): Promise<void> {
    await run(await this.#ownPage(), `quillmoorCopy(${JSON.stringify(content)})`);
  }

  #ownPage(): Promise<Session> {
    this.#page ??= this.#openPage().catch((error) => {
      this.#page = null;
      throw error;
    });
    return this.#page;
  }

  async #openPage(): Promise<Session> {
    const engine = this.#engine;
    const page = await engine.openOwn();
    const { promise: isThere, resolve } = Promise.withResolvers<unknown>();
    page.on("ended", () => resolve(null));
    // What a web page copies may be too much for it.
    page.on("Inspector.targetCrashed", () => {
      this.#page = null;
      void closePage(page);
    });
    page.on("Runtime.executionContextCreated", ({ context }) => {
      if (OWN_ADDRESS.startsWith(`${context.origin}/`)) resolve(context);
    });
    const permit = (allowWithoutSanitization: boolean) => {
      const permission = { name: "clipboard-write", allowWithoutSanitization };
      return engine.setPermission(page, { permission, origin: OWN_ADDRESS, setting: "granted" });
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
}

let script: string | undefined;

async function run(page: Session, expression: string): Promise<unknown> {
  const call = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
  const { result, exceptionDetails } = await page.send("Runtime.evaluate", call);
  if (exceptionDetails !== undefined) throw new Error(exceptionDetails.exception?.description);
  return result.value;
}

async function inTime(heard: Promise<unknown>): Promise<void> {
  await Promise.race([heard, pause(PATIENCE_MS)]);
}
