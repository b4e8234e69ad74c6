import { rm } from "node:fs/promises";
import type { Protocol } from "devtools-protocol";
import type { Off } from "../../contract/events.ts";
import type { Partition, PermissionPolicy } from "../../contract/partition.ts";
import { carriedOver, cookieFromServer, cookiesFor, sessionCookie } from "./cookies.ts";
import { Engine } from "./engine.ts";
import type { EngineOptions, EngineProcess } from "./engine-process.ts";

const COOKIE_CHECK_MS = 500;
/** An engine that nobody needs ends after this: most of who ask for one ask again at once. */
const IDLE_MS = 2000;

/** An engine that hasn't told its cookies by then never will, and keeps the next one from starting. */
const HANGING_MS = 30_000;

/** A page that is open in the partition. */
interface OpenPage {
  /** Begins anew, in an engine that has kept nothing. */
  reopen(): Promise<void>;
}

/** A place of its own for cookies and storage: one engine, which runs while somebody needs it. */
export class EnginePartition implements Partition {
  readonly storagePath: string;
  permissions: PermissionPolicy | null = null;
  /** For its next engine. */
  pagesMayClose = false;
  readonly #options: EngineOptions;
  readonly #pages = new Set<OpenPage>();
  /** Whoever needs the engine: pages, calls that are under way, listeners. */
  #holders = 0;
  #idle: NodeJS.Timeout | undefined;
  #engine: Promise<Engine> | null = null;
  #ended: Promise<void> = Promise.resolve();
  #clearing: Promise<void> | null = null;
  /** Cookies that no engine writes down; the next one gets them. */
  #sessionCookies: Protocol.Network.CookieParam[] = [];

  constructor(options: EngineOptions) {
    this.#options = options;
    this.storagePath = options.directory;
  }

  /** While true, pages lose their engine and get another one. */
  get clearing(): boolean {
    return this.#clearing !== null;
  }

  /** The running engine, or a new one. Only for somebody who holds the partition. */
  engine(): Promise<Engine> {
    if (this.#engine !== null) return this.#engine;
    const engine = this.#start();
    this.#engine = engine;
    engine.then(
      ({ browser, process }) => browser.on("ended", () => this.#lose(engine, process)),
      () => this.#lose(engine),
    );
    return engine;
  }

  /** Keeps the engine until the function that it gives is called. */
  hold(page?: OpenPage): () => void {
    this.#holders++;
    clearTimeout(this.#idle);
    if (page !== undefined) this.#pages.add(page);
    return () => {
      this.#holders--;
      if (page !== undefined) this.#pages.delete(page);
      if (this.#holders === 0) this.#idle = setTimeout(() => void this.end(), IDLE_MS).unref();
    };
  }

  /** Lets the engine save everything and end. */
  end(): Promise<void> {
    clearTimeout(this.#idle);
    const engine = this.#engine;
    this.#engine = null;
    if (engine !== null) this.#ended = this.#end(engine);
    return this.#ended;
  }

  userAgent(): Promise<string> {
    return this.#use(async ({ process }) => process.userAgent);
  }

  screens(): Promise<Protocol.Emulation.ScreenInfo[]> {
    return this.#use((engine) => engine.screens());
  }

  async cookies(url: string): Promise<{ name: string; value: string }[]> {
    const all = await this.#use(readCookies);
    return cookiesFor(url, all, this.#options.portBoundCookies).map(({ name, value }) => ({ name, value }));
  }

  async setCookie(cookie: Parameters<Partition["setCookie"]>[0]): Promise<void> {
    const made = sessionCookie(cookie);
    // One that is ending tells the cookies for the next.
    await this.#ended;
    // None is started for it: where the screen is gone, each one fails.
    if (this.#engine !== null) await this.#setCookies([made]);
    // For the next engine, also when this one crashes.
    const others = this.#sessionCookies.filter(({ name, url }) => name !== made.name || url !== made.url);
    this.#sessionCookies = [...others, made];
  }

  onCookieChange(listener: () => void): Off {
    const release = this.hold();
    let known: string | undefined;
    const check = async () => {
      const cookies = await this.engine()
        .then(readCookies)
        .catch(() => null);
      // Without an engine there is no news.
      if (cookies === null) return;
      const found = JSON.stringify(cookies);
      if (known !== undefined && known !== found) listener();
      known = found;
    };
    // No event covers the cookies that scripts can't see.
    const timer = setInterval(check, COOKIE_CHECK_MS);
    void check();
    return () => {
      clearInterval(timer);
      release();
    };
  }

  async fetch(url: string, options: { headers: Record<string, string>; signal: AbortSignal }): Promise<Response> {
    const cookie = (await this.cookies(url)).map(({ name, value }) => `${name}=${value}`).join("; ");
    const headers = { ...options.headers, ...(cookie === "" ? {} : { cookie }) };
    const response = await fetch(url, { headers, signal: options.signal, redirect: "manual" });
    for (const header of response.headers.getSetCookie()) {
      const cookie = cookieFromServer(url, header);
      // Nor does a page learn that the engine has refused a cookie of its server.
      if (cookie !== null) await this.#setCookies([cookie]).catch(() => {});
    }
    return response;
  }

  /** The protocol clears only what one can name, and never what a site keeps inside other sites. */
  clear(): Promise<void> {
    this.#clearing ??= this.#clear().finally(() => {
      this.#clearing = null;
    });
    return this.#clearing;
  }

  setPermissions(policy: PermissionPolicy): void {
    this.permissions = policy;
  }

  async #clear(): Promise<void> {
    const emptied = this.end().then(() => {
      this.#sessionCookies = [];
      // The engine's own children may write for a moment longer.
      return rm(this.storagePath, { recursive: true, force: true, maxRetries: 5 });
    });
    // What can't be deleted keeps no engine from starting.
    this.#ended = emptied.catch(() => {});
    await this.#ended;
    await Promise.all([...this.#pages].map((page) => page.reopen().catch(() => {})));
    await emptied;
  }

  async #use<Result>(action: (engine: Engine) => Promise<Result>): Promise<Result> {
    const release = this.hold();
    try {
      return await action(await this.engine());
    } finally {
      release();
    }
  }

  /** The engine is gone, and nobody here has ended it. */
  #lose(engine: Promise<Engine>, process?: EngineProcess): void {
    if (this.#engine !== engine) return;
    this.#engine = null;
    if (process === undefined) return;
    this.#ended = process.end().then(() => {
      console.error(`[quillmoor runtime error] Chromium has ended (${process.ending})`);
    });
  }

  async #start(): Promise<Engine> {
    await this.#ended;
    const engine = await Engine.start({ ...this.#options, pagesMayClose: this.pagesMayClose });
    if (this.#sessionCookies.length > 0) {
      await engine.browser.send("Storage.setCookies", { cookies: this.#sessionCookies });
    }
    return engine;
  }

  async #end(starting: Promise<Engine>): Promise<void> {
    const engine = await starting.catch(() => null);
    if (engine === null) return;
    const timer = setTimeout(() => void engine.process.end(), HANGING_MS);
    const cookies = await readCookies(engine).catch(() => null);
    clearTimeout(timer);
    if (cookies !== null) this.#sessionCookies = carriedOver(cookies);
    await engine.process.end();
  }

  async #setCookies(cookies: Protocol.Network.CookieParam[]): Promise<void> {
    if (cookies.length > 0) await this.#use(({ browser }) => browser.send("Storage.setCookies", { cookies }));
  }
}

async function readCookies({ browser }: Engine): Promise<Protocol.Network.Cookie[]> {
  return (await browser.send("Storage.getCookies")).cookies;
}
