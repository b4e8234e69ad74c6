import { setTimeout as delay } from "node:timers/promises";
import type { Session } from "../engine/pipe-client.ts";
import type { Ending, NextDocument } from "./next-document.ts";
import type { PageNavigation } from "./page-navigation.ts";

/** A page that gives no sign of life for so long is in an endless script. */
const SIGN_MS = 300;
/** How long the end of such a script may take on a busy machine. */
const ENDING_MS = 1000;
/** How long a page may take to say whether it may be left. */
const LEAVING_MS = 1000;
/** Some pages hang or crash again and again. */
const MOST_TRIES = 3;

/** The engine's refusal while it puts a document in place. */
const PLACING = "Not attached to an active page";

export type Step = "back" | "forward" | "reload";

/** What somebody wants a page to show: an address, or a step from where it is. The next wish ends it. */
export class PageWish {
  /** Where it leads, as far as that is known. */
  url: string;
  /** What the engine has begun to load for it. */
  document: NextDocument | null = null;
  /** The person has used the old page since: where that goes now is a newer wish. */
  isOutdated = false;
  readonly #session: Session;
  readonly #frame: PageNavigation;
  readonly #step: Step | null;
  readonly #done = Promise.withResolvers<void>();
  #isOver = false;
  #failure: Error | null = null;

  constructor(session: Session, frame: PageNavigation, url: string, step: Step | null) {
    this.#session = session;
    this.#frame = frame;
    this.url = url;
    this.#step = step;
  }

  /** The old document is still there. */
  get isOpen(): boolean {
    return !this.#isOver && this.document?.ending !== "there";
  }

  /** Done when all of the document is there, or when none comes and that is no failure. */
  async carryOut(): Promise<void> {
    this.#takeSteps().then(this.#done.resolve, this.#done.reject);
    try {
      await this.#done.promise;
    } finally {
      this.#isOver = true;
    }
  }

  stop(why: string): void {
    this.#isOver = true;
    this.#done.reject(new Error(why));
  }

  async #takeSteps(): Promise<void> {
    let ending: Ending;
    let tries = 0;
    do {
      await this.#makeRoom();
      if (this.#isOver) return;
      ending = await this.#go();
      tries++;
    } while (ending === "lost" && tries < MOST_TRIES);
    if (ending === "there") await this.#frame.loaded;
    if (ending !== "refused" && this.#failure !== null) throw this.#failure;
  }

  async #makeRoom(): Promise<void> {
    // What the engine is asked while it puts a document in place may go with the old one.
    while (this.#frame.placing !== null) await this.#frame.placing.ended;
    // While a page is on its way, the engine keeps back what it is asked. A new one can't hang.
    if (this.#frame.isMoving || this.#frame.url === "about:blank") return;
    const sign = this.#session.send("Runtime.evaluate", { expression: "0" }).then(
      () => true,
      () => true,
    );
    if ((await Promise.race([sign, delay(SIGN_MS, false)])) || this.#isOver) return;
    await Promise.race([this.#endScript(), delay(ENDING_MS)]);
  }

  async #go(): Promise<Ending> {
    this.document = null;
    this.#failure = null;
    void this.#pushOn();
    try {
      if (this.#step === null) await this.#load();
      else if (this.#step === "reload") await this.#session.send("Page.reload");
      else await this.#moveInHistory(this.#step === "back" ? -1 : 1);
      // Without a document, it was only another place in the same one.
      return (await (this.document as NextDocument | null)?.ended) ?? "none";
    } catch (error) {
      if ((error as Error).message !== PLACING) throw error;
      await this.#frame.next?.ended;
      return "lost";
    }
  }

  async #load(): Promise<void> {
    // By the protocol and never by a script: else the first request would lack the "strict" cookies.
    const { errorText } = await this.#session.send("Page.navigate", { url: this.url });
    if (errorText !== undefined) this.#failure = new Error(`${this.url} didn't load: ${errorText}`);
    // Else a document comes all the same, which says so.
    if (errorText === "net::ERR_ABORTED" && this.document !== null) this.#frame.end(this.document);
  }

  async #moveInHistory(by: -1 | 1): Promise<void> {
    const { currentIndex, entries } = await this.#session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + by];
    if (entry === undefined || this.#isOver) return;
    this.url = entry.url;
    await this.#session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  /** A page that doesn't say whether it may be left hangs, perhaps once for each of its own steps. */
  async #pushOn(): Promise<void> {
    for (let tries = 0; tries < MOST_TRIES; tries++) {
      await delay(LEAVING_MS);
      const { document } = this;
      if (this.#isOver || document === null || document.asksServer || document.ending !== null) return;
      await this.#endScript();
    }
  }

  async #endScript(): Promise<void> {
    await this.#session.send("Runtime.terminateExecution").catch(() => {}); // The page has gone meanwhile.
  }
}
