import type { Protocol } from "devtools-protocol";
import { pause } from "../../pause.ts";
import { emptyAddress, windowAddress, windowName } from "./engine-memory.ts";
import { type EngineOptions, EngineProcess } from "./engine-process.ts";
import type { Session } from "./pipe-client.ts";

/** How long a page that nobody asked for may take to say where it wants to go. */
const REQUEST_PATIENCE_MS = 1000;
/** How long a page may take to close before it is asked for the second time. */
const CLOSING_MS = 100;

/** No server can have it. So no other page shares its permissions, and nothing that a site has kept answers there. */
export const OWN_ADDRESS = "https://quillmoor.invalid/";

/** What a page's owner decides about the documents that its main frame asks for. */
export interface PageGuard {
  /** False keeps the old document. */
  admits(request: Protocol.Fetch.RequestPausedEvent): boolean | Promise<boolean>;
  /**
   * A server has answered, after all redirects. Unless it brings a document, the old one stays. Done when the old one has
   * made room.
   */
  answers(answer: Protocol.Fetch.RequestPausedEvent, isDocument: boolean): Promise<void>;
  newWindow(request: { url: string; background: boolean }): void;
}

/** Is told the name of a window before that opens, and done when it may. */
export type WindowExpectation = (name: string) => Promise<void>;

/** By these, the window system knows the windows of pages. */
export const windowNames = new WeakMap<Session, string>();

/** Whoever asks for a page that a person may see. */
interface Asker {
  guard: PageGuard;
  /** In an engine that has several. */
  profile?: string | undefined;
  expectWindow?: WindowExpectation | undefined;
}

/** A running engine, and the pages that were asked for in it. No other page stays open. */
export class Engine {
  readonly process: EngineProcess;
  readonly #pages = new Map<string, { guard: PageGuard; session: Session }>();
  /** Who waits for a page, by the address with which it begins. */
  readonly #expected = new Map<string, (page: Session) => void>();
  /** Pages that have just come, while it isn't known yet which of them was asked for without a window. */
  #arrivals: Protocol.Target.AttachedToTargetEvent[] = [];
  #creating: Promise<unknown> | null = null;
  /** Pages that have begun before anybody wanted one, by their profiles. The next one to be opened there is this. */
  readonly #spares = new Map<string | undefined, Session>();
  /** By the profile of the page that wants it. */
  readonly #wantedTabs = new Map<string | undefined, { page: PageGuard; url: string; background: boolean }>();
  /** What was last said of each permission. */
  readonly #permissions = new Map<string, Protocol.Browser.PermissionSetting>();
  #opened = 0;

  static async start(options: EngineOptions): Promise<Engine> {
    const engine = new Engine(await EngineProcess.start(options));
    const { browser } = engine.process.client;
    await Promise.all([
      browser.send("Target.setDiscoverTargets", { discover: true }),
      browser.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "page" }, { exclude: true }],
      }),
      browser.send("Fetch.enable", {
        patterns: [
          { resourceType: "Document", requestStage: "Request" },
          { resourceType: "Document", requestStage: "Response" },
        ],
      }),
    ]);
    return engine;
  }

  private constructor(process: EngineProcess) {
    this.process = process;
    this.browser.on("Target.attachedToTarget", (arrival) => this.#receive(arrival));
    this.browser.on("Fetch.requestPaused", (request) => this.#judge(request));
  }

  get browser(): Session {
    return this.process.client.browser;
  }

  /** A new, empty page that waits to be set up: it runs after `Runtime.runIfWaitingForDebugger`. */
  async open({ guard, profile, expectWindow }: Asker): Promise<Session> {
    const spare = this.#spares.get(profile);
    this.#spares.delete(profile);
    const isThere = spare !== undefined && !spare.ended && !spare.crashed;
    const session = isThere ? spare : await this.#openEmpty(profile, expectWindow);
    if (spare?.crashed) void closePage(spare);
    this.#guard(session, guard);
    this.#hearWantedTabs(session, guard);
    return session;
  }

  /** Done when its process runs. */
  async openSpare(profile: string): Promise<void> {
    const page = await this.#openEmpty(profile);
    await begin(page);
    this.#spares.set(profile, page);
  }

  /** A page of the desktop's own at `OWN_ADDRESS`, which nobody sees. It waits too. */
  openOwn(profile?: string): Promise<Session> {
    return this.#create(OWN_ADDRESS + this.#opened++, profile);
  }

  /** Done when the page that the action used is closed again. */
  async withOwnPage<Result>(profile: string | undefined, action: (page: Session) => Promise<Result>): Promise<Result> {
    const page = await this.openOwn(profile);
    try {
      return await action(page);
    } finally {
      await closePage(page);
    }
  }

  /** How long a page takes to begin once the engine has it, just now and on this machine. */
  pace(): Promise<number> {
    return this.withOwnPage(undefined, async (page) => {
      const start = performance.now();
      await begin(page);
      return performance.now() - start;
    });
  }

  /**
   * For all pages of this one's profile, in which `withOwnPage` opens one. `before` is how the engine has it as long as nobody
   * says anything.
   */
  async setPermission(
    page: Session,
    request: Protocol.Browser.SetPermissionRequest,
    before: Protocol.Browser.PermissionSetting = "prompt",
    withOwnPage: (action: () => Promise<void>) => Promise<void> = (action) => this.withOwnPage(undefined, action),
  ): Promise<void> {
    if (this.process.options.screen !== "unseen") return this.browser.send("Browser.setPermission", request);
    const { permission, origin, setting } = request;
    const key = JSON.stringify([page.contextId, origin, permission]);
    if ((this.#permissions.get(key) ?? before) === setting) return;
    this.#permissions.set(key, setting);
    const set = () => this.browser.send("Browser.setPermission", { ...request, browserContextId: page.contextId! });
    // The engine hears this only for the profile in which a window was opened last.
    await set().catch(() => (page.ended ? null : withOwnPage(set)));
  }

  /** The screens, which only a page can see. */
  async screens(): Promise<Protocol.Emulation.ScreenInfo[]> {
    const [open] = this.#pages.values();
    if (open === undefined && !this.#spares.has(undefined)) this.#spares.set(undefined, await this.#openEmpty());
    const session = this.#spares.get(undefined) ?? open!.session;
    try {
      return (await session.send("Emulation.getScreenInfos")).screenInfos;
    } catch (error) {
      if (!session.ended || this.browser.ended) throw error;
      // It was closing. Another page is asked, or a new one.
      if (this.#spares.get(undefined) === session) this.#spares.delete(undefined);
      return this.screens();
    }
  }

  /** Also those of frames of other sites, if somebody watches these. */
  #hearWantedTabs(session: Session, page: PageGuard): void {
    session.on("Page.windowOpen", ({ url }) => {
      this.#wantedTabs.set(session.contextId, { page, url, background: false });
    });
    session.on("Page.frameRequestedNavigation", ({ url, disposition }) => {
      if (disposition === "currentTab") return;
      this.#wantedTabs.set(session.contextId, { page, url, background: disposition === "newTab" });
    });
    session.on("Target.attachedToTarget", ({ sessionId }) => this.#hearWantedTabs(session.below(sessionId)!, page));
  }

  async #openEmpty(profile?: string, expectWindow?: WindowExpectation): Promise<Session> {
    const name = windowName(this.process.options.directory, this.#opened++);
    await expectWindow?.(name);
    const address = this.process.options.screen === "person" ? windowAddress(name) : emptyAddress(name);
    const session = await this.#create(address, profile);
    windowNames.set(session, name);
    return session;
  }

  #create(address: string, profile?: string): Promise<Session> {
    return this.process.options.screen === "none" ? this.#createTarget(address) : this.#createWindow(address, profile);
  }

  async #createWindow(address: string, profile?: string): Promise<Session> {
    const { promise, resolve, reject } = Promise.withResolvers<Session>();
    const off = this.browser.on("ended", () => reject(new Error("The engine has ended")));
    this.#expected.set(address, resolve);
    try {
      // A window that was asked for now would bring an engine that nobody drives.
      if (this.browser.ended) throw new Error("The engine has ended");
      const [session] = await Promise.all([promise, this.process.openWindow(address, profile)]);
      return session;
    } finally {
      this.#expected.delete(address);
      off();
    }
  }

  /** One at a time: else nothing tells a page that was asked for from one that a page has opened. */
  async #createTarget(url: string): Promise<Session> {
    while (this.#creating !== null) await this.#creating;
    // Without a window of its own, only one page of an engine draws.
    const creating = this.browser.send("Target.createTarget", { url, newWindow: true });
    this.#creating = creating.catch(() => {});
    try {
      const { targetId } = await creating;
      const index = this.#arrivals.findIndex(({ targetInfo }) => targetInfo.targetId === targetId);
      const session = this.browser.below(this.#arrivals[index]?.sessionId ?? "");
      if (session === undefined) throw new Error("The page is gone");
      this.#arrivals.splice(index, 1);
      return session;
    } finally {
      this.#creating = null;
      for (const arrival of this.#arrivals.splice(0)) this.#receive(arrival);
    }
  }

  #receive(arrival: Protocol.Target.AttachedToTargetEvent): void {
    const { targetInfo, sessionId } = arrival;
    // A debugger attaches to a page once more.
    if (this.#pages.has(targetInfo.targetId)) return;
    const session = this.browser.below(sessionId);
    // One that had to wait may be gone.
    if (session === undefined) return;
    const expect = this.#expected.get(targetInfo.url);
    if (expect !== undefined) expect(session);
    else if (this.#creating !== null) this.#arrivals.push(arrival);
    else this.#refuse(session, this.#pages.get(targetInfo.openerId ?? "")?.guard);
  }

  /** Closes a page that nobody asked for, before it asks any server, and tells the page that wanted it. */
  #refuse(session: Session, opener: PageGuard | undefined): void {
    const close = () => void closePage(session);
    const wanted = this.#wantedTabs.get(session.contextId);
    this.#wantedTabs.delete(session.contextId);
    wanted?.page.newWindow({ url: wanted.url, background: wanted.background });
    // A frame that nobody watches doesn't say where it wants to go. The new page's first request does.
    let asking = wanted === undefined ? opener : undefined;
    this.#guard(session, {
      admits: ({ request }) => {
        asking?.newWindow({ url: request.url, background: false });
        asking = undefined;
        close();
        return false;
      },
      answers: async () => {},
      newWindow: () => {},
    });
    // Closed before it has run, it would leave the script that has opened it waiting for ever.
    const running = session.send("Runtime.runIfWaitingForDebugger").catch(() => {});
    if (asking === undefined) running.then(close);
    else setTimeout(close, REQUEST_PATIENCE_MS);
  }

  #guard(session: Session, guard: PageGuard): void {
    this.#pages.set(session.targetId!, { guard, session });
    session.on("ended", () => this.#pages.delete(session.targetId!));
  }

  async #judge(request: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, responseStatusCode, responseErrorReason } = request;
    const page = this.#pages.get(request.frameId)?.guard;
    const isAnswer = responseStatusCode !== undefined || responseErrorReason !== undefined;
    if (page === undefined && request.request.url.startsWith(OWN_ADDRESS)) {
      this.browser.send("Fetch.fulfillRequest", { requestId, responseCode: 200 }).catch(() => {});
      return;
    }
    if (page !== undefined && !isAnswer && !(await page.admits(request))) {
      this.browser.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }).catch(() => {});
      return;
    }
    if (isAnswer && !leadsOn(request)) await page?.answers(request, bringsDocument(request));
    this.browser.send("Fetch.continueRequest", { requestId }).catch(() => {});
  }
}

/** Gives an engine the same one each time. */
export function onePerEngine<Thing>(create: (engine: Engine) => Thing): (engine: Engine) => Thing {
  const known = new WeakMap<Engine, Thing>();
  return (engine) => {
    const thing = known.get(engine) ?? create(engine);
    known.set(engine, thing);
    return thing;
  };
}

/** Done when the page's process runs. */
async function begin(page: Session): Promise<void> {
  await Promise.all([page.send("Runtime.runIfWaitingForDebugger"), page.send("Runtime.evaluate", { expression: "0" })]);
}

/**
 * Asks until the page is gone: one that is just getting another document forgets that it was to close, and goes on unseen. Each
 * time later than the last, as one that hangs has half a second from when it was last asked.
 */
export async function closePage(page: Session): Promise<void> {
  const ended = new Promise<void>((resolve) => page.on("ended", resolve));
  for (let patience = CLOSING_MS; !page.ended; patience *= 2) {
    const asked = page.parent!.send("Target.closeTarget", { targetId: page.targetId! }).catch(() => {}); // It went meanwhile.
    await Promise.race([ended, asked.then(() => pause(patience))]);
  }
}

/** Where a redirect leads. One without an address is an answer like others. */
function redirection({ request, responseStatusCode = 0, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent) {
  if (![301, 302, 303, 307, 308].includes(responseStatusCode)) return null;
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === "location")?.value;
  return location === undefined ? null : URL.parse(location, request.url);
}

/** Whether another request follows. */
function leadsOn(answer: Protocol.Fetch.RequestPausedEvent): boolean {
  return /^https?:$/.test(redirection(answer)?.protocol ?? "");
}

/** Whether this takes the place of the old document, be it only to say what has failed. It may also be a file, or nothing. */
function bringsDocument(answer: Protocol.Fetch.RequestPausedEvent): boolean {
  const { responseStatusCode: status, responseHeaders = [], responseErrorReason } = answer;
  if (status === undefined) return responseErrorReason !== "Aborted";
  if ([204, 205].includes(status) || redirection(answer) !== null) return false;
  return !responseHeaders.some(
    ({ name, value }) => name.toLowerCase() === "content-disposition" && /^\s*attachment/i.test(value),
  );
}
