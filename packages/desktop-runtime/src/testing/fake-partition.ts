/*
 * Holds the cookies of one partition in a jar and sends its requests to the `Web` function of the
 * test. `fetch` adds the jar's cookies to a request and stores those of the response, so pages and
 * the desktop share one state. Each change of the jar made here is followed by a `cookieChange` in
 * a later microtask.
 */
import { join } from "node:path";
import { Cookie, CookieJar } from "tough-cookie";
import type { Off } from "../contract/events.ts";
import type { Page } from "../contract/page.ts";
import type { Partition, PermissionPolicy } from "../contract/partition.ts";
import { Emitter } from "../emitter.ts";

/** What stands behind every address: Node's `fetch`, or a function of the test. */
export type Web = (url: string, init: RequestInit) => Response | Promise<Response>;

export class FakePartition implements Partition {
  readonly storagePath: string;
  /**
   * A page adds itself when it is made and leaves when it closes; `clear` reloads those that are
   * here.
   */
  readonly pages = new Set<Page>();
  /** What the desktop has set last. */
  permissions: PermissionPolicy | null = null;
  readonly #web: Web;
  readonly #cookies = new CookieJar();
  readonly #events = new Emitter<{ cookieChange(): void }>();

  constructor(profile: string, directory: string, web: Web) {
    this.storagePath = join(profile, directory);
    this.#web = web;
  }

  async userAgent(): Promise<string> {
    return "Mozilla/5.0 (Fake) Chrome/150.0.0.0";
  }

  async cookies(url: string): Promise<{ name: string; value: string }[]> {
    return this.#cookies
      .getCookiesSync(url)
      .sort((a, b) => b.path!.length - a.path!.length || (a.key < b.key ? -1 : 1))
      .map(({ key, value }) => ({ name: key, value }));
  }

  async setCookie({ url, name, ...rest }: Parameters<Partition["setCookie"]>[0]): Promise<void> {
    // The path comes after the spread, so it is `/` whatever the caller passes. A cookie that the
    // jar refuses rejects the promise.
    this.#cookies.setCookieSync(new Cookie({ ...rest, key: name, path: "/" }), url);
    this.#tellOfCookies();
  }

  onCookieChange(listener: () => void): Off {
    return this.#events.on("cookieChange", listener);
  }

  async fetch(url: string, options: { headers: Record<string, string>; signal: AbortSignal }): Promise<Response> {
    const cookie = this.#cookies.getCookieStringSync(url);
    const headers = cookie === "" ? options.headers : { ...options.headers, cookie };
    // Redirects are not followed here: the page asks the desktop about each new address, and the
    // cookies of every response on the way are stored.
    const response = await this.#web(url, { headers, signal: options.signal, redirect: "manual" });
    const changes = response.headers.getSetCookie();
    // A malformed or foreign cookie is skipped and doesn't fail the request.
    for (const change of changes) this.#cookies.setCookieSync(change, url, { ignoreError: true });
    if (changes.length > 0) this.#tellOfCookies();
    return response;
  }

  async clear(): Promise<void> {
    // The jar is emptied before the pages reload, so their requests carry none of the old cookies.
    this.#cookies.removeAllCookiesSync();
    this.#tellOfCookies();
    for (const page of this.pages) page.reload();
  }

  setPermissions(policy: PermissionPolicy): void {
    this.permissions = policy;
  }

  /** Those that a page's scripts may read. */
  scriptCookies(url: string): string {
    // With `http: false` the jar leaves out HttpOnly cookies, which `cookies` and `fetch` still
    // include.
    return this.#cookies.getCookieStringSync(url, { http: false });
  }

  #tellOfCookies(): void {
    queueMicrotask(() => this.#events.emit("cookieChange"));
  }
}
