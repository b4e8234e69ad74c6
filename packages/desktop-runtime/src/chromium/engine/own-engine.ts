import { rm } from "node:fs/promises";
import type { Protocol } from "devtools-protocol";
import { carriedOver } from "./cookies.ts";
import type { Engine } from "./engine.ts";
import { EngineHost } from "./engine-host.ts";
import type { EngineOptions } from "./engine-process.ts";
import type { PartitionStorage } from "./partition.ts";
import type { Session } from "./pipe-client.ts";

/** An engine that hasn't told its cookies by then never will, and keeps the next one from starting. */
const HANGING_MS = 30_000;

/** An engine that keeps what the sites of one partition store, and nothing else. */
export class OwnEngine implements PartitionStorage {
  readonly path: string;
  readonly host: EngineHost;
  /** Cookies that no engine writes down; the next one gets them. */
  #sessionCookies: Protocol.Network.CookieParam[] = [];

  constructor(options: EngineOptions) {
    this.path = options.directory;
    this.host = new EngineHost(options, {
      started: (engine) => this.#takeOver(engine),
      ending: (engine) => this.#carryOver(engine),
    });
  }

  engine(): Promise<Engine> {
    return this.host.engine();
  }

  cookies(): Promise<Protocol.Network.Cookie[]> {
    return this.host.use(readCookies);
  }

  setCookies(cookies: Protocol.Network.CookieParam[]): Promise<void> {
    return this.host.use((engine) => setCookies(engine, cookies));
  }

  async keepCookie(cookie: Protocol.Network.CookieParam): Promise<void> {
    // One that is ending tells the cookies for the next.
    await this.host.ended;
    // None is started for it: where the screen is gone, each one fails.
    if (this.host.isRunning) await this.setCookies([cookie]);
    // For the next engine, also when this one crashes.
    const others = this.#sessionCookies.filter(({ name, url }) => name !== cookie.name || url !== cookie.url);
    this.#sessionCookies = [...others, cookie];
  }

  /** The protocol clears only what one can name, and never what a site keeps inside other sites. */
  empty(): Promise<void> {
    return this.host.end(() => {
      this.#sessionCookies = [];
      // The engine's own children may write for a moment longer.
      return rm(this.path, { recursive: true, force: true, maxRetries: 5 });
    });
  }

  withOwnPage<Result>(action: (page: Session) => Promise<Result>): Promise<Result> {
    return this.host.use((engine) => engine.withOwnPage(undefined, action));
  }

  /** One by one: the engine refuses some that it has told itself, and all that come with them. */
  async #takeOver(engine: Engine): Promise<void> {
    const taken = this.#sessionCookies.map((cookie) =>
      setCookies(engine, [cookie]).catch((error) => {
        if (engine.browser.ended) throw error;
      }),
    );
    await Promise.all(taken);
  }

  async #carryOver(engine: Engine): Promise<void> {
    const timer = setTimeout(() => void engine.process.end(), HANGING_MS);
    const cookies = await readCookies(engine).catch(() => null);
    clearTimeout(timer);
    if (cookies !== null) this.#sessionCookies = carriedOver(cookies);
  }
}

async function readCookies({ browser }: Engine): Promise<Protocol.Network.Cookie[]> {
  return (await browser.send("Storage.getCookies")).cookies;
}

async function setCookies({ browser }: Engine, cookies: Protocol.Network.CookieParam[]): Promise<void> {
  if (cookies.length > 0) await browser.send("Storage.setCookies", { cookies });
}
