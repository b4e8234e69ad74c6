import type { Protocol } from "devtools-protocol";

/**
 * How the way of a document ends. "there": the page shows it. "refused": the desktop doesn't let the page go there. "none":
 * the server has sent something else. "lost": nobody wanted that; the old page has crashed, or gone elsewhere meanwhile.
 */
export type Ending = "there" | "refused" | "none" | "lost";

/** A document on its way into the main frame of a page. */
export class NextDocument {
  /** The engine's name for its load. */
  readonly loaderId: string;
  /** The old page has let go. It can be used for as long as a server is awaited. */
  asksServer = false;
  /** The server has sent something else, which may still lead to a document. */
  isEmpty = false;
  /** It has arrived, but the engine can't put it in place. */
  isStuck = false;
  ending: Ending | null = null;
  readonly #address: string | null;
  /** The engine's name for its last request. */
  #requestId: string | undefined;
  readonly #ended = Promise.withResolvers<Ending>();

  constructor(loaderId: string, url: string) {
    this.loaderId = loaderId;
    this.#address = bareAddress(url);
  }

  get ended(): Promise<Ending> {
    return this.#ended.promise;
  }

  end(how: Ending): void {
    this.ending ??= how;
    this.#ended.resolve(how);
  }

  isAt(url: string): boolean {
    return bareAddress(url) === this.#address;
  }

  /** Whether it is this document that asks. One that was given up may have asked, too. */
  asks({ requestId, redirectedRequestId, request }: Protocol.Fetch.RequestPausedEvent): boolean {
    const isOwn = redirectedRequestId === undefined ? this.isAt(request.url) : redirectedRequestId === this.#requestId;
    if (isOwn) this.#requestId = requestId;
    return isOwn;
  }

  isAnswered({ requestId }: Protocol.Fetch.RequestPausedEvent): boolean {
    return requestId === this.#requestId;
  }
}

/** An address as requests have it: without its fragment, and without what may stand before the host. */
function bareAddress(address: string): string | null {
  const url = URL.parse(address);
  if (url === null) return null;
  url.hash = "";
  url.username = "";
  url.password = "";
  // The engine may ask for the safer one.
  if (url.protocol === "http:") url.protocol = "https:";
  return url.href;
}
