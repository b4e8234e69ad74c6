import type { Protocol } from "devtools-protocol";
import type { BridgeChannels } from "../../bridge-channels.ts";
import type { Page } from "../../contract/page.ts";
import type { AppWindow } from "../../contract/window.ts";
import { Emitter } from "../../emitter.ts";
import { closePage, type Engine, type WindowExpectation } from "../engine/engine.ts";
import { isEmptyPage } from "../engine/engine-memory.ts";
import type { EnginePartition } from "../engine/partition.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { Step } from "../page-world/pieces.ts";
import type { Theme } from "../theme.ts";
import { answerWaitingPage, bridgeDocument, bridgeSource, sendToPage } from "./page-bridge.ts";
import { PageDebugger } from "./page-debugger.ts";
import { type PageDocument, PageDocuments } from "./page-document.ts";
import { BLANK, type MaySendAgain, type NavigationEvents, PageNavigation } from "./page-navigation.ts";
import { answerPermissions, followPermissions } from "./permissions.ts";

export interface PageParts {
  window: AppWindow | null;
  partition: EnginePartition;
  bridge: { channels: BridgeChannels; script: string } | null;
  theme: Theme;
  /** Puts a question of the page itself to the person. Where nobody would see it, it is cancelled, and the page may be left. */
  ask: ((dialog: Protocol.Page.JavascriptDialogOpeningEvent) => Promise<boolean>) | null;
  maySendAgain?: MaySendAgain;
  expectWindow?: WindowExpectation;
}

interface OwnEvents extends NavigationEvents {
  /** The engine has a page for this one. Another one comes when the partition was cleared. */
  opened(session: Session): void;
  /** The page world runs in a new document. */
  document(document: PageDocument): void;
  /** The page takes a frame away. The engine doesn't say which others are in it. */
  frameLeaving(): void;
  /** The close button was pressed. */
  closeRequest(): boolean;
  throttlingChange(): void;
  /** It has closed itself. */
  closed(): void;
}

let lastId = 0;

export class EnginePage extends Emitter<OwnEvents> implements Page {
  readonly id = ++lastId;
  readonly window: AppWindow | null;
  readonly partition: EnginePartition;
  readonly debugger = new PageDebugger(
    () => this.session,
    () => this.emit("press"),
  );
  /** The one that has the page, or had it last: whoever asks the partition for it could start another one. */
  engine: Promise<Engine>;
  /** Fails when there is no engine; `load` then tells. */
  session: Promise<Session>;
  /** For the person, by the engine itself: `url` is what the page's process says, which may have been taken over. */
  address = BLANK;
  destroyed = false;
  /** The person closes it, and nobody has prevented that. An engine that is asked about such a window may crash. */
  closing = false;
  /** Whether its scripts may close it, whatever it has shown before. */
  mayCloseItself = false;
  /** Whether the element that shows this page is the active one. */
  active = false;
  readonly #parts: PageParts;
  readonly #documents: PageDocuments;
  readonly #navigation: PageNavigation;
  readonly #release: () => void;
  /** By the desktop or the person. Until there is a session, nobody else knows. */
  #sentTo = BLANK;
  /** Without an engine until its partition is cleared: where it goes on then, and done when it is there. */
  #return: { url: string; shown: PromiseWithResolvers<void> } | null = null;
  #throttled = true;

  constructor(parts: PageParts) {
    super();
    this.#parts = parts;
    this.window = parts.window;
    this.partition = parts.partition;
    const isWindow = parts.window !== null;
    this.#documents = new PageDocuments({ window: isWindow, bridge: parts.bridge !== null, guest: !isWindow });
    const pace = async () => (await this.engine).pace();
    this.#navigation = new PageNavigation(this, this.#documents, parts.maySendAgain, isWindow ? null : pace);
    this.#documents.on("document", (document) => {
      answerPermissions(this, document);
      document.on("leave", (url) => {
        const { protocol = "http:" } = URL.parse(url) ?? {};
        // To the web it goes by itself: the desktop would bring along the cookies that are for the person's own steps only.
        if (/^https?:$/.test(protocol)) return;
        // What somebody else wants of the page counts more.
        if (this.#navigation.goal === null) this.follow(url);
      });
      document.on("close", () => {
        if (this.mayCloseItself) this.change((session) => session.send("Page.close"));
      });
      if (parts.bridge !== null) bridgeDocument(this, document, parts.bridge.channels);
      this.emit("document", document);
    });
    this.#release = parts.partition.hold(this);
    this.engine = parts.partition.engine();
    this.session = this.#open();
  }

  get loading(): boolean {
    return this.#navigation.loading;
  }

  get focused(): boolean {
    return this.window?.focused ?? this.active;
  }

  get backgroundThrottling(): boolean {
    return this.#throttled;
  }

  set backgroundThrottling(throttled: boolean) {
    this.#throttled = throttled;
    this.emit("throttlingChange");
  }

  get hasBridge(): boolean {
    return this.#parts.bridge !== null;
  }

  /** What the main frame shows, once its page world runs. */
  get document(): PageDocument | null {
    return this.#documents.current;
  }

  url(): string {
    return this.#navigation.url;
  }

  async load(url: string): Promise<void> {
    if (this.destroyed) throw new Error("The page is gone");
    this.#sentTo = url;
    if (this.#return !== null) {
      this.#return.url = url;
      return this.#return.shown.promise;
    }
    await this.#navigation.want(await this.session, url);
  }

  /** Loads an address that isn't the desktop's own idea, if nobody prevents it. */
  follow(url: string): void {
    if (!this.emit("navigate", url)) this.load(url).catch(() => {}); // The person sees what went wrong.
  }

  reload(): void {
    this.go("reload");
  }

  go(step: Step): void {
    this.change((session) => {
      const { goal, isNew } = this.#navigation;
      // There is nothing yet to load again but what is awaited.
      if (step === "reload" && isNew && goal !== null) return this.#navigation.want(session, goal);
      return this.#navigation.want(session, this.url(), step);
    });
  }

  /** Does something with the engine's page, as long as there is one. */
  async change(action: (session: Session) => Promise<unknown>): Promise<void> {
    try {
      const session = await this.session;
      if (!this.destroyed && !this.closing) await action(session);
    } catch {
      // It went meanwhile, or never came. Others tell of that.
    }
  }

  send(channel: string, value?: unknown): void {
    if (this.document !== null && this.#parts.bridge !== null) sendToPage(this.document, channel, value);
  }

  /** Without a question to anybody. */
  close(): void {
    this.#end();
  }

  async leaveEngine(): Promise<void> {
    const url = this.#navigation.goal ?? (isEmptyPage(this.url()) ? this.#sentTo : this.url());
    this.#return ??= { url, shown: Promise.withResolvers() };
    const session = await this.session.catch(() => null);
    if (session !== null) await closePage(session);
  }

  /** The partition has a new engine, and nothing that this page has kept. */
  async reopen(): Promise<void> {
    if (this.destroyed) return;
    const { url, shown } = this.#return!;
    this.#return = null;
    this.engine = this.partition.engine();
    this.session = this.#open();
    // Without an engine it could never show anything again.
    this.session.catch(() => this.close());
    shown.resolve(this.load(url));
    await shown.promise;
  }

  /** The page world of a window asks this for the close button. Going elsewhere may bring the question too. */
  async #mayLeave(dialog: Protocol.Page.JavascriptDialogOpeningEvent): Promise<boolean> {
    const { ask } = this.#parts;
    if (ask !== null) return this.#navigation.mayLeave(() => ask(dialog).catch(() => true)); // Nobody could be asked.
    if (this.#navigation.next !== null || this.#navigation.wantsAway) return true;
    this.closing = !this.emit("closeRequest");
    return this.closing;
  }

  async #askPerson(session: Session, dialog: Protocol.Page.JavascriptDialogOpeningEvent): Promise<boolean> {
    // A page of another site has a process of its own, which may go on for a moment when the page has been left.
    const isLeft = dialog.frameId === session.targetId && originOf(dialog.url) !== originOf(this.url());
    if (isLeft || this.#navigation.isMakingRoom) return false;
    try {
      return (await this.#parts.ask?.(dialog)) ?? false;
    } catch {
      // Nobody could be asked. The page must not wait for ever.
      return false;
    }
  }

  /**
   * While the engine puts a document in place, it refuses the answer. It gets it again then: with an open question, the next
   * page would hear nobody. For a frame that is gone, the engine would crash.
   */
  async #answerDialog(session: Session, frame: string, answered: Promise<boolean>): Promise<void> {
    let isGone = false;
    // From the beginning: a frame may go just after it has asked.
    const off = session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (frameId === frame && reason === "remove") isGone = true;
    });
    const accept = await answered;
    const answer = async () => isGone || session.send("Page.handleJavaScriptDialog", { accept });
    try {
      await answer();
    } catch {
      await this.#navigation.next?.ended;
      await answer().catch(() => {}); // The question went with its page.
    } finally {
      off();
    }
  }

  #open(): Promise<Session> {
    const session = this.#openSession();
    session.catch(() => {}); // Told by the first `load`.
    return session;
  }

  async #openSession(): Promise<Session> {
    const engine = await this.engine;
    const session = await engine.open({
      guard: this.#navigation,
      profile: this.partition.profile,
      expectWindow: this.#parts.expectWindow,
    });
    this.#navigation.watch(session);
    const off = session.parent!.on("Target.targetInfoChanged", ({ targetInfo: { targetId, url } }) => {
      // It has none while it changes its process, and the engine's own while it begins, as after "Clear data".
      const isNone = url === "" || (url !== BLANK && isEmptyPage(url));
      if (targetId !== session.targetId || isNone || url === this.address) return;
      this.address = url;
      this.emit("moved");
    });
    session.on("ended", off);
    session.on("Inspector.targetCrashed", () => {
      this.#documents.leave();
      this.emit("rendererGone");
    });
    session.on("ended", () => {
      const { goal, isNew } = this.#navigation;
      this.#documents.leave();
      if (this.destroyed || this.#return !== null) return;
      this.#end();
      // An address that ends its engine isn't asked for without end.
      if (goal !== null && !isNew) this.emit("stuck", goal);
      else if (!session.crashed && !engine.browser.ended) this.emit("closed");
    });
    const leaving = new Set<string>();
    session.on("Page.frameSubtreeWillBeDetached", ({ frameId }) => {
      leaving.add(frameId);
      // One that asks without end would have a question open when it goes.
      const frame = session.allBelow().find(({ targetId }) => targetId === frameId);
      frame?.send("Runtime.terminateExecution").catch(() => {}); // It went meanwhile.
      this.emit("frameLeaving");
    });
    session.on("Page.frameDetached", ({ frameId }) => leaving.delete(frameId));
    session.on("Page.javascriptDialogOpening", (dialog) => {
      // In a real window, Chromium asks the person itself.
      if (dialog.type !== "beforeunload" && engine.process.options.screen === "person") return;
      const ask = () => (dialog.type === "beforeunload" ? this.#mayLeave(dialog) : this.#askPerson(session, dialog));
      const answer = leaving.has(dialog.frameId) ? Promise.resolve(false) : ask();
      void this.#answerDialog(session, dialog.frameId, answer);
      this.#navigation.question = answer.then(() => {});
    });
    await Promise.all([
      session.send("Page.enable"),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      session.send("Inspector.enable"),
      session.send("Runtime.enable"),
      this.#documents.watch(session),
      this.#followTheme(session),
      followPermissions(this, session),
      this.#parts.bridge === null ? null : this.#openBridge(session, this.#parts.bridge),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
    this.emit("opened", session);
    return session;
  }

  async #openBridge(session: Session, { channels, script }: NonNullable<PageParts["bridge"]>): Promise<void> {
    const answering = answerWaitingPage(this, this.#documents, session, channels);
    await session.send("Page.addScriptToEvaluateOnNewDocument", { source: bridgeSource(script) });
    await answering;
  }

  async #followTheme(session: Session): Promise<void> {
    const { theme } = this.#parts;
    const follow = () =>
      session.send("Emulation.setEmulatedMedia", {
        features: [{ name: "prefers-color-scheme", value: theme.scheme }],
      });
    const off = theme.on("change", () => void follow().catch(() => {}));
    session.on("ended", off);
    await follow();
  }

  #end(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.#documents.leave();
    this.#navigation.leave();
    this.#release();
    this.emit("destroyed");
  }
}

function originOf(url: string): string | undefined {
  return URL.parse(url)?.origin;
}
