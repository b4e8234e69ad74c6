import type { Protocol } from "devtools-protocol";
import { type BrowserAutomationError, failure } from "./automation-errors.ts";
import type { AutomationFrame, AutomationWorld } from "./frames.ts";
import type { OperationCall } from "./operation-call.ts";
import type { Pressed } from "./page/click-rules.ts";

export interface Point {
  x: number;
  y: number;
}

/** What moves on and on is as good as at rest, and what covers an element as long won't go. */
const LONGEST_MOVE_MS = 1_000;

type Corners = [Point, Point, Point, Point];

/** A point of a session, and what a click there presses. */
export interface Target {
  point: Point;
  pressed: Pressed;
}

/**
 * Scrolls to an element, and moves the pointer to where a person would click it: nothing covers it there, neither in its own
 * frame nor in those around that. Gives that place, for events to the element's session.
 *
 * `check` comes right before the pointer: once that is there, many tooltips take the title away, by which the element was known.
 */
export async function pointAt(
  call: OperationCall,
  world: AutomationWorld,
  objectId: string,
  check: () => Promise<void>,
): Promise<Target> {
  const drawing = (await call.run(world, "drawing", { objectId })).objectId!;
  await call.send("DOM.scrollIntoViewIfNeeded", { objectId: drawing }, world.session);
  for (let tries = 0; tries < 3; tries++) {
    // A failure of `check` takes the place of the other one: it also tells why no such place was found.
    const { point, pressed } = await findTarget(call, world, objectId, drawing).finally(tries === 0 ? check : null);
    const place = await movePointer(call, world, point);
    // The engine is asked about whole points only. What is smaller may lie beside the pointer.
    if (!(await call.value(world, "hovered", [], objectId))) continue;
    // Under the pointer, a page shows what it hid before, as the buttons of a row. And what moves has gone on.
    if ((await pressedAt(call, world, objectId, point)) === pressed) return { point: place, pressed };
  }
  throw obscured();
}

/** Scrolls to an element, and waits until it rests: long tables use their elements for other rows then. */
export async function bringIntoView(call: OperationCall, world: AutomationWorld, objectId: string): Promise<void> {
  await call.send("DOM.scrollIntoViewIfNeeded", { objectId }, world.session);
  const patience = performance.now() + LONGEST_MOVE_MS;
  let before: string;
  let place = await placeOf(call, world, objectId);
  do {
    before = place;
    await call.render();
    if (world.parentId === undefined) await call.value(world, "rendered", []);
    else await renderBetween(call, { parentId: world.id });
    place = await placeOf(call, world, objectId);
  } while (place !== before && performance.now() < patience);
}

function obscured(): Error {
  return failure("ELEMENT_OBSCURED", "Browser element has no visible hit point");
}

async function movePointer(call: OperationCall, world: AutomationWorld, { x, y }: Point): Promise<Point> {
  let factor = 1;
  if (world.session !== "") {
    const { cssVisualViewport } = await call.send("Page.getLayoutMetrics", undefined, "");
    factor = (await call.frameViewport(world)).scale / cssVisualViewport.scale;
  }
  const place = { x: x * factor, y: y * factor };
  await call.send("Input.dispatchMouseEvent", { ...place, type: "mouseMoved", button: "none" }, world.session);
  return place;
}

async function findTarget(
  call: OperationCall,
  world: AutomationWorld,
  objectId: string,
  drawing: string,
): Promise<Target> {
  const patience = performance.now() + LONGEST_MOVE_MS;
  for (let isInMiddle = false; ; ) {
    const before = await placeOf(call, world, drawing);
    try {
      const target = await chooseVisibleTarget(call, world, objectId);
      // Many pages let things slide in when they are scrolled to: a click would press what comes after them.
      if ((await placeOf(call, world, drawing)) === before || performance.now() > patience) return target;
    } catch (error) {
      // Some lists take no clicks while they are scrolled, and dialogs need a moment to go.
      const isLast = isInMiddle && performance.now() > patience;
      if ((error as BrowserAutomationError).code !== "ELEMENT_OBSCURED" || isLast) throw error;
      // It may have been in view all the time, but under something that stays when the page scrolls, as a header.
      if (!isInMiddle) await call.value(world, "scrollToMiddle", [], drawing);
      isInMiddle = true;
    }
  }
}

async function placeOf(call: OperationCall, world: AutomationWorld, objectId: string): Promise<string> {
  return String((await call.send("DOM.getContentQuads", { objectId }, world.session)).quads);
}

async function chooseVisibleTarget(call: OperationCall, world: AutomationWorld, objectId: string): Promise<Target> {
  await call.render();
  const target = (await renderBetween(call, world)) ? await chooseTarget(call, world, objectId) : null;
  if (target === null) throw obscured();
  // What slides in begins a few pictures later, and a frame of another site has pictures of its own.
  await call.value(world, "rendered", []);
  await assertFramesUncovered(call, world.session, target.point);
  return target;
}

/**
 * Draws the frames between the main frame and this one, the outer ones first: only then does each know which part of it
 * people see. False when they see nothing of one, since the engine doesn't draw that.
 */
async function renderBetween(call: OperationCall, { parentId }: Pick<AutomationFrame, "parentId">): Promise<boolean> {
  const frame = call.frames.get(parentId ?? "");
  const around = call.frames.get(frame?.parentId ?? "");
  if (frame === undefined || around === undefined) return true;
  if (!(await renderBetween(call, frame))) return false;
  const { backendNodeId } = await call.send("DOM.getFrameOwner", { frameId: frame.id }, around.session);
  const world = await call.world(around);
  const part = await call.value(world, "seenPart", [], await call.resolve(world, backendNodeId));
  if (part !== null) await call.value(await call.world(frame), "rendered", []);
  return part !== null;
}

/** The first point where a click presses the element. One that presses something else inside it is the last choice. */
async function chooseTarget(call: OperationCall, world: AutomationWorld, objectId: string): Promise<Target | null> {
  let lastChoice: Target | null = null;
  const start = await startOfDocument(call, world.session);
  // The engine can only be asked about whole pixels of a document. Beside what was tried, there may be something else.
  const pixelAt = (place: number, start: number) => Math.round(place - start) + start;
  for await (const { x, y } of pointsOf(call, world, objectId)) {
    const point = { x: pixelAt(x, start.x), y: pixelAt(y, start.y) };
    const pressed = await pressedAt(call, world, objectId, point);
    if (pressed === "element") return { point, pressed };
    if (pressed === "inner") lastChoice ??= { point, pressed };
  }
  return lastChoice;
}

/** Where a person would click an element: in the middle of what they see of it, and else ever nearer to the corners. */
async function* pointsOf(call: OperationCall, world: AutomationWorld, objectId: string): AsyncGenerator<Point> {
  const boxes: Corners[] = [];
  for (let index = 0; ; index++) {
    const target = await call.run(world, "target", { objectId, arguments: [{ value: index }] });
    if (target.objectId === undefined) break;
    const seen = await seenBoxes(call, world, target.objectId);
    boxes.push(...seen);
    yield* seen.map(meanOf);
  }
  for (const share of [0.5, 0.9]) {
    for (const box of boxes) yield* box.map((corner) => between(meanOf(box), corner, share));
  }
}

/** What a click at this point of the session would press; null when it doesn't go to the element. */
async function pressedAt(
  call: OperationCall,
  world: AutomationWorld,
  objectId: string,
  point: Point,
): Promise<Pressed | null> {
  const hit = await nodeAt(call, world.session, point).catch((error: BrowserAutomationError) => {
    const isMiss = error.code === "CDP_COMMAND_FAILED" && error.message.includes("No node found at given location");
    if (isMiss) return null;
    throw error;
  });
  if (hit?.frameId !== world.id) return null;
  const hitId = await call.resolve(world, hit.backendNodeId);
  const request = { objectId, arguments: [{ objectId: hitId }], returnByValue: true };
  return (await call.run(world, "pressedAt", request)).value;
}

/** The boxes in which an element is drawn, cut to what people see of them. */
async function seenBoxes(call: OperationCall, world: AutomationWorld, objectId: string): Promise<Corners[]> {
  const part = await call.value(world, "seenPart", [], objectId);
  if (part === null) return [];
  const { quads } = await call.send("DOM.getContentQuads", { objectId }, world.session);
  const boxes = quads.map(cornersOf);
  // The page tells the part by the place in the frame, and the engine the boxes by that in the session.
  const within = (axis: "x" | "y", from: number, to: number) => {
    const places = boxes.flat().map((corner) => corner[axis]);
    const start = Math.min(...places);
    const length = Math.max(...places) - start;
    return (place: number) => Math.min(Math.max(place, start + from * length), start + to * length);
  };
  const across = within("x", part.left, part.right);
  const down = within("y", part.top, part.bottom);
  return boxes.map((corners) => corners.map(({ x, y }) => ({ x: across(x), y: down(y) })) as Corners);
}

/** Events that are sent to a frame's own process reach it whatever covers the frame, so nobody else would notice. */
async function assertFramesUncovered(call: OperationCall, session: string, point: Point): Promise<void> {
  let frame = sessionRoot(call, session);
  let at = point;
  while (frame?.parentId !== undefined) {
    const parent = call.frames.get(frame.parentId);
    if (parent === undefined) throw failure("STALE_REF", "Browser parent frame changed");
    const { backendNodeId } = await call.send("DOM.getFrameOwner", { frameId: frame.id }, parent.session);
    const { model } = await call.send("DOM.getBoxModel", { backendNodeId }, parent.session);
    at = throughFrame(at, await call.frameViewport(frame), model.content);
    const hit = await nodeAt(call, parent.session, at);
    if (hit.frameId !== frame.id && hit.backendNodeId !== backendNodeId) {
      throw failure("ELEMENT_OBSCURED", "Browser frame is covered by another element");
    }
    frame = sessionRoot(call, parent.session);
  }
}

/** The outermost frame of a session. */
function sessionRoot(call: OperationCall, session: string): AutomationFrame | undefined {
  return [...call.frames.values()].find(
    (frame) =>
      frame.session === session &&
      (frame.parentId === undefined || call.frames.get(frame.parentId)?.session !== session),
  );
}

/** Where a point inside a frame lies around it. `box` is that of the frame's element. */
function throughFrame(point: Point, viewport: { width: number; height: number }, box: Protocol.DOM.Quad): Point {
  const [first, second, third, fourth] = cornersOf(box);
  if (!(viewport.width > 0 && viewport.height > 0)) {
    throw failure("ELEMENT_NOT_ACTIONABLE", "Browser frame has no viewport");
  }
  const skew = (axis: "x" | "y") => Math.abs(third[axis] - second[axis] - fourth[axis] + first[axis]);
  if (skew("x") > 1 || skew("y") > 1) {
    throw failure("UNSUPPORTED_FRAME_TRANSFORM", "Browser frame uses a perspective transform");
  }
  const across = point.x / viewport.width;
  const down = point.y / viewport.height;
  const place = (axis: "x" | "y") =>
    first[axis] + across * (second[axis] - first[axis]) + down * (fourth[axis] - first[axis]);
  return { x: place("x"), y: place("y") };
}

async function nodeAt(call: OperationCall, session: string, { x, y }: Point) {
  // The engine looks in the whole document, however far it is scrolled.
  const start = await startOfDocument(call, session);
  const place = { x: Math.round(x - start.x), y: Math.round(y - start.y), includeUserAgentShadowDOM: false };
  return call.send("DOM.getNodeForLocation", place, session);
}

/** Where a session's document begins. If that runs from right to left, only the visual viewport tells. */
async function startOfDocument(call: OperationCall, session: string): Promise<Point> {
  const { cssVisualViewport } = await call.send("Page.getLayoutMetrics", undefined, session);
  const { pageX, pageY, offsetX, offsetY } = cssVisualViewport;
  return { x: offsetX - pageX, y: offsetY - pageY };
}

function cornersOf(quad: Protocol.DOM.Quad): Corners {
  const [x1, y1, x2, y2, x3, y3, x4, y4] = quad as [number, number, number, number, number, number, number, number];
  return [
    { x: x1, y: y1 },
    { x: x2, y: y2 },
    { x: x3, y: y3 },
    { x: x4, y: y4 },
  ];
}

function between(from: Point, to: Point, share: number): Point {
  return { x: from.x + share * (to.x - from.x), y: from.y + share * (to.y - from.y) };
}

function meanOf(corners: readonly Point[]): Point {
  const mean = (axis: "x" | "y") => corners.reduce((sum, corner) => sum + corner[axis], 0) / corners.length;
  return { x: mean("x"), y: mean("y") };
}
