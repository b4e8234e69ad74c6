import type { Protocol } from "devtools-protocol";
import { pause } from "../../pause.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { Step } from "../page-world/pieces.ts";
import type { Ending, NextDocument } from "./next-document.ts";
import type { PageNavigation } from "./page-navigation.ts";

/** A page that gives no sign of life for so long is in an endless script. */
const SIGN_MS = 300;
/** How long the end of such a script may take on a busy machine. */
const ENDING_MS = 1000;
/** How long the old page may take to say whether it may be left, and the engine to put the next document in its place. */
const LEAVING_MS = 1000;
const PLACING_MS = 1000;
/**
 * After that, it still gets the time in which so many other pages could begin. With a hundred processes at work on eight
 * processors, the slowest of 2,300 documents needed two.
 */
const PLACING_PACES = 5;
const LONGEST_LEAVING_MS = 3000;
const LOOK_MS = 500;
/** Some pages hang or crash again and again. */
const MOST_TRIES = 3;

/** The engine's refusal while it puts a document in place. */
const PLACING = "Not attached to an active page";

/**
 * What somebody wants a page to show: an address, or a step from where it is.
 *
 * 1. A page has one wish at a time. The next one ends it, wherever it stands.
 * 2. Before it goes, the old page makes room: an endless script is ended, and its questions are answered with no.
 * 3. The engine is told where to go. When the old page takes the document with it, by a crash or by a step of its own, the
 *    engine is told again. When it warns of unsaved work, the person decides in their own time, and may stay.
 * 4. While a server is awaited, nobody is in a hurry, and the old page can be used.
 * 5. Everything else has its time. A page that doesn't let go has its script ended once more. One that can't be brought to
 *    show the next document is stuck: another page has to take its place.
 * 6. An address that nothing answers has failed when the document is there that says so.
 */
export class PageWish {
  /** Where it leads, as far as that is known. */
  url: string;
  /** What the engine loads for it, as soon as it has begun. */
  document: NextDocument | null = null;
  /** The person has used the old page since: where that goes now is a newer wish. */
  isOutdated = false;
  readonly #session: Session;
  readonly #frame: PageNavigation;
  readonly #step: Step | null;
  readonly #done = Promise.withResolvers<void>();
  #isOver = false;
  /** What the engine says of an address that nothing answers. */
  #failure: string | null = null;
  #end: (how: Ending) => void = () => {};

  constructor(session: Session, frame: PageNavigation, url: string, step: Step | null) {
    this.#session = session;
    this.#frame = frame;
    this.url = url;
    this.#step = step;
  }

  get isReload(): boolean {
    return this.#step === "reload";
  }

  /** The old document is still there. */
  get isOpen(): boolean {
    const { state } = this.document ?? {};
    return !this.#isOver && state !== "starting" && state !== "there";
  }

  /** Done when all of the document is there, or when none comes and that is no failure. */
  async carryOut(): Promise<void> {
    void this.#watch();
    this.#takeSteps().then(this.#done.resolve, this.#done.reject);
    try {
      await this.#done.promise;
    } finally {
      this.#isOver = true;
    }
  }

  async #watch(): Promise<void> {
    while (!this.#isOver) {
      await pause(LOOK_MS);
      await this.#look().catch(() => {}); // No other page could begin either.
    }
  }

  /** The person uses the page. */
  outdate(): void {
    // They may already see what they have wished for.
    if (this.document?.state !== "left") this.isOutdated = true;
  }

  /** The engine loads a document of the wanted address. */
  begin(document: NextDocument): void {
    this.document = document;
    const end = this.#end;
    document.ended.then((how) => {
      // The first may come from an older wish for the same address.
      if (document === this.document) end(how);
    });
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
      // The engine may still hold on to the last try, and would take this one for the same.
      if (tries > 0) this.#session.request("Page.stopLoading", [], () => {});
      ending = await this.#go();
      tries++;
    } while ((ending === "lost" || ending === "left") && tries < MOST_TRIES);
    if (ending === "refused") return;
    if (ending === "there") await this.#frame.loaded;
    // A page that is just closing has refused it, and gives no sign until it is gone: then another one shows this.
    else await this.#givesSign();
    if (ending !== "there" && this.document !== null) this.#failure ??= "no document has come";
    if (this.#failure !== null) throw new Error(`${this.url} didn't load: ${this.#failure}`);
  }

  /** Done when the engine can be told where to go. */
  async #makeRoom(): Promise<void> {
    // A new page has nothing that could hang, and one that the old page has sent on is on its way.
    let isAwake = this.#frame.isNew || this.document?.state === "left";
    while (!this.#isOver) {
      const { next } = this.#frame;
      if (next?.isBeingPlaced) {
        // What the engine is asked meanwhile may go with the old document.
        await next.ended;
        isAwake = false;
      } else if (next === null && !isAwake) {
        await this.#wakePage();
        isAwake = true;
      } else {
        return;
      }
    }
  }

  /** Not for a page that is on its way: the engine keeps back what it is asked. */
  async #wakePage(): Promise<void> {
    if ((await this.#givesSign()) || this.#isOver) return;
    await Promise.race([this.#endScript(), pause(ENDING_MS)]);
  }

  #givesSign(): Promise<boolean> {
    const sign = this.#session.send("Runtime.evaluate", { expression: "0" }).then(
      () => true,
      // One that is gone, or has crashed, hangs no more.
      () => !this.#session.isSilent,
    );
    return Promise.race([sign, pause(SIGN_MS).then(() => false)]);
  }

  #go(): Promise<Ending> {
    this.document = null;
    this.#failure = null;
    return new Promise((resolve, reject) => {
      // The document may be lost without any answer.
      this.#end = resolve;
      this.#tellEngine().then(() => {
        // It was only another place in the same document.
        if (this.document === null) resolve("none");
      }, reject);
    });
  }

  async #tellEngine(): Promise<void> {
    try {
      if (this.#step === null) await this.#load();
      else if (this.#step === "reload") await this.#session.send("Page.reload");
      else await this.#moveInHistory(this.#step === "back" ? -1 : 1);
    } catch (error) {
      if ((error as Error).message !== PLACING) throw error;
      await this.#frame.next?.ended;
      this.#end("lost");
    }
  }

  /** By the protocol and never by a script: else the first request would lack the "strict" cookies. */
  #load(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#session.request("Page.navigate", [{ url: this.url }], (error, answer) => {
        if (error !== null) reject(error);
        // Else it is the answer of an older try.
        else if (answer!.loaderId === this.document?.loaderId) this.#hear(answer!);
        resolve();
      });
    });
  }

  /** The engine has all that it needs. Also where nothing answers, a document comes, which says so. */
  #hear({ errorText, isDownload }: Protocol.Page.NavigateResponse): void {
    const { next } = this.#frame;
    // It asks for nothing twice: an older wish for the same address has begun this.
    if (this.document === null && next?.isAt(this.url)) {
      this.begin(next);
      return;
    }
    this.#failure = errorText ?? null;
    if (next === null || next !== this.document) return;
    if (isDownload) this.#frame.end(next, "none");
    else if (errorText === "net::ERR_ABORTED") this.#frame.end(next, "lost");
    else this.#frame.place(next);
  }

  async #moveInHistory(by: -1 | 1): Promise<void> {
    const { currentIndex, entries } = await this.#session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + by];
    if (entry === undefined || this.#isOver) return;
    this.url = entry.url;
    await this.#session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  /** Only a server may take its time, and the engine where none answers. */
  async #look(): Promise<void> {
    const { next, isNew, pace } = this.#frame;
    // A new page has nothing that could be in the way.
    if (next === null || isNew || !this.isOpen) return;
    if (next.state === "leaving" && next.age > LEAVING_MS) {
      void this.#endScript();
      // A service worker is at it, and asks a server of its own.
      if (next.age > LONGEST_LEAVING_MS) next.enter("asking");
    } else if (pace !== null && next.isBeingPlaced && next.age > PLACING_MS) {
      const { state } = next;
      await pause(PLACING_PACES * (await pace()));
      // It hasn't come any further.
      if (this.isOpen && next.state === state) this.#frame.giveUp(this.url);
    }
  }

  /** Frames of other sites are asked too whether they may be left. */
  async #endScript(): Promise<void> {
    const sessions = [this.#session, ...this.#session.allBelow()];
    await Promise.allSettled(sessions.map((session) => session.send("Runtime.terminateExecution")));
  }
}
