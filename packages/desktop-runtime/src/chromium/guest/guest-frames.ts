import type { Protocol } from "devtools-protocol";
import type { Point, Rect } from "../../contract/geometry.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";

export type Mouse = Protocol.Input.DispatchMouseEventRequest;
export type Wheel = Protocol.Input.EmulateTouchFromMouseEventRequest;

/** Where a frame is in the page, and how much larger than it is for itself. */
type Place = Rect & { scale: number };

const OUTSIDE = { type: "mouseMoved", x: -1, y: -1 } as const;
/** So near to a frame, the engine still asks the page around it, which counts less exactly and finds the frame there. */
const BESIDE = 0.001;

/**
 * Gives the mouse to the page and its frames. Those of other sites are pages of their own for the engine, which finds the one
 * under the mouse. The rest of what a window does is done here: whoever the mouse leaves hears that, and a frame in which a
 * button was pressed also hears what the mouse does outside of it.
 */
export class GuestFrames {
  /** What the mouse did last. */
  mouse: Mouse | null = null;
  /** The page, or the frame of another site, that has told of it last. */
  #over: Session | null = null;
  /** The first of the buttons that are held. */
  #press: Mouse | null = null;
  /** The frame of another site in which that was. */
  #holder: { frame: Session; place: Place } | null = null;
  /** Done when it is known for each press that was told. */
  found: Promise<void> = Promise.resolve();

  constructor(page: EnginePage) {
    page.on("pointer", ({ leave }) => {
      if (leave) page.change((session) => this.#hearMove(session, session));
    });
    page.on("document", (document) => {
      document.on("hover", (_, teller) => page.change((session) => this.#hearMove(session, teller)));
      document.on("press", (_, frame) => page.change(async (session) => this.#hearPress(session, frame)));
    });
  }

  /** What is dragged from a frame may be dropped anywhere. */
  letGo(): void {
    this.#press = null;
    this.#holder = null;
  }

  async send(page: Session, mouse: Mouse): Promise<void> {
    const holder = this.#holder;
    if (mouse.type !== "mouseWheel") this.mouse = mouse;
    if (mouse.type === "mousePressed") this.#press ??= mouse;
    else if (mouse.buttons === 0) this.letGo();
    if (holder === null || holder.frame.ended || !isMissed(holder.place, mouse)) {
      await page.send("Input.dispatchMouseEvent", mouse);
    } else {
      await holder.frame.send("Input.dispatchMouseEvent", { ...mouse, ...pointIn(holder.place, mouse) });
    }
  }

  /** With this command, unlike the one for the mouse, a page glides. But the engine doesn't look for the frame under the mouse. */
  async turnWheel(page: Session, wheel: Wheel): Promise<void> {
    // The frame may go meanwhile.
    const [hearer, { x, y }] = await findHearer(page, page, wheel).catch(() => [page, wheel] as const);
    await hearer.send("Input.emulateTouchFromMouseEvent", { ...wheel, x: Math.round(x), y: Math.round(y) });
  }

  /** The page or a frame tells that the mouse moves over it. */
  async #hearMove(page: Session, teller: Session): Promise<void> {
    const left = this.#over;
    if (teller === left || this.mouse?.buttons !== 0) return;
    this.#over = teller;
    if (left !== null && left !== page) left.send("Input.dispatchMouseEvent", OUTSIDE).catch(() => {}); // It went meanwhile.
    if (teller !== page) await this.#enter(page, teller);
  }

  /** A frame tells that a button was pressed in it. */
  #hearPress(page: Session, frame: Session): void {
    // The page's own frames are one with it for the engine.
    if (frame !== page) this.found = this.#find(page, frame).catch(() => {}); // It went meanwhile.
  }

  /** The page around a frame hears that the mouse is over the frame's element now. */
  async #enter(page: Session, frame: Session): Promise<void> {
    const place = await placeOf(page, frame);
    const mouse = this.mouse!;
    // A busy frame tells of the mouse when that may already be elsewhere.
    if (mouse.buttons !== 0 || !isIn(place, mouse)) return;
    const { x, y } = pointIn(await placeOf(page, frame.parent!), { x: place.x, y: mouse.y });
    await frame.parent!.send("Input.dispatchMouseEvent", { type: "mouseMoved", x: Math.round(x) - BESIDE, y });
  }

  async #find(page: Session, frame: Session): Promise<void> {
    const press = this.#press;
    const place = await placeOf(page, frame);
    // A busy frame tells of a press when the next one may already be elsewhere.
    if (press !== null && press === this.#press && isIn(place, press)) this.#holder = { frame, place };
  }
}

/** Whether the engine might give this to somebody else. Inside the frame, it must find it: else nothing can be dragged from there. */
function isMissed(place: Place, mouse: Mouse): boolean {
  return mouse.type === "mouseReleased" || (mouse.type === "mouseMoved" && !isIn(place, mouse));
}

/** The innermost page at this point of the outermost, and where the point is for that one. */
async function findHearer(page: Session, around: Session, point: Point): Promise<readonly [Session, Point]> {
  const frames = around.allBelow().filter(({ parent }) => parent === around);
  const { x, y } = pointIn(await placeOf(page, around), point);
  if (frames.length === 0) return [around, { x, y }];
  // The engine counts from where the document begins, also once that has scrolled away.
  const { pageX, pageY } = (await around.send("Page.getLayoutMetrics")).cssLayoutViewport;
  const at = { x: Math.round(x + pageX), y: Math.round(y + pageY) };
  const { backendNodeId } = await around.send("DOM.getNodeForLocation", at);
  const { node } = await around.send("DOM.describeNode", { backendNodeId });
  const frame = frames.find(({ targetId }) => targetId === node.frameId);
  return frame === undefined ? [around, { x, y }] : findHearer(page, frame, point);
}

async function placeOf(page: Session, frame: Session): Promise<Place> {
  if (frame === page) return { x: 0, y: 0, width: Infinity, height: Infinity, scale: 1 };
  const parent = frame.parent!;
  const around = await placeOf(page, parent);
  const { backendNodeId } = await parent.send("DOM.getFrameOwner", { frameId: frame.targetId! });
  const { model } = await parent.send("DOM.getBoxModel", { backendNodeId });
  // Both by their corners, from the upper left one on.
  const [left, top, , , right, bottom] = model.content as [number, number, number, number, number, number];
  const [start, , end] = model.border as [number, number, number];
  return {
    x: around.x + left * around.scale,
    y: around.y + top * around.scale,
    width: (right - left) * around.scale,
    height: (bottom - top) * around.scale,
    scale: (around.scale * (end - start)) / model.width,
  };
}

function pointIn(place: Place, { x, y }: Point): Point {
  return { x: (x - place.x) / place.scale, y: (y - place.y) / place.scale };
}

function isIn({ x, y, width, height }: Place, point: Point): boolean {
  return x <= point.x && point.x < x + width && y <= point.y && point.y < y + height;
}
