import { setTimeout as delay } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { Point } from "../contract/geometry.ts";
import type { Question } from "../contract/runtime.ts";
import type { AppWindow } from "../contract/window.ts";
import { EnginePage } from "./page.ts";
import type { PageDocument } from "./page-document.ts";
import type { EnginePartition } from "./partition.ts";
import type { Session } from "./pipe-client.ts";
import type { GuestInput, GuestLook } from "./relay/guests.ts";
import type { Theme } from "./theme.ts";
import { setBounds } from "./window-bounds.ts";

/** What a guest needs of the desktop around it. */
export interface GuestHome {
  readonly theme: Theme;
  partition(name: string): EnginePartition;
  ask(question: Question, on?: AppWindow): Promise<{ response: number }>;
  writeClipboard(item: { text?: string; html?: string }): Promise<void>;
}

/** A page takes a few milliseconds to change its process. */
const RETRY_MS = 20;

/** A page that an engine draws where nobody sees it, shown in an element of another page. */
export class Guest {
  readonly page: EnginePage;
  readonly #home: GuestHome;
  readonly #owner: EnginePage;
  readonly #document: PageDocument;
  readonly #name: string;
  #look: GuestLook = { width: 0, height: 0, scale: 1, visible: false };
  /** Done when the last look that was asked for is there. */
  #shown = Promise.resolve();
  #lastLook = 0;
  /** When the newest picture was taken. */
  #newest = 0;
  /** The picture that is on its way to the page. */
  #picture: number | null = null;

  /** `name` is the element's, in the document that shows the guest. */
  constructor(home: GuestHome, partition: EnginePartition, owner: EnginePage, document: PageDocument, name: string) {
    this.#home = home;
    this.#owner = owner;
    this.#document = document;
    this.#name = name;
    const { theme } = home;
    this.page = new EnginePage({ window: null, bridge: null, partition, theme, ask: (dialog) => this.#ask(dialog) });
    this.page.on("opened", (session) => void this.#begin(session).catch(ignoreGone));
    this.page.on("throttlingChange", () => this.#show());
    this.page.on("loaded", () => {
      this.#describe({ "guest-url": this.page.url() });
      // The engine may have begun its pictures with the process that the page has just left.
      this.#show();
    });
    this.page.on("document", (shown) => {
      shown.on("title", (title) => this.#describe({ "guest-title": JSON.parse(title) }));
      shown.on("copied", (item) => void home.writeClipboard(JSON.parse(item)).catch(ignoreGone));
    });
    this.#describe({ "guest-id": String(this.page.id) });
  }

  /** What the relay tells of the guest's element. */
  hear(what: string, value: unknown): void {
    if (what === "input") this.#input(value as GuestInput);
    else if (what === "pointer") this.page.emit("pointer", value as Point & { leave: boolean });
    else if (what === "drawn") this.#acknowledge();
    else if (what === "focus") this.#focus(value as boolean);
    else if (what === "go") this.page.go(value as "back" | "forward" | "reload");
    else if (what === "look") {
      this.#look = value as GuestLook;
      this.#show();
    } else if (what === "src") {
      this.page.follow((value as string) || "about:blank");
    }
  }

  async #begin(session: Session): Promise<void> {
    session.on("Page.screencastFrame", ({ data, sessionId, metadata }) => {
      this.#picture = sessionId;
      const { monotonicTimestamp: taken = this.#newest } = metadata;
      if (taken < this.#newest) {
        // The engine packs several pictures at once, and an older one may be ready last.
        this.#acknowledge();
        return;
      }
      this.#newest = taken;
      this.#document.say("guest-frame", `${this.#name} ${data}`);
    });
    await session.parent!.send("Browser.setDownloadBehavior", { behavior: "deny" });
    this.#show();
  }

  /** One look after another: the steps of an older one would undo those of a newer. */
  #show(): void {
    const look = ++this.#lastLook;
    this.page.change((session) => {
      this.#shown = this.#shown
        .then(() => (look === this.#lastLook ? this.#draw(session) : undefined))
        .catch(ignoreGone);
      return this.#shown;
    });
  }

  /** Draws as much as the page shows of it. */
  async #draw(session: Session): Promise<void> {
    const { width, height, scale, visible } = this.#look;
    const awake = visible || !this.page.backgroundThrottling;
    await setBounds(this.page, { windowState: awake ? "normal" : "minimized" });
    if (!visible) {
      await session.send("Page.stopScreencast");
      return;
    }
    await setScale(session, scale);
    await session.send("Emulation.setDeviceMetricsOverride", {
      width: Math.round(width),
      height: Math.round(height),
      // The screen's own. With another one the pictures would stay as they are, and only the page's scripts see it.
      deviceScaleFactor: 0,
      mobile: false,
    });
    await this.#startPictures(session);
  }

  /** Only now: pictures that begin before the page has its size, or while it changes its process, may never come. */
  async #startPictures(session: Session): Promise<void> {
    await session.send("Page.stopScreencast");
    try {
      await session.send("Page.startScreencast", { format: "jpeg", quality: 80 });
    } catch (error) {
      // The page is just changing its process. What is new in it will be drawn.
      if (session.ended || session.crashed || !this.page.loading) throw error;
      await delay(RETRY_MS);
      this.#show();
    }
  }

  #input({ method, params }: GuestInput): void {
    this.page.change((session) => session.send(method as "Input.dispatchMouseEvent", params as never));
  }

  #focus(active: boolean): void {
    this.page.active = active;
    if (active) this.page.change((session) => session.send("Page.bringToFront"));
  }

  #acknowledge(): void {
    const sessionId = this.#picture;
    if (sessionId !== null) this.page.change((session) => session.send("Page.screencastFrameAck", { sessionId }));
  }

  /** The page waits for its answer. While an agent is at work, nobody may be there to give one. */
  async #ask({ type, message, url }: Protocol.Page.JavascriptDialogOpeningEvent): Promise<boolean> {
    if (type === "prompt" || !this.page.backgroundThrottling) return false;
    const question: Question = {
      kind: type === "confirm" ? "question" : "info",
      message,
      detail: URL.parse(url)?.host ?? "",
      buttons: type === "confirm" ? ["确定", "取消"] : ["确定"],
      defaultButton: 0,
      cancelButton: type === "confirm" ? 1 : 0,
    };
    return (await this.#home.ask(question, this.#owner.window ?? undefined)).response === 0;
  }

  #describe(attributes: Record<string, string>): void {
    this.#document.say("guest-attributes", `${this.#name} ${JSON.stringify(attributes)}`);
  }
}

/** The engine's screen, which nobody sees, gets as many pixels for each point as the one that the person looks at. */
async function setScale(session: Session, devicePixelRatio: number): Promise<void> {
  const [screen] = (await session.send("Emulation.getScreenInfos")).screenInfos;
  if (screen === undefined || screen.devicePixelRatio === devicePixelRatio) return;
  // An older engine can't do that, and draws one pixel for each point.
  await session.send("Emulation.updateScreen", { screenId: screen.id, devicePixelRatio }).catch(() => {});
}

/** The guest went meanwhile, or its address doesn't load: the person sees that. */
function ignoreGone(): void {}
