import type { Protocol } from "devtools-protocol";
import { type BrowserAutomationError, failure } from "./automation-errors.ts";
import type { ElementReference } from "./element-snapshots.ts";
import type { AutomationFrame, AutomationWorld } from "./frames.ts";
import type { OperationCall } from "./operation-call.ts";

export interface Point {
  x: number;
  y: number;
}

/**
 * Scrolls to an element, and gives a point where the pointer of a person would reach it: nothing covers it there, neither in
 * its own frame nor in those around that. The point is one of the element's session.
 */
export async function clickPoint(call: OperationCall, { world }: ElementReference, objectId: string): Promise<Point> {
  await call.send("DOM.scrollIntoViewIfNeeded", { objectId }, world.session);
  await call.render();
  const { quads } = await call.send("DOM.getContentQuads", { objectId }, world.session);
  const point = await findHit(call, world, objectId, quads);
  if (point === null) throw failure("ELEMENT_OBSCURED", "Browser element has no visible hit point");
  await assertFramesUncovered(call, world.session, point);
  if (world.session === "") return point;
  const { cssVisualViewport } = await call.send("Page.getLayoutMetrics", undefined, "");
  const { scale } = await call.value(world, "viewport", []);
  const factor = scale / cssVisualViewport.scale;
  return { x: point.x * factor, y: point.y * factor };
}

async function findHit(
  call: OperationCall,
  world: AutomationWorld,
  objectId: string,
  quads: Protocol.DOM.Quad[],
): Promise<Point | null> {
  for (const quad of quads) {
    const corners = cornersOf(quad);
    const centre = meanOf(corners);
    if (await hitMatches(call, world, objectId, centre)) return centre;
    const { cssLayoutViewport } = await call.send("Page.getLayoutMetrics", undefined, world.session);
    const seen = corners.map((corner) => moveInto(cssLayoutViewport, corner));
    const isCut = seen.some(({ x, y }, index) => x !== corners[index]!.x || y !== corners[index]!.y);
    if (isCut && (await hitMatches(call, world, objectId, meanOf(seen)))) return meanOf(seen);
  }
  return null;
}

/** Whether the pointer would reach the element at this point of its session. */
async function hitMatches(
  call: OperationCall,
  world: AutomationWorld,
  objectId: string,
  point: Point,
): Promise<boolean> {
  const hit = await nodeAt(call, world.session, point).catch((error: BrowserAutomationError) => {
    const isMiss = error.code === "CDP_COMMAND_FAILED" && error.message.includes("No node found at given location");
    if (isMiss) return null;
    throw error;
  });
  if (hit?.frameId !== world.id) return false;
  const argument = { objectId: await call.resolve(world, hit.backendNodeId) };
  const { value } = await call.run(world, "containsHit", { objectId, arguments: [argument], returnByValue: true });
  return value;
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
  // The engine looks in the whole document, however far it is scrolled. Where that runs from right to left, only the visual
  // viewport tells how far.
  const { cssVisualViewport } = await call.send("Page.getLayoutMetrics", undefined, session);
  const { pageX, pageY, offsetX, offsetY } = cssVisualViewport;
  const place = {
    x: Math.round(x + pageX - offsetX),
    y: Math.round(y + pageY - offsetY),
    includeUserAgentShadowDOM: false,
  };
  return call.send("DOM.getNodeForLocation", place, session);
}

function cornersOf(quad: Protocol.DOM.Quad): [Point, Point, Point, Point] {
  const [x1, y1, x2, y2, x3, y3, x4, y4] = quad as [number, number, number, number, number, number, number, number];
  return [
    { x: x1, y: y1 },
    { x: x2, y: y2 },
    { x: x3, y: y3 },
    { x: x4, y: y4 },
  ];
}

function meanOf(corners: readonly Point[]): Point {
  const mean = (axis: "x" | "y") => corners.reduce((sum, corner) => sum + corner[axis], 0) / corners.length;
  return { x: mean("x"), y: mean("y") };
}

function moveInto({ clientWidth, clientHeight }: Protocol.Page.LayoutViewport, { x, y }: Point): Point {
  return { x: Math.min(Math.max(x, 0), clientWidth - 1), y: Math.min(Math.max(y, 0), clientHeight - 1) };
}
