/*
 * Runs a page's scripts in the test's own process and joins them to the desktop's bridge channels.
 * A script is compiled with a made-up global object around it, so its bare names are looked up
 * there first. The bridge script runs during construction and gets the page side as `desktop`;
 * values cross in both directions as devalue text, so neither end holds the other's objects.
 * Navigation, new windows, the title and guests are handed to the page, which ends a document when
 * it leaves it.
 */
import { compileFunction } from "node:vm";
import { parse, stringify } from "devalue";
import type { BridgeChannels } from "../bridge-channels.ts";
import type { Off } from "../contract/events.ts";
import type { PageSide } from "../contract/page-side.ts";
import { Emitter } from "../emitter.ts";
import type { FakePage } from "./fake-page.ts";
import { FakePort, PageMessageChannel, type PageMessagePort } from "./fake-ports.ts";

/** One document of a page: what its scripts find, and the bridge script run in it before all others. */
export class FakeDocument {
  readonly global: PageGlobal;
  readonly side: PageSide | null;
  readonly #received = new Emitter<Record<string, (value: unknown) => void>>();
  readonly #ports = new Set<FakePort>();

  constructor(page: FakePage, url: string, bridge: { channels: BridgeChannels; script: string } | null) {
    this.global = new PageGlobal(page, url);
    this.side = bridge && this.#side(page, url, bridge.channels);
    if (bridge !== null) {
      compileFunction(bridge.script, ["desktop"], { contextExtensions: [this.global] })(this.side);
    }
  }

  /** Runs a script of the page, and gives the value of its last expression. */
  run(script: string): unknown {
    // Direct `eval` keeps the page's global in scope. A `var` of the script ends with this call,
    // so what a later run needs must be set on `window`.
    return compileFunction("return eval(script)", ["script"], { contextExtensions: [this.global] })(script);
  }

  receive(channel: string, value: unknown): void {
    // Written at once, so a change that the sender makes afterwards doesn't reach the page, and a
    // value that devalue can't write fails here, in the caller.
    const text = stringify(value);
    queueMicrotask(() => this.#received.emit(channel, parse(text)));
  }

  end(): void {
    for (const port of this.#ports) port.end();
  }

  #side(page: FakePage, url: string, channels: BridgeChannels): PageSide {
    const caller = { page, mainFrame: true, frameUrl: url };
    return {
      invoke: async (channel, ...args) => {
        const sent = stringify(args);
        // The handler runs in a later microtask, not within the page's own call; the arguments
        // were fixed before that.
        await null;
        try {
          return parse(stringify(await channels.invoke(caller, channel, parse(sent))));
        } catch (error) {
          // Nothing else of a failure reaches a page.
          throw new Error((error as Error).message);
        }
      },
      post: (channel, value, ports = []) => {
        const sent = stringify(value);
        const received = ports.map((port) => new FakePort(port as unknown as PageMessagePort));
        // Remembered before the channel gets them, so that `end` can close each port the document
        // has sent.
        for (const port of received) this.#ports.add(port);
        queueMicrotask(() => channels.post(caller, channel, parse(sent), received));
      },
      ask: (channel) => parse(stringify(channels.ask(caller, channel))),
      on: (channel, listener): Off => this.#received.on(channel, listener),
    };
  }
}

/**
 * The global object of a page's scripts. They share the test's own `Object`, `Array` and the like, so what they hand out
 * can be compared with a test's values; what only Node has is hidden from them.
 */
class PageGlobal extends EventTarget {
  readonly window = this;
  readonly self = this;
  readonly top = this;
  readonly parent = this;
  readonly globalThis = this;
  readonly MessageChannel = PageMessageChannel;
  /**
   * A property found here, even an undefined one, hides Node's global of the same name; without
   * the field a script would reach the real one.
   */
  readonly process = undefined;
  readonly Buffer = undefined;
  readonly global = undefined;
  readonly setImmediate = undefined;
  readonly document: {
    title: string;
    readonly cookie: string;
    body: GuestList;
    createElement(name: string): FakeElement;
  };
  readonly navigator: { permissions: { query(asked: { name: string }): Promise<{ state: string }> } };
  readonly #location: PageLocation;
  readonly #page: FakePage;

  constructor(page: FakePage, url: string) {
    super();
    this.#page = page;
    this.#location = new PageLocation(page, url);
    this.document = {
      // The page keeps the title, so it outlasts this document.
      get title() {
        return page.title;
      },
      set title(title) {
        page.title = title;
      },
      get cookie() {
        return page.partition.scriptCookies(url);
      },
      body: new GuestList(page),
      createElement: (name) => new FakeElement(name),
    };
    this.navigator = {
      permissions: {
        query: async ({ name }) => ({ state: page.holdsPermission(name) ? "granted" : "prompt" }),
      },
    };
  }

  get location(): PageLocation {
    return this.#location;
  }

  set location(url: PageLocation | string) {
    this.#location.assign(String(url));
  }

  matchMedia(query: string): { matches: boolean } {
    // Compared as text: in the dark `(prefers-color-scheme: dark)` matches, and any other string
    // doesn't.
    return { matches: query === `(prefers-color-scheme: ${this.#page.isDark() ? "dark" : "light"})` };
  }

  open(url = "about:blank"): null {
    this.#page.openWindow(new URL(url, this.#location.href).href);
    return null;
  }

  postMessage(data: unknown, _origin?: unknown, ports: unknown[] = []): void {
    // The data is copied at once, while the ports go along as the same objects, since the receiver
    // must talk through them.
    const message = { data: structuredClone(data), ports, source: this, origin: this.#location.origin };
    queueMicrotask(() => this.dispatchEvent(Object.assign(new Event("message"), message)));
  }
}

class PageLocation {
  readonly #page: FakePage;
  readonly #url: URL;

  constructor(page: FakePage, url: string) {
    this.#page = page;
    this.#url = new URL(url);
  }

  get href(): string {
    return this.#url.href;
  }

  set href(url: string) {
    this.assign(url);
  }

  get origin(): string {
    return this.#url.origin;
  }

  get pathname(): string {
    return this.#url.pathname;
  }

  get search(): string {
    return this.#url.search;
  }

  assign(url: string): void {
    // A relative address is resolved against the document's own: from the path `/a/b`, `c` leads
    // to `/a/c`. The desktop may still prevent the visit.
    void this.#page.follow(new URL(url, this.#url).href);
  }

  toString(): string {
    return this.href;
  }
}

/** An element as far as guests need one: `<quillmoor-guest partition src>`. */
export class FakeElement extends EventTarget {
  readonly localName: string;
  guest: FakePage | null = null;
  readonly #attributes = new Map<string, string>();

  constructor(localName: string) {
    super();
    this.localName = localName;
    this.addEventListener("guest-back", () => this.guest?.go(-1));
    this.addEventListener("guest-forward", () => this.guest?.go(1));
    this.addEventListener("guest-reload", () => this.guest?.reload());
  }

  getAttribute(name: string): string | null {
    return this.#attributes.get(name) ?? null;
  }

  setAttribute(name: string, value: string): void {
    this.#attributes.set(name, value);
    // Before a guest is attached the value is just stored, for `attachGuest` to read; afterwards a
    // new `src` navigates the guest.
    if (name === "src") void this.guest?.follow(value);
  }

  remove(): void {
    this.guest?.close();
  }
}

class GuestList {
  readonly #page: FakePage;

  constructor(page: FakePage) {
    this.#page = page;
  }

  append(element: FakeElement): void {
    // Waits a microtask, so a script can append the element first and set `partition` and `src`
    // right after it.
    if (element.localName === "quillmoor-guest") queueMicrotask(() => this.#page.attachGuest(element));
  }
}
