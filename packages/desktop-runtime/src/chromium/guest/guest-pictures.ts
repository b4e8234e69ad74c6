import { isDeepStrictEqual } from "node:util";
import type { Protocol } from "devtools-protocol";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";
import type { GuestLook } from "../page-world/guest-element/guests.ts";
import { setBounds } from "../window/window-bounds.ts";

/** When no picture has come for so long, the engine takes the last one again. */
const SILENCE_MS = 200;
/** So long after the person has used a page, or a video has moved there, each picture counts. */
const LIVELY_MS = 1000;
/** Between the pictures of a page that only moves by itself. */
const REST_MS = 50;
/**
 * The engine sends no more before the element has drawn one. A page whose process was taken over may send pictures without end.
 */
const MOST_UNDRAWN = 10;
/** It takes none while the page changes its process, for a few milliseconds. */
const RETRY_MS = 20;

/**
 * The pictures of a page that is drawn where nobody sees it, for the element that shows it.
 *
 * The engine takes one when something has changed. After a change of the page's size, screen or process, the last one may
 * be blank or of the old shape, or never come, and a page that stands still would stay like that. So a picture is the last
 * one only if the engine, told to begin anew, takes the same again.
 *
 * Each one costs as much as all of the page, also when only a small wheel turns there. While nobody uses the page, the engine
 * thus begins anew for each, and rests in between.
 */
export class GuestPictures {
  readonly #page: EnginePage;
  /** Gets the page's size in points, and the picture. */
  readonly #show: (picture: string) => void;
  #look: GuestLook = { width: 0, height: 0, screen: { width: 0, height: 0, devicePixelRatio: 1 }, visible: false };
  #lastLook = 0;
  /** Done when everything is done that the engine was to do for the pictures. */
  #turn = Promise.resolve();
  #last = "";
  #lastTaken = 0;
  #undrawn = 0;
  /** The engine's name for the pictures since it last began. */
  #series: number | null = null;
  /** Whether it has begun again since the last picture, which hasn't changed. */
  #isRepeating = false;
  #lastUse = Number.NEGATIVE_INFINITY;
  /** Whether it takes none until it begins again. */
  #isResting = false;
  #silence: NodeJS.Timeout | undefined;

  constructor(page: EnginePage, show: (picture: string) => void) {
    this.#page = page;
    this.#show = show;
    page.on("opened", (session) => {
      session.on("Page.screencastFrame", (picture) => {
        // One that was still being packed would look as if the page were there.
        if (!session.crashed && this.#undrawn < MOST_UNDRAWN) this.#take(picture);
      });
      this.#arrange();
    });
    page.on("document", (document) => document.on("video", () => this.quicken()));
    page.on("throttlingChange", () => this.#arrange());
    // The engine may have begun with the process that the page has just left.
    page.on("loaded", () => this.#arrange());
    for (const end of ["rendererGone", "destroyed"] as const) {
      page.on(end, () => {
        clearTimeout(this.#silence);
        // The element shows nothing now: the same page would be news to it.
        this.#last = "";
      });
    }
  }

  follow(look: GuestLook): void {
    this.#look = look;
    this.#arrange();
  }

  /** The person uses the page, and wants to see at once what it does. */
  quicken(): void {
    this.#lastUse = performance.now();
    if (this.#isResting) this.#repeatAfter(0);
    this.#isResting = false;
  }

  /** The element has drawn a picture: the engine may send the next. */
  acknowledge(): void {
    this.#undrawn--;
    this.#goOn();
  }

  #goOn(): void {
    if (this.#isResting) {
      this.#repeatAfter(REST_MS);
      return;
    }
    const sessionId = this.#series;
    if (sessionId !== null) this.#page.change((session) => session.send("Page.screencastFrameAck", { sessionId }));
  }

  #take({ data, sessionId, metadata }: Protocol.Page.ScreencastFrameEvent): void {
    this.#series = sessionId;
    const { monotonicTimestamp: taken = this.#lastTaken, deviceWidth, deviceHeight } = metadata;
    const size = `${deviceWidth}x${deviceHeight}`;
    // A page that enters or leaves its full screen gets the size of the engine's window.
    if (!this.#last.startsWith(`${size} `)) this.#inTurn((session) => this.#setSize(session));
    const picture = `${size} ${data}`;
    const isNew = picture !== this.#last;
    // The engine packs several pictures at once, and an older one may be ready last.
    if (taken < this.#lastTaken || !isNew) {
      if (!isNew && this.#isRepeating) clearTimeout(this.#silence);
      this.#goOn();
      return;
    }
    this.#isRepeating = false;
    this.#last = picture;
    this.#lastTaken = taken;
    this.#undrawn++;
    this.#show(picture);
    this.#repeatAfter(SILENCE_MS);
    if (performance.now() < this.#lastUse + LIVELY_MS) return;
    this.#isResting = true;
    this.#inTurn((session) => session.send("Page.stopScreencast"));
  }

  /** One look after another: the steps of an older one would undo those of a newer. */
  #arrange(): void {
    this.#lastUse = performance.now();
    const look = ++this.#lastLook;
    this.#inTurn(async (session) => {
      if (look === this.#lastLook) await this.#draw(session);
    });
  }

  /** Draws as much as the element shows of the page. */
  async #draw(session: Session): Promise<void> {
    const { width, height, screen, visible } = this.#look;
    const awake = visible || !this.#page.backgroundThrottling;
    await setBounds(this.#page, { windowState: awake ? "normal" : "minimized" });
    if (!visible) {
      clearTimeout(this.#silence);
      await session.send("Page.stopScreencast");
      return;
    }
    await setScreen(session, screen);
    // Pages compare the two: some take a window that is much larger for one with the developer tools open.
    await setBounds(this.#page, { width, height });
    await this.#setSize(session);
    this.#isRepeating = false;
    // Only now: pictures that begin before the page has its size may never come.
    await this.#begin(session, SILENCE_MS);
  }

  async #setSize(session: Session): Promise<void> {
    const { width, height } = this.#look;
    await session.send("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      // The screen's own. With another one the pictures would stay as they are, and only the page's scripts see it.
      deviceScaleFactor: 0,
      mobile: false,
    });
  }

  async #begin(session: Session, patience: number): Promise<void> {
    this.#isResting = false;
    await session.send("Page.stopScreencast");
    this.#repeatAfter(patience);
    const start = session.send("Page.startScreencast", { format: "jpeg", quality: 80 });
    await start.catch(() => this.#repeatAfter(RETRY_MS));
  }

  #repeatAfter(silence: number): void {
    clearTimeout(this.#silence);
    this.#silence = setTimeout(() => {
      this.#isRepeating = true;
      this.#inTurn(async (session) => {
        if (this.#look.visible) await this.#begin(session, Math.max(SILENCE_MS, 2 * silence));
      });
    }, silence);
  }

  #inTurn(action: (session: Session) => Promise<unknown>): void {
    this.#page.change((session) => {
      this.#turn = this.#turn.then(() => action(session)).then(() => {}, ignoreGone);
      return this.#turn;
    });
  }
}

/** The engine's screen, which nobody sees, becomes like the one that the person looks at. */
async function setScreen(session: Session, seen: GuestLook["screen"]): Promise<void> {
  const [screen] = (await session.send("Emulation.getScreenInfos")).screenInfos;
  if (screen === undefined || isDeepStrictEqual(inPixels(screen), inPixels(seen))) return;
  // An older engine can't do that, and draws one pixel for each point.
  await session.send("Emulation.updateScreen", { screenId: screen.id, ...inPixels(seen) }).catch(() => {});
}

/** The engine tells the size of a screen in points, and wants to hear it in pixels. */
function inPixels({ width, height, devicePixelRatio }: GuestLook["screen"]): GuestLook["screen"] {
  return {
    width: Math.floor(width * devicePixelRatio),
    height: Math.floor(height * devicePixelRatio),
    devicePixelRatio,
  };
}

/** The page went meanwhile. */
function ignoreGone(): void {}
