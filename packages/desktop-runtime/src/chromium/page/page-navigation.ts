import type { Protocol } from "devtools-protocol";
import type { PageEvents } from "../../contract/page.ts";
import type { Emitter } from "../../emitter.ts";
import type { PageGuard } from "../engine/engine.ts";
import type { Session } from "../engine/pipe-client.ts";
import { type Ending, NextDocument } from "./next-document.ts";
import type { PageDocuments } from "./page-document.ts";
import { PageWish, type Step } from "./page-wish.ts";

/** A document that the engine can't put in place for so long never will be. */
const PLACING_MS = 2000;

export interface NavigationEvents extends PageEvents {
  /** Somebody wants the page to show something else. */
  sentAway(): void;
  /** What is wanted needs another page. */
  stuck(url: string): void;
}

/** What the main frame of a page shows, and what is on its way there. */
export class PageNavigation implements PageGuard {
  url = "about:blank";
  loading = false;
  /** The document that the engine loads. */
  next: NextDocument | null = null;
  /** The one that the engine is just putting in the place of the old one. */
  placing: NextDocument | null = null;
  /** The document itself wants to go elsewhere. When it has something to lose, it is asked first whether it may. */
  wantsAway = false;
  readonly #page: Pick<Emitter<NavigationEvents>, "on" | "emit">;
  readonly #documents: PageDocuments;
  #wish: PageWish | null = null;
  #loaded = Promise.withResolvers<void>();

  constructor(page: Pick<Emitter<NavigationEvents>, "on" | "emit">, documents: PageDocuments) {
    this.#page = page;
    this.#documents = documents;
    page.on("press", () => {
      if (this.#wish !== null) this.#wish.isOutdated = true;
    });
  }

  watch(session: Session): void {
    const main = session.targetId;
    session.on("Page.frameRequestedNavigation", ({ frameId, disposition }) => {
      if (frameId === main && disposition === "currentTab") this.wantsAway = true;
    });
    session.on("Page.frameClearedScheduledNavigation", ({ frameId }) => {
      if (frameId === main) this.wantsAway = false;
    });
    session.on("Page.frameStartedNavigating", ({ frameId, loaderId, url, navigationType }) => {
      if (frameId === main) this.#start(/sameDocument/i.test(navigationType) ? null : new NextDocument(loaderId, url));
    });
    session.on("Page.frameStartedLoading", ({ frameId }) => {
      if (frameId !== main || this.loading) return;
      this.loading = true;
      this.#loaded = Promise.withResolvers();
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === main) this.#rest();
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === main) this.#show(frame);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === main) this.url = url;
    });
    let isNew = true;
    session.on("Page.lifecycleEvent", ({ frameId, name }) => {
      if (frameId !== main || name !== "load") return;
      if (!this.isMoving) this.#rest();
      // The engine's own first page is empty, and nobody wants to go back to it.
      if (isNew && this.url !== "about:blank") {
        isNew = false;
        session.send("Page.resetNavigationHistory").catch(() => {});
      }
      this.#page.emit("loaded");
    });
    session.on("ended", () => this.#rest());
  }

  /** Whether another document is on its way. */
  get isMoving(): boolean {
    return this.placing !== null || (this.next !== null && !this.next.isEmpty);
  }

  /** Where the page is to go, while it still shows something else. */
  get goal(): string | null {
    return this.#wish?.isOpen ? this.#wish.url : null;
  }

  /** Whether the old document has to make room: what it asks would keep the next one back. */
  get isMakingRoom(): boolean {
    return this.placing !== null || (this.goal !== null && !this.next?.asksServer);
  }

  /** Done when all of the document is there. */
  get loaded(): Promise<void> {
    return this.#loaded.promise;
  }

  /** Done when the page has loaded, or a redirect was refused: where that led, there is nothing to show. */
  async want(session: Session, url: string, step: Step | null = null): Promise<void> {
    this.#wish?.stop("Another address was loaded meanwhile");
    const wish = new PageWish(session, this, url, step);
    this.#wish = wish;
    this.#page.emit("sentAway");
    if (step === null || step === "reload") this.#documents.current?.leave();
    this.#giveUp();
    await wish.carryOut();
  }

  /** The page is gone, and nothing comes any more. */
  leave(): void {
    this.#wish?.stop("The page is gone");
  }

  /** A document's way is over: unless anything else is known, the engine has given it up. */
  end(document: NextDocument | null, how: Ending = document?.isEmpty ? "none" : "lost"): void {
    document?.end(how);
    if (document === this.next) this.next = null;
    if (document === this.placing) this.placing = null;
  }

  admits(request: Protocol.Fetch.RequestPausedEvent): boolean {
    const next = this.next?.asks(request) ? this.next : null;
    const isWanted = next !== null && next === this.#wish?.document && request.redirectedRequestId === undefined;
    const { url, urlFragment = "" } = request.request;
    if (!isWanted && this.#page.emit("navigate", url + urlFragment)) {
      if (next !== null) this.end(next, "refused");
      return false;
    }
    if (next !== null) Object.assign(next, { asksServer: true, isEmpty: false });
    return true;
  }

  answers(answer: Protocol.Fetch.RequestPausedEvent, isDocument: boolean): void {
    if (!this.next?.isAnswered(answer)) return;
    if (isDocument) this.#place();
    else this.next.isEmpty = true;
  }

  newWindow(request: { url: string; background: boolean }): void {
    this.#page.emit("newWindow", request);
  }

  #start(next: NextDocument | null): void {
    this.end(this.next);
    this.next = next;
    const wish = this.#wish;
    if (!wish?.isOpen) return;
    if (next?.isAt(wish.url)) wish.document = next;
    else if (next !== null && wish.isOutdated) wish.stop("The person has gone elsewhere from the old page");
  }

  #place(): void {
    const document = this.next;
    this.next = null;
    this.end(this.placing);
    this.placing = document;
    this.#page.emit("navigationStart", this.goal !== null);
    setTimeout(() => {
      if (document !== null) document.isStuck = true;
      this.#giveUp();
    }, PLACING_MS).unref();
  }

  /** A new page has nothing that could be in the way: it only takes its time. */
  #giveUp(): void {
    if (this.goal !== null && this.placing?.isStuck && this.url !== "about:blank") this.#page.emit("stuck", this.goal);
  }

  #show({ loaderId, url, urlFragment, unreachableUrl }: Protocol.Page.Frame): void {
    // Some documents ask no server: those of a service worker, or of an address that has none.
    if (this.next?.loaderId === loaderId) this.#place();
    if (this.placing?.loaderId === loaderId) {
      // The old document may have sent the page elsewhere in its last moment.
      this.end(this.placing, this.next === null ? "there" : "lost");
    }
    // Whether the old one may be left, nobody says any more.
    const wanted = this.#wish?.document;
    if (wanted && wanted === this.next && !wanted.asksServer && this.url !== "about:blank") this.end(wanted);
    this.url = unreachableUrl ?? url + (urlFragment ?? "");
    this.wantsAway = false;
    this.#page.emit("loaded");
  }

  /** Nothing is on its way any more. */
  #rest(): void {
    this.end(this.next);
    this.end(this.placing);
    this.loading = false;
    this.#loaded.resolve();
  }
}
