import type { Protocol } from "devtools-protocol";
import type { Off } from "../../contract/events.ts";
import type { Partition, PermissionPolicy } from "../../contract/partition.ts";
import { cookieFromServer, cookiesFor, sessionCookie } from "./cookies.ts";
import type { Engine } from "./engine.ts";
import type { EngineHost } from "./engine-host.ts";
import type { Session } from "./pipe-client.ts";

const COOKIE_CHECK_MS = 500;

/** Where the sites of one partition store what they keep: in an engine of its own, or in a profile of one that many share. */
export interface PartitionStorage {
  readonly path: string;
  readonly host: EngineHost;
  /** The profile's name, once there is an engine. */
  readonly profile?: string | undefined;
  /** The running engine, or a new one, ready for the partition's pages. */
  engine(): Promise<Engine>;
  cookies(): Promise<Protocol.Network.Cookie[]>;
  setCookies(cookies: Protocol.Network.CookieParam[]): Promise<void>;
  /** Also for engines to come, as long as the desktop runs. */
  keepCookie(cookie: Protocol.Network.CookieParam): Promise<void>;
  /** Deletes everything once the partition's pages have left their engine. Until then, it gives no engine. */
  empty(left: Promise<unknown>): Promise<void>;
  /** Does something with a page of the desktop's own. */
  withOwnPage<Result>(action: (page: Session) => Promise<Result>): Promise<Result>;
}

/** A page that is open in the partition. */
interface OpenPage {
  /** Takes it from its engine. */
  leaveEngine(): Promise<void>;
  /** Begins anew, in an engine that has kept nothing, unless it was closed. */
  reopen(): Promise<void>;
}

/** A place of its own for cookies and storage. */
export class EnginePartition implements Partition {
  permissions: PermissionPolicy | null = null;
  readonly #storage: PartitionStorage;
  readonly #pages = new Set<OpenPage>();
  #clearing: Promise<void> | null = null;

  constructor(storage: PartitionStorage) {
    this.#storage = storage;
  }

  get storagePath(): string {
    return this.#storage.path;
  }

  get profile(): string | undefined {
    return this.#storage.profile;
  }

  /** Only for somebody who holds the partition. */
  engine(): Promise<Engine> {
    return this.#storage.engine();
  }

  /** Keeps the engine until the function that it gives is called. That also takes the page from its engine. */
  hold(page?: OpenPage): () => void {
    const release = this.#storage.host.hold();
    if (page !== undefined) this.#pages.add(page);
    return () => {
      release();
      // Whoever clears the partition has to wait for it: it may still be on its way into the engine.
      void page?.leaveEngine().then(() => this.#pages.delete(page));
    };
  }

  /** Lets the engine save everything and end, with all that it has. */
  end(): Promise<void> {
    return this.#storage.host.end();
  }

  /** For what is wanted of its open pages: once these have to go, nothing is. */
  async withOwnPage(action: () => Promise<void>): Promise<void> {
    if (this.#clearing === null) await this.#storage.withOwnPage(action);
  }

  userAgent(): Promise<string> {
    return this.#storage.host.use(async ({ process }) => process.userAgent);
  }

  screens(): Promise<Protocol.Emulation.ScreenInfo[]> {
    return this.#storage.host.use((engine) => engine.screens());
  }

  async cookies(url: string): Promise<{ name: string; value: string }[]> {
    const { portBoundCookies } = this.#storage.host.options;
    return cookiesFor(url, await this.#storage.cookies(), portBoundCookies).map(({ name, value }) => ({ name, value }));
  }

  async setCookie(cookie: Parameters<Partition["setCookie"]>[0]): Promise<void> {
    await this.#storage.keepCookie(sessionCookie(cookie));
  }

  onCookieChange(listener: () => void): Off {
    const release = this.hold();
    let known: string | undefined;
    const check = async () => {
      const cookies = await this.#storage.cookies().catch(() => null);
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
      if (cookie !== null) await this.#storage.setCookies([cookie]).catch(() => {});
    }
    return response;
  }

  clear(): Promise<void> {
    this.#clearing ??= this.#clear();
    return this.#clearing;
  }

  setPermissions(policy: PermissionPolicy): void {
    this.permissions = policy;
  }

  async #clear(): Promise<void> {
    const pages = [...this.#pages];
    const emptied = this.#storage.empty(Promise.all(pages.map((page) => page.leaveEngine())));
    // What can't be deleted keeps nobody from their pages.
    await emptied.catch(() => {});
    // What they keep from now on is for another time.
    this.#clearing = null;
    // Not those that were opened meanwhile: they are there already.
    await Promise.all(pages.map((page) => page.reopen().catch(() => {})));
    await emptied;
  }
}
