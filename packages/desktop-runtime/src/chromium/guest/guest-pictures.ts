import type { Protocol } from "devtools-protocol";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";
import type { GuestLook } from "../page-world/guest-element/guests.ts";
import { setBounds } from "../window/window-bounds.ts";

/** When no picture has come for so long, the engine takes the last one again. */
const SILENCE_MS = 200;
/** It takes none while the page changes its process, for a few milliseconds. */
const RETRY_MS = 20;

/**
 * The pictures of a page that is drawn where nobody sees it, for the element that shows it.
 *
 * The engine takes one when something has changed. After a change of the page's size, screen or process, the last one may
 * be blank or of the old shape, or never come, and a page that stands still would stay like that. So a picture is the last
 * one only if the engine, told to begin anew, takes the same again.
 */
export class GuestPictures {
  readonly #page: EnginePage;
  /** Gets the page's size in points, and the picture. */
  readonly #show: (picture: string) => void;
  #look: GuestLook = { width: 0, height: 0, scale: 1, visible: false };
  #lastLook = 0;
  /** Done when everything is done that the engine was to do for the pictures. */
  #turn = Promise.resolve();
  #last = "";
  #lastTaken = 0;
  /** The engine's name for the pictures since it last began. */
  #series: number | null = null;
  /** Whether it has begun again since the last picture, which hasn't changed. */
  #isRepeating = false;
  #silence: NodeJS.Timeout | undefined;

  constructor(page: EnginePage, show: (picture: string) => void) {
    this.#page = page;
    this.#show = show;
    page.on("opened", (session) => {
      session.on("Page.screencastFrame", (picture) => {
        // One that was still being packed would look as if the page were there.
        if (!session.crashed) this.#take(picture);
      });
      this.#arrange();
    });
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

  /** The element has drawn a picture: the engine may send the next. */
  acknowledge(): void {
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
      this.acknowledge();
      return;
    }
    this.#isRepeating = false;
    this.#last = picture;
    this.#lastTaken = taken;
    this.#show(picture);
    this.#repeatAfter(SILENCE_MS);
  }

  /** One look after another: the steps of an older one would undo those of a newer. */
  #arrange(): void {
    const look = ++this.#lastLook;
    this.#inTurn(async (session) => {
      if (look === this.#lastLook) await this.#draw(session);
    });
  }

  /** Draws as much as the element shows of the page. */
  async #draw(session: Session): Promise<void> {
    const { scale, visible } = this.#look;
    const awake = visible || !this.#page.backgroundThrottling;
    await setBounds(this.#page, { windowState: awake ? "normal" : "minimized" });
    if (!visible) {
      clearTimeout(this.#silence);
      await session.send("Page.stopScreencast");
      return;
    }
    await setScale(session, scale);
    await this.#setSize(session);
    this.#isRepeating = false;
    // Only now: pictures that begin before the page has its size may never come.
    await this.#begin(session, SILENCE_MS);
  }

  async #setSize(session: Session): Promise<void> {
    const { width, height } = this.#look;
    await session.send("Emulation.setDeviceMetricsOverride", {
      width: Math.round(width),
      height: Math.round(height),
      // The screen's own. With another one the pictures would stay as they are, and only the page's scripts see it.
      deviceScaleFactor: 0,
      mobile: false,
    });
  }

  async #begin(session: Session, patience: number): Promise<void> {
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
        if (this.#look.visible) await this.#begin(session, 2 * silence);
      });
    }, silence);
  }

  #inTurn(action: (session: Session) => Promise<void>): void {
    this.#page.change((session) => {
      this.#turn = this.#turn.then(() => action(session)).catch(ignoreGone);
      return this.#turn;
    });
  }
}

/** The engine's screen, which nobody sees, gets as many pixels for each point as the one that the person looks at. */
async function setScale(session: Session, devicePixelRatio: number): Promise<void> {
  const [screen] = (await session.send("Emulation.getScreenInfos")).screenInfos;
  if (screen === undefined || screen.devicePixelRatio === devicePixelRatio) return;
  // An older engine can't do that, and draws one pixel for each point.
  await session.send("Emulation.updateScreen", { screenId: screen.id, devicePixelRatio }).catch(() => {});
}

/** The page went meanwhile. */
function ignoreGone(): void {}
