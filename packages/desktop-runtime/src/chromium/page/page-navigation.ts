import type { Protocol } from "devtools-protocol";
import type { PageEvents } from "../../contract/page.ts";
import type { Emitter } from "../../emitter.ts";
import type { PageGuard } from "../engine/engine.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { PageDocuments } from "./page-document.ts";

interface Load extends PromiseWithResolvers<void> {
  /** The engine has answered: the next document that finishes loading is the one. */
  answered: boolean;
  /** The desktop has refused where a redirect led. */
  refused: boolean;
  /** Its document is there, but perhaps not all that belongs to it. */
  arrived: boolean;
}

/** Where the main frame of a page is and goes. */
export class PageNavigation implements PageGuard {
  url = "about:blank";
  loading = false;
  /** Whoever listens to the page. */
  readonly #page: Pick<Emitter<PageEvents>, "emit">;
  readonly #documents: PageDocuments;
  #load: Load | null = null;
  /**
   * The document that is on its way, by the engine's name for its load. Another one may still come before it: a new
   * window arrives at its own first document while the desktop already loads the next.
   */
  #next: string | null = null;
  /** What `load` and `reload` ask the engine for: the desktop needn't be asked. */
  #wanted: string | null = null;
  /** Whether the desktop knows already that the next document is coming. */
  #announced = false;
  /**
   * Done when the document that the engine is just putting in place is there. What it is asked to load meanwhile may be
   * lost with the old document, which it asks first.
   */
  #placing: PromiseWithResolvers<void> | null = null;
  /** Whether the engine's own first page is still in the history. */
  #fresh = true;

  constructor(page: Pick<Emitter<PageEvents>, "emit">, documents: PageDocuments) {
    this.#page = page;
    this.#documents = documents;
  }

  watch(session: Session): void {
    const main = session.targetId;
    this.#fresh = true;
    session.on("Page.frameStartedNavigating", ({ frameId, loaderId }) => {
      if (frameId !== main) return;
      this.#next = loaderId;
      this.#placed();
    });
    session.on("Page.frameStartedLoading", ({ frameId }) => {
      if (frameId === main) this.loading = true;
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== main) return;
      this.loading = false;
      this.#next = null;
      this.#placed();
      // A page that stops its own loading never says that it has loaded.
      if (this.#load?.arrived) this.#loaded();
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === main) this.#arrived(frame);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === main) this.url = url;
    });
    session.on("Page.lifecycleEvent", ({ frameId, name }) => {
      if (frameId === main && name === "load") this.#finished(session);
    });
    for (const end of ["Inspector.targetCrashed", "ended"] as const) session.on(end, () => this.#placed());
  }

  /** Whether the page is about to go elsewhere, rather than to close. */
  get leaving(): boolean {
    return this.#next !== null;
  }

  /** Done when the page has loaded, or a redirect was refused: where that led, there is nothing to show. */
  async load(session: Session, url: string): Promise<void> {
    const load: Load = { ...Promise.withResolvers<void>(), answered: false, refused: false, arrived: false };
    this.fail("Another address was loaded meanwhile");
    this.#load = load;
    if (this.#placing === null) this.#navigate(session, load, url);
    else this.#placing.promise.then(() => this.#navigate(session, load, url));
    await load.promise;
  }

  /** Through the history as the page itself could go, or to the same address again. */
  async go(session: Session, where: "back" | "forward" | "reload"): Promise<void> {
    await this.#placing?.promise;
    if (where === "reload") {
      this.#want(this.url);
      await session.send("Page.reload");
      return;
    }
    const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + (where === "back" ? -1 : 1)];
    if (entry !== undefined) await session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  fail(why: string): void {
    this.#load?.reject(new Error(why));
    this.#load = null;
  }

  admits({ request, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent): boolean {
    const isWanted = redirectedRequestId === undefined && bareAddress(request.url) === this.#wanted;
    this.#wanted = null;
    this.#announced = false;
    if (isWanted || !this.#page.emit("navigate", request.url + (request.urlFragment ?? ""))) return true;
    if (redirectedRequestId !== undefined && this.#load !== null) this.#load.refused = true;
    return false;
  }

  arrives(): void {
    this.#announced = true;
    this.#placing ??= Promise.withResolvers();
    this.#page.emit("navigationStart");
  }

  newWindow(request: { url: string; background: boolean }): void {
    this.#page.emit("newWindow", request);
  }

  #navigate(session: Session, load: Load, url: string): void {
    // Meanwhile another one was wanted.
    if (this.#load !== load) return;
    this.#want(url);
    // By the protocol and never by a script: else the first request would lack the "strict" cookies.
    session.request("Page.navigate", [{ url }], (error, answer) => {
      load.answered = true;
      // Also where nothing answers a document comes, which says so.
      const isComing = answer?.loaderId !== undefined && answer.loaderId === this.#next;
      if (isComing && answer.errorText !== "net::ERR_ABORTED") this.#placing ??= Promise.withResolvers();
      if (load.refused) load.resolve();
      else if (error !== null) load.reject(error);
      else if (answer?.errorText !== undefined) load.reject(new Error(`${url} didn't load: ${answer.errorText}`));
      // It was only another place in the same document.
      else if (answer?.loaderId === undefined) load.resolve();
    });
  }

  #placed(): void {
    this.#placing?.resolve();
    this.#placing = null;
  }

  #want(url: string): void {
    this.#wanted = bareAddress(url);
    this.#documents.current?.leave();
  }

  #arrived({ loaderId, url, urlFragment, unreachableUrl }: Protocol.Page.Frame): void {
    // Some documents ask no server: those of a service worker, or of an address that has none.
    if (!this.#announced) this.#page.emit("navigationStart");
    this.#announced = false;
    this.#placed();
    if (loaderId === this.#next) this.#next = null;
    if (this.#load?.answered) this.#load.arrived = true;
    this.url = unreachableUrl ?? url + (urlFragment ?? "");
    this.#page.emit("loaded");
  }

  #loaded(): void {
    this.#load?.resolve();
    this.#load = null;
  }

  #finished(session: Session): void {
    this.loading = false;
    if (this.#load?.answered) this.#loaded();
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
