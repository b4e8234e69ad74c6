import type { Protocol } from "devtools-protocol";
import { pause } from "../../pause.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";
import type { GuestInput } from "../page-world/guest-element/guest-input.ts";
import { GuestFrames, type Mouse, type Wheel } from "./guest-frames.ts";

/** While something is held still, its page hears of that as often as in any browser: lists scroll while a card is at their edge. */
const AGAIN_MS = 350;
/** A frame that hangs keeps nobody for longer from what is beside it. */
const PATIENCE_MS = 1000;
/** By then, a page knows that its drag has ended. */
const END_MS = 500;

const NO_DRAG: Protocol.Input.DispatchDragEventRequest = {
  type: "dragCancel",
  x: 0,
  y: 0,
  data: { items: [], dragOperationsMask: 0 },
};

/** Gives the engine what the person does, and does for a drag what a window would: the engine knows only the mouse. */
export class GuestDrags {
  readonly #frames: GuestFrames;
  readonly #show: (dragged: string) => void;
  /** Done when the engine has answered all moves with a button held. Null when there was none since the last click. */
  #moved: Promise<unknown> | null = null;
  /** Done when the last press was heard: the engine takes nothing along that moves before, and gives keys to the old field. */
  #pressed: Promise<unknown> = Promise.resolve();
  /** Only during a drag. */
  #again: NodeJS.Timeout | null = null;
  /** Whether a page is still to hear that its drag has ended. */
  #isOwed = false;

  /** `show` is told what goes along with the mouse, or "null". */
  constructor(page: EnginePage, show: (dragged: string) => void) {
    this.#frames = new GuestFrames(page);
    this.#show = show;
    page.on("document", (document) => {
      this.#end();
      document.on("drag", (dragged) => page.change(async (session) => this.#hear(session, dragged)));
    });
  }

  /** Done when a button may be pressed or let go: only then does the engine know whether that ends a drag, and where. */
  async arrive(session: Session): Promise<void> {
    // What was typed meanwhile comes first.
    await this.#pressed;
    const moved = this.#moved;
    this.#moved = null;
    if (moved !== null) await inTime(moved.then(() => hearAll(session)).then(() => this.#frames.found));
    // A place takes nothing that has only just come over it.
    if (this.#again !== null) await inTime(session.send("Input.dispatchMouseEvent", this.#frames.mouse!));
  }

  async send(session: Session, { method, params }: GuestInput): Promise<void> {
    const isDragging = this.#again !== null;
    // As in any browser, neither the wheel nor another button does anything meanwhile.
    if (isDragging && ["mouseWheel", "mousePressed"].includes((params as Mouse).type)) return;
    if (method === "Input.dispatchMouseEvent") await this.#sendMouse(session, params as Mouse);
    else if (method === "Input.emulateTouchFromMouseEvent") await this.#frames.turnWheel(session, params as Wheel);
    else if (isDragging && isEscape(params)) await this.#cancel(session);
    else await this.#pressed.then(() => session.send(method as "Input.dispatchKeyEvent", params as never));
  }

  /** A page lets something go along with the mouse, or has heard that this is over: then it says "null". */
  #hear(session: Session, dragged: string): void {
    this.#isOwed = dragged !== "null";
    if (!this.#isOwed || !this.#frames.mouse?.buttons) return;
    this.#frames.letGo();
    this.#holdStill(session);
    this.#show(dragged);
  }

  #end(): void {
    if (this.#again === null) return;
    clearTimeout(this.#again);
    this.#again = null;
    this.#show("null");
  }

  async #sendMouse(session: Session, mouse: Mouse): Promise<void> {
    const isDragging = this.#again !== null;
    const isHeld = mouse.type === "mouseMoved" && mouse.buttons !== 0;
    if (isDragging && !isHeld) this.#end();
    const send = () => this.#frames.send(session, mouse);
    const heard = isHeld ? this.#pressed.then(send) : send();
    if (mouse.type === "mousePressed") this.#pressed = inTime(Promise.allSettled([heard]));
    if (isHeld) this.#moved = Promise.allSettled([this.#moved, heard]);
    await heard;
    if (this.#again !== null) this.#holdStill(session);
    else if (isDragging && !isHeld) await this.#finish(session);
  }

  #holdStill(session: Session): void {
    if (this.#again !== null) clearTimeout(this.#again);
    this.#again = setTimeout(() => this.#sendMouse(session, this.#frames.mouse!).catch(() => {}), AGAIN_MS); // The page went meanwhile.
  }

  async #cancel(session: Session): Promise<void> {
    this.#end();
    await session.send("Input.cancelDragging");
    await this.#finish(session);
  }

  async #finish(session: Session): Promise<void> {
    // For the engine, the pointer is still where the drag began.
    const mouse = this.#frames.mouse!;
    const button = mouse.buttons === 0 ? "none" : "left";
    await this.#sendMouse(session, { ...mouse, type: "mouseMoved", button });
    // A page doesn't hear of what ends in a frame of another site, and hears no mouse until then.
    const frames = session.allBelow();
    if (frames.length === 0) return;
    await pause(END_MS);
    if (!this.#isOwed) return;
    await Promise.allSettled([session, ...frames].map((page) => page.send("Input.dispatchDragEvent", NO_DRAG)));
  }
}

/** The engine's answer to a move may overtake what a page has told meanwhile, but none of the page's own does. */
async function hearAll(session: Session): Promise<void> {
  const pages = [session, ...session.allBelow()];
  await Promise.allSettled(pages.map((page) => page.send("Runtime.evaluate", { expression: "0" })));
}

/** Done when the page has heard this, or when it is too slow for the person to wait. */
export async function inTime(heard: Promise<unknown>): Promise<void> {
  await Promise.race([heard, pause(PATIENCE_MS)]);
}

/** Whether a button is pressed or let go. */
export function isClick({ params }: GuestInput): boolean {
  return ["mousePressed", "mouseReleased"].includes((params as Mouse).type);
}

function isEscape(params: object): boolean {
  const { type, key } = params as Protocol.Input.DispatchKeyEventRequest;
  return type === "rawKeyDown" && key === "Escape";
}
