import type { Protocol } from "devtools-protocol";
import type { PageEvents } from "../../contract/page.ts";
import type { Emitter } from "../../emitter.ts";
import type { PageGuard } from "../engine/engine.ts";
import { isEmptyPage } from "../engine/engine-memory.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { Step } from "../page-world/pieces.ts";
import { type Ending, NextDocument } from "./next-document.ts";
import type { PageDocuments } from "./page-document.ts";
import { PageWish } from "./page-wish.ts";

/** What a page shows before anything else. */
export const BLANK = "about:blank";

/** Whether the person wants a reload to send a form again. They needn't answer any more once the promise is done. */
export type MaySendAgain = (left: Promise<unknown>) => Promise<boolean>;

export interface NavigationEvents extends PageEvents {
  /** Somebody wants the page to show something else. */
  sentAway(): void;
  /** What is wanted needs another page. */
  stuck(url: string): void;
  /** The page has another address, or still the old one although it was sent elsewhere. */
  moved(): void;
}

/** What the main frame of a page shows, and what is on its way there. */
export class PageNavigation implements PageGuard {
  url = BLANK;
  /** It has shown nothing yet but an empty page. */
  isNew = true;
  loading = false;
  /** The document that is on its way. */
  next: NextDocument | null = null;
  /** The document itself wants to go elsewhere. When it has something to lose, it is asked first whether it may. */
  wantsAway = false;
  /** Done when the last question of the page has its answer. */
  question: Promise<void> = Promise.resolve();
  /** How long a page takes to begin, just now and on this machine. Null where no other page could take the place of this one. */
  readonly pace: (() => Promise<number>) | null;
  readonly #page: Pick<Emitter<NavigationEvents>, "on" | "emit">;
  readonly #documents: PageDocuments;
  readonly #maySendAgain: MaySendAgain;
  #wish: PageWish | null = null;
  #loaded = Promise.withResolvers<void>();

  constructor(
    page: Pick<Emitter<NavigationEvents>, "on" | "emit">,
    documents: PageDocuments,
    maySendAgain: MaySendAgain = async () => true,
    pace: (() => Promise<number>) | null = null,
  ) {
    this.#page = page;
    this.#documents = documents;
    this.#maySendAgain = maySendAgain;
    this.pace = pace;
    documents.on("document", () => this.#begin());
    page.on("press", () => {
      // Where the page is already going, it has been sent before the wish.
      if (!this.wantsAway) this.#wish?.outdate();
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
    let isFirst = true;
    session.on("Page.lifecycleEvent", ({ frameId, name }) => {
      if (frameId !== main || name !== "load") return;
      this.#begin();
      if (this.next === null) this.#rest();
      // The engine's own first page is empty, and nobody wants to go back to it.
      if (isFirst && !this.isNew) {
        isFirst = false;
        session.send("Page.resetNavigationHistory").catch(() => {});
      }
      // Else it is that first page, which nobody has asked for.
      if (this.#wish !== null && !(this.isNew && this.#wish.isOpen)) this.#page.emit("loaded");
    });
    session.on("Inspector.targetCrashed", () => {
      this.#begin();
      if (this.next?.state === "leaving") this.end(this.next, "lost");
    });
    session.on("ended", () => this.#rest());
  }

  /** Where the page is to go, while it still shows something else. */
  get goal(): string | null {
    return this.#wish?.isOpen ? this.#wish.url : null;
  }

  /** Whether the old document has to make room: what it asks would keep the next one back. */
  get isMakingRoom(): boolean {
    return this.next?.isComing || (this.goal !== null && this.next?.state !== "asking");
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
    try {
      await wish.carryOut();
    } finally {
      if (wish === this.#wish && wish.document?.state !== "there") this.#page.emit("moved");
    }
  }

  /** The page is gone, and nothing comes any more. */
  leave(): void {
    this.#wish?.stop("The page is gone");
    this.#wish = null;
  }

  /** The engine can't bring the page to show what is wanted. */
  giveUp(url: string): void {
    this.#page.emit("stuck", url);
  }

  place(document: NextDocument, state: "failing" | "placing" = "placing"): void {
    if (document.isBeingPlaced) return;
    const isNews = !document.isComing;
    document.enter(state);
    if (isNews) this.#page.emit("navigationStart", this.goal !== null);
  }

  end(document: NextDocument | null, how: Ending): void {
    document?.end(how);
    if (document === this.next) this.next = null;
  }

  /** Whether the old document may go, with what the person has done there. */
  async mayLeave(ask: () => Promise<boolean>): Promise<boolean> {
    const { next } = this;
    const isWanted = next?.state === "leaving" && next === this.#wish?.document;
    // It is about a way that counts no more. For the newer one, the page warns again.
    if (this.isMakingRoom && !isWanted) return false;
    if (isWanted) next.takeTime();
    const mayLeave = await ask();
    if (isWanted && next.state === "leaving") {
      if (mayLeave) next.enter("leaving");
      else this.end(next, "refused");
    }
    return mayLeave;
  }

  async admits(request: Protocol.Fetch.RequestPausedEvent): Promise<boolean> {
    const next = this.next?.asks(request) ? this.next : null;
    const isWanted = next !== null && next === this.#wish?.document && request.redirectedRequestId === undefined;
    const { url, urlFragment = "", method } = request.request;
    let isAdmitted = isWanted || !this.#page.emit("navigate", url + urlFragment);
    if (isAdmitted) next?.enter("asking");
    // Only the engine knows whether what the page shows has come by a form.
    if (isWanted && this.#wish?.isReload && method === "POST") {
      isAdmitted = await this.#maySendAgain(next.ended).catch(() => false); // Nobody could be asked.
    }
    if (!isAdmitted && next !== null) this.end(next, "refused");
    return isAdmitted;
  }

  async answers(answer: Protocol.Fetch.RequestPausedEvent, isDocument: boolean): Promise<void> {
    if (!this.next?.isAnswered(answer)) return;
    if (!isDocument) {
      this.end(this.next, "none");
      return;
    }
    this.place(this.next, answer.responseErrorReason === undefined ? "placing" : "failing");
    await this.#documents.framesHaveBegun();
    // An open question of the old document would keep this one back, and the engine would take no answer any more.
    await this.question;
  }

  newWindow(request: { url: string; background: boolean }): void {
    this.#page.emit("newWindow", request);
  }

  #start(next: NextDocument | null): void {
    const wish = this.#wish?.isOpen ? this.#wish : null;
    const isWanted = next !== null && wish !== null && next.isAt(wish.url);
    if (isWanted) wish.begin(next);
    else if (next !== null && wish?.isOutdated) wish.stop("The person has gone elsewhere from the old page");
    const last = this.next;
    const isStarting = last?.state === "starting";
    // The old document still moves within itself.
    if (isStarting && next === null) return;
    if (last?.isBeingPlaced && !isStarting && !isWanted) {
      // Its time goes on: the engine may have given it up.
      last.state = "overtaken";
    } else {
      this.end(last, isStarting ? "left" : "lost");
      this.next = next;
    }
  }

  #show({ loaderId, url, urlFragment, unreachableUrl }: Protocol.Page.Frame): void {
    const { next } = this;
    const document = next?.loaderId === loaderId ? next : new NextDocument(loaderId, url);
    // Some ask no server: those of a service worker, or of an address that has none.
    this.place(document);
    // Whether the old document may be left, nobody says any more.
    if (this.next?.state === "leaving" && !this.isNew) this.end(this.next, "lost");
    if (document.state === "overtaken") {
      this.end(document, "left");
    } else {
      document.enter("starting");
      this.next ??= document;
    }
    this.url = unreachableUrl ?? url + (urlFragment ?? "");
    if (!isEmptyPage(this.url)) this.isNew = false;
    this.wantsAway = false;
    this.#page.emit("loaded");
  }

  /** The engine is done with what the page shows. */
  #begin(): void {
    if (this.next?.state === "starting") this.end(this.next, "there");
  }

  /** Nothing is on its way any more. */
  #rest(): void {
    this.#begin();
    this.end(this.next, "lost");
    this.loading = false;
    this.#loaded.resolve();
  }
}
