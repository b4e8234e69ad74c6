import type { Protocol } from "devtools-protocol";

/** Where a document is on its way into the main frame of a page, mostly in this order. */
type Place =
  /** The old page is asked whether it may be left. */
  | "leaving"
  /** A server is awaited. Meanwhile, the old page can be used. */
  | "asking"
  /** None has answered, and the engine finds out what to say of that: with a certificate, it takes up to 3 s. */
  | "failing"
  /** It has arrived, and the engine puts it in the place of the old one. */
  | "placing"
  /** The same, but in its last moment the old one has sent the page elsewhere. */
  | "overtaken"
  /** The page shows it, but nothing runs there yet: even now, the old one may send the page elsewhere. */
  | "starting";

/** How that way has ended. */
export type Ending =
  /** The page shows it. */
  | "there"
  /** The page has shown it, but goes where the old one had sent it. */
  | "left"
  /** The desktop doesn't let the page go there. */
  | "refused"
  /** The server has sent something else. */
  | "none"
  /** Nobody wanted that: the old page has crashed, or gone elsewhere. */
  | "lost";

export class NextDocument {
  /** The engine's name for its load. */
  readonly loaderId: string;
  state: Place | Ending = "leaving";
  readonly #address: string | null;
  /** The engine's name for its last request. */
  #requestId: string | undefined;
  #since = performance.now();
  readonly #ended = Promise.withResolvers<Ending>();

  constructor(loaderId: string, url: string) {
    this.loaderId = loaderId;
    this.#address = bareAddress(url);
  }

  /** How long it has been where it is. */
  get age(): number {
    return performance.now() - this.#since;
  }

  /** Whether nothing is awaited any more but the engine. An open question of the old page would keep it back. */
  get isComing(): boolean {
    return ["failing", "placing", "overtaken"].includes(this.state);
  }

  /** Whether the engine is busy with it, and loses what else it is asked. */
  get isBeingPlaced(): boolean {
    return ["placing", "overtaken", "starting"].includes(this.state);
  }

  get ended(): Promise<Ending> {
    return this.#ended.promise;
  }

  enter(state: "leaving" | "asking" | "failing" | "placing" | "starting"): void {
    this.state = state;
    this.#since = performance.now();
  }

  /** Its time stands still until it enters another place, or the same one again. */
  takeTime(): void {
    this.#since = Number.POSITIVE_INFINITY;
  }

  end(how: Ending): void {
    this.state = how;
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
