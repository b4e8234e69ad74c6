import type { DesktopServerConnection } from "@quillmoor/app-host-protocol/remote-server";
import type { Partition } from "@quillmoor/desktop-runtime/contract/partition";
import type { DesktopRuntime } from "@quillmoor/desktop-runtime/contract/runtime";
import type { AppWindow } from "@quillmoor/desktop-runtime/contract/window";
import { readServerCookies } from "./server-partition.ts";

/** The person has closed the window. */
export class ServerSignInCancelled extends Error {
  override readonly name = "ServerSignInCancelled";
}

interface SignIn {
  readonly origin: string;
  readonly partition: Partition;
  readonly title: string;
  readonly parent: AppWindow | null;
  readonly signal: AbortSignal;
  /** Asks the server once more. Fails as long as it doesn't let the person in. */
  verify(): Promise<DesktopServerConnection>;
}

/** A server may set a cookie with each answer, and each cookie leads to the next question. */
const COOKIE_CHECK_MS = 500;

/** Shows the server's own sign-in page until the server lets the person in, or the person gives up. */
export async function signInToServer(runtime: DesktopRuntime, signIn: SignIn): Promise<DesktopServerConnection> {
  const { origin, partition, title, parent, signal } = signIn;
  signal.throwIfAborted();
  const { promise: signedIn, resolve, reject } = Promise.withResolvers<DesktopServerConnection>();
  const checks = new ServerChecks(signIn, resolve);
  const window = runtime.createWindow({
    title,
    titleFor: () => title,
    bounds: { width: 560, height: 740 },
    showWhenLoaded: true,
    ...(parent && { parent }),
    partition,
  });
  const { page } = window;
  /** What the window was last sent to, until it is there. */
  let loading: string | null = null;
  const load = async (url: string, failure: Error): Promise<void> => {
    // A link that is pressed twice leads there once.
    if (url === loading) return;
    loading = url;
    try {
      await page.load(url);
    } catch {
      // One that another has overtaken hasn't failed. A page that the person has closed doesn't load either.
      if (url === loading) reject(page.destroyed ? new ServerSignInCancelled() : failure);
    }
    if (url === loading) loading = null;
  };
  const mayLoad = (address: string): boolean => {
    const url = URL.parse(address);
    if (url?.origin !== origin) return url?.protocol === "https:";
    if (url.pathname !== "/" && url.pathname !== "/index.html") return true;
    // The server's workbench comes next, which has no place here: the sign-in is over.
    void checks.check();
    return false;
  };

  signal.addEventListener("abort", () => reject(signal.reason));
  window.on("closed", () => reject(new ServerSignInCancelled()));
  page.on("loaded", () => void checks.check());
  page.on("navigate", (url) => !mayLoad(url));
  page.on("newWindow", ({ url }) => {
    if (mayLoad(url)) void load(url, new ServerSignInCancelled());
  });
  const notLoaded = new Error("Server sign-in could not load");
  void load(`${origin}/__quillmoor_auth/`, notLoaded).then(async () => {
    if (page.url() !== "about:blank") return;
    // The server has led straight to where this window doesn't go: it knows the person, or there is nothing to see.
    await checks.check();
    reject(notLoaded);
  });
  try {
    return await signedIn;
  } finally {
    checks.end();
    window.destroy();
  }
}

/** Asks the server whenever it may have changed its mind: once at a time, and once more for all that came meanwhile. */
class ServerChecks {
  readonly #signIn: SignIn;
  readonly #succeed: (connection: DesktopServerConnection) => void;
  readonly #offCookies: () => void;
  #cookieTimer: NodeJS.Timeout | undefined;
  #asking: Promise<void> | undefined;
  #askAgain = false;
  #ended = false;
  /** When the server was asked last, and with which cookies. */
  #askedAt = 0;
  #askedWith: string | undefined;

  constructor(signIn: SignIn, succeed: (connection: DesktopServerConnection) => void) {
    this.#signIn = signIn;
    this.#succeed = succeed;
    this.#offCookies = signIn.partition.onCookieChange(() => {
      const wait = Math.max(0, this.#askedAt + COOKIE_CHECK_MS - performance.now());
      this.#cookieTimer ??= setTimeout(() => void this.#checkCookies(), wait);
    });
  }

  /** Done when the server has answered a question that came after this call. */
  check(): Promise<void> {
    this.#askAgain = true;
    this.#asking ??= this.#ask();
    return this.#asking;
  }

  end(): void {
    this.#ended = true;
    this.#offCookies();
    clearTimeout(this.#cookieTimer);
  }

  async #ask(): Promise<void> {
    while (this.#askAgain && !this.#ended) {
      this.#askAgain = false;
      this.#askedAt = performance.now();
      try {
        this.#askedWith = await this.#readCookies();
        this.#succeed(await this.#signIn.verify());
      } catch {
        // The person is still signing in.
      }
    }
    this.#asking = undefined;
  }

  async #checkCookies(): Promise<void> {
    this.#cookieTimer = undefined;
    const cookies = await this.#readCookies().catch(() => this.#askedWith);
    if (cookies !== this.#askedWith) await this.check();
  }

  #readCookies(): Promise<string> {
    const { partition, origin } = this.#signIn;
    return readServerCookies(partition, origin);
  }
}
