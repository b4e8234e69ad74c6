import { setTimeout as delay } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { PageEvents } from "../../contract/page.ts";
import type { Emitter } from "../../emitter.ts";
import type { PageGuard } from "../engine/engine.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { PageDocuments } from "./page-document.ts";

/** The engine's refusal while it puts a document in place, for a few milliseconds. */
const PLACING = "Not attached to an active page";
const RETRY_MS = 20;

/** A document that no server keeps back, and that doesn't come for so long, never will. */
const PATIENCE_MS = 2000;

/** A page that gives no sign of life for so long is in an endless script. */
const SIGN_MS = 300;
/** How long the end of such a script may take on a busy machine. */
const ENDING_MS = 1000;

/** What somebody wants of the page: an address, a step through its history, or the same document again. */
interface Wish extends PromiseWithResolvers<void> {
  /** Where it leads, as far as that is known. */
  url: string;
  /** The engine has answered: the next document is the one. */
  answered: boolean;
  /** The desktop has refused where a redirect led. */
  refused: boolean;
  /** Nothing has answered. A document comes all the same, which says so. */
  failure: Error | null;
  /** Its document is there, but perhaps not all that belongs to it. */
  arrived: boolean;
}

export interface NavigationEvents extends PageEvents {
  /** The last wish comes to nothing, since a document makes no room for the next. */
  stuck(url: string): void;
}

/** Where the main frame of a page is and goes. The last wish counts: it is passed on at once, and then watched. */
export class PageNavigation implements PageGuard {
  url = "about:blank";
  loading = false;
  /** Whoever listens to the page. */
  readonly #page: Pick<Emitter<NavigationEvents>, "emit">;
  readonly #documents: PageDocuments;
  /** The last one, until all of its document is there. */
  #wish: Wish | null = null;
  #patience: NodeJS.Timeout | undefined;
  #session: Session | null = null;
  /**
   * The document that is on its way, by the engine's name for its load. Another one may still come before it: a new
   * window arrives at its own first document while the desktop already loads the next.
   */
  #next: string | null = null;
  /** What `load` and `reload` ask the engine for: the desktop needn't be asked. */
  #wanted: string | null = null;
  /** Whether the desktop knows already that the next document is coming. */
  #announced = false;
  /** Whether the engine's own first page is still in the history. */
  #fresh = true;

  constructor(page: Pick<Emitter<NavigationEvents>, "emit">, documents: PageDocuments) {
    this.#page = page;
    this.#documents = documents;
  }

  watch(session: Session): void {
    const main = session.targetId;
    this.#session = session;
    this.#fresh = true;
    session.on("Page.frameStartedNavigating", ({ frameId, loaderId }) => {
      if (frameId === main) this.#next = loaderId;
    });
    session.on("Page.frameStartedLoading", ({ frameId }) => {
      if (frameId === main) this.loading = true;
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== main) return;
      this.loading = false;
      this.#next = null;
      // A page that stops its own loading never says that it has loaded.
      if (this.#wish?.arrived || this.#wish?.failure) this.#fulfil();
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === main) this.#arrived(session, frame);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === main) this.url = url;
    });
    session.on("Page.lifecycleEvent", ({ frameId, name }) => {
      if (frameId === main && name === "load") this.#finished(session);
    });
  }

  /** Whether the page is about to go elsewhere, rather than to close. */
  get leaving(): boolean {
    return this.#next !== null;
  }

  /** Whether somebody has sent the page elsewhere, and the old document is still there. */
  get isSentAway(): boolean {
    return this.#wish !== null && !this.#wish.arrived;
  }

  /** Done when the page has loaded, or a redirect was refused: where that led, there is nothing to show. */
  async load(session: Session, url: string): Promise<void> {
    const wish = this.#begin(url);
    await this.#endScript(session);
    if (this.#wish === wish) this.#navigate(session, wish);
    await wish.promise;
  }

  /** Through the history as the page itself could go, or to the same address again. */
  async go(session: Session, where: "back" | "forward" | "reload"): Promise<void> {
    const wish = this.#begin(this.url);
    await this.#endScript(session);
    while (this.#wish === wish && !wish.answered) {
      try {
        await this.#step(session, where, wish);
      } catch (error) {
        if ((error as Error).message !== PLACING && !session.crashed) throw error;
        await delay(RETRY_MS);
      }
    }
  }

  /** The document is gone. What was wanted of the page may still come. */
  fail(why: string): void {
    this.#wish?.reject(new Error(why));
  }

  /** The page is gone, and nothing comes any more. */
  end(): void {
    this.fail("The page is gone");
    this.#forget();
  }

  admits({ request, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent): boolean {
    // From now on, a server is awaited.
    clearTimeout(this.#patience);
    const isWanted = redirectedRequestId === undefined && bareAddress(request.url) === this.#wanted;
    this.#wanted = null;
    this.#announced = false;
    if (isWanted || !this.#page.emit("navigate", request.url + (request.urlFragment ?? ""))) return true;
    if (redirectedRequestId !== undefined && this.#wish !== null) this.#wish.refused = true;
    return false;
  }

  answers(isDocument: boolean): void {
    this.#watch();
    if (!isDocument) return;
    this.#announced = true;
    this.#page.emit("navigationStart", this.isSentAway);
  }

  newWindow(request: { url: string; background: boolean }): void {
    this.#page.emit("newWindow", request);
  }

  #begin(url: string): Wish {
    this.fail("Another address was loaded meanwhile");
    const wish = {
      ...Promise.withResolvers<void>(),
      url,
      answered: false,
      refused: false,
      failure: null,
      arrived: false,
    };
    wish.promise.catch(() => {}); // Who has taken a step doesn't wait for it.
    this.#wish = wish;
    this.#watch();
    return wish;
  }

  #navigate(session: Session, wish: Wish): void {
    const { url } = wish;
    wish.answered = false;
    wish.arrived = false;
    this.#want(url);
    // By the protocol and never by a script: else the first request would lack the "strict" cookies.
    session.request("Page.navigate", [{ url }], (error, answer) => {
      if (error !== null && session.crashed && this.#wish === wish) {
        // The answer has gone with the page, and perhaps the wish.
        this.#navigate(session, wish);
        return;
      }
      wish.answered = true;
      if (error !== null) wish.failure = error;
      else if (answer?.errorText !== undefined) wish.failure = new Error(`${url} didn't load: ${answer.errorText}`);
      const isComing = answer?.loaderId !== undefined && answer.errorText !== "net::ERR_ABORTED";
      // It was only another place in the same document, a file, or refused.
      if (!isComing && this.#wish === wish) this.#fulfil();
    });
  }

  /** An endless script would make no room for the next document. */
  async #endScript(session: Session): Promise<void> {
    // While a page is on its way, the engine keeps back what it is asked.
    if (this.#next !== null || this.url === "about:blank") return;
    const sign = session.send("Runtime.evaluate", { expression: "0" }).then(
      () => true,
      () => true,
    );
    if (await Promise.race([sign, delay(SIGN_MS, false)])) return;
    const ended = session.send("Runtime.terminateExecution").catch(() => {}); // It has gone meanwhile, or is on its way.
    await Promise.race([ended, delay(ENDING_MS)]);
  }

  async #step(session: Session, where: "back" | "forward" | "reload", wish: Wish): Promise<void> {
    if (where === "reload") {
      this.#want(this.url);
      await this.#pass(session, wish, "Page.reload", {});
    } else {
      const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
      if (this.#wish !== wish) return;
      const entry = entries[currentIndex + (where === "back" ? -1 : 1)];
      if (entry === undefined) {
        this.#forget();
        return;
      }
      wish.url = entry.url;
      await this.#pass(session, wish, "Page.navigateToHistoryEntry", { entryId: entry.id });
    }
  }

  /** The wish has its answer before the engine tells of the document. */
  #pass(session: Session, wish: Wish, method: "Page.reload" | "Page.navigateToHistoryEntry", params: object) {
    return new Promise<void>((resolve, reject) => {
      session.request(method, [params as never], (error) => {
        wish.answered = error === null;
        if (error === null) resolve();
        else reject(error);
      });
    });
  }

  #want(url: string): void {
    this.#wanted = bareAddress(url);
    this.#documents.current?.leave();
  }

  /** Gives the page some time from now on. A new one has nothing that could be in the way. */
  #watch(): void {
    clearTimeout(this.#patience);
    const wish = this.#wish;
    if (wish === null || wish.arrived || this.url === "about:blank") return;
    this.#patience = setTimeout(() => this.#help(wish), PATIENCE_MS);
  }

  async #help(wish: Wish): Promise<void> {
    // A step to another place in the same document, or to a file, leaves the page at rest.
    const session = this.#session;
    if (session === null || (wish.answered && !this.loading)) return;
    // Only while it puts a document in place, the engine refuses this.
    const isPlacing = await session.send("Page.getNavigationHistory").then(
      () => false,
      () => true,
    );
    if (this.#wish !== wish || wish.arrived) return;
    if (isPlacing || wish.answered) {
      this.#forget();
      this.#page.emit("stuck", wish.url);
      return;
    }
    // A service worker may be asking the server, or the old document never ends to say whether it may be left.
    session.send("Runtime.terminateExecution").catch(() => {});
    this.#watch();
  }

  #arrived(session: Session, { loaderId, url, urlFragment, unreachableUrl }: Protocol.Page.Frame): void {
    // Some documents ask no server: those of a service worker, or of an address that has none.
    if (!this.#announced) this.#page.emit("navigationStart", this.isSentAway);
    this.#announced = false;
    if (loaderId === this.#next) this.#next = null;
    if (this.#wish?.answered) {
      this.#wish.arrived = true;
      // The old document has sent the page elsewhere in its last moment: the last wish counts.
      if (this.#next !== null) this.#navigate(session, this.#wish);
    }
    this.url = unreachableUrl ?? url + (urlFragment ?? "");
    this.#watch();
    this.#page.emit("loaded");
  }

  #fulfil(): void {
    const wish = this.#wish;
    if (wish?.failure && !wish.refused) wish.reject(wish.failure);
    else wish?.resolve();
    this.#forget();
  }

  #forget(): void {
    this.#wish = null;
    clearTimeout(this.#patience);
  }

  #finished(session: Session): void {
    this.loading = false;
    if (this.#wish?.answered) this.#fulfil();
    // It is empty, and nobody wants to go back to it.
    if (this.#fresh && this.url !== "about:blank") {
      this.#fresh = false;
      session.send("Page.resetNavigationHistory").catch(() => {});
    }
    this.#page.emit("loaded");
  }
}

/** An address as requests have it: without its fragment, and without what may stand before the host. */
function bareAddress(address: string): string | null {
  const url = URL.parse(address);
  if (url === null) return null;
  url.hash = "";
  url.username = "";
  url.password = "";
  return url.href;
}
