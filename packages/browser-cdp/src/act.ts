import type { Protocol } from "devtools-protocol";
import { type BrowserAutomationError, failure } from "./automation-errors.ts";
import type { ElementReference } from "./element-snapshots.ts";
import { bringIntoView, pointAt } from "./hit-geometry.ts";
import { press as pressKeys } from "./keys.ts";
import type { OperationCall } from "./operation-call.ts";
import type { AutomationInputs } from "./requests.ts";

export async function click(call: OperationCall, input: AutomationInputs["click"]): Promise<void> {
  const { reference, otherRows, objectId, check } = await findElement(call, input, false);
  const { world, metadata } = reference;
  const { session } = world;
  const { point, pressed } = await pointAt(call, world, objectId, check);
  const args = [metadata, otherRows, pressed].map((value) => ({ value }));
  const guard = await call.run(world, "guardPress", { objectId, arguments: args, objectGroup: call.group });
  const mouse = { ...point, button: "left", clickCount: 1 } as const;
  try {
    await call.send("Input.dispatchMouseEvent", { ...mouse, type: "mousePressed" }, session);
  } finally {
    await call.cleanup("Input.dispatchMouseEvent", { ...mouse, type: "mouseReleased" }, session);
  }
  // A press that has led to another document wasn't kept back.
  if (await call.value(world, "endGuard", [], guard.objectId).catch(() => false)) throw changed("STALE_REF");
}

export async function fill(call: OperationCall, input: AutomationInputs["fill"]): Promise<void> {
  const { reference, otherRows, objectId, check } = await findElement(call, input, true);
  const { world, metadata } = reference;
  // The focus would scroll there too, but then the row could change until the text comes.
  await bringIntoView(call, world, objectId);
  await check();
  await call.send("DOM.focus", { objectId }, world.session);
  await call.render();
  if (!(await call.value(world, "focused", [], objectId))) {
    throw failure("ELEMENT_NOT_ACTIONABLE", "Browser element did not retain focus");
  }
  await call.value(world, "selectContents", [], objectId);
  // With the focus, some fields lose the title or the placeholder by which they were known.
  const seen = { ...metadata, name: null };
  const problem = await call.value(world, "write", [seen, otherRows, input.value], objectId);
  if (problem === "LOST_FOCUS") throw failure("ELEMENT_NOT_ACTIONABLE", "Browser element lost focus");
  if (problem !== null) throw changed(problem);
  // Many fields take their text only when a key is let go. This one stands for whole words, as on a phone.
  const release = { type: "keyUp", key: "Unidentified", windowsVirtualKeyCode: 229 } as const;
  await ifPossible(call.send("Input.dispatchKeyEvent", release, ""));
  await ifPossible(call.render());
}

export async function press(call: OperationCall, { key }: AutomationInputs["press"]): Promise<void> {
  await call.render();
  const send = (event: Protocol.Input.DispatchKeyEventRequest) => call.send("Input.dispatchKeyEvent", event, "");
  const release = (event: Protocol.Input.DispatchKeyEventRequest) => call.cleanup("Input.dispatchKeyEvent", event, "");
  await pressKeys(send, release, key, call.automation.platform);
  await ifPossible(call.render());
}

export async function scroll(call: OperationCall, { x, y }: AutomationInputs["scroll"]): Promise<void> {
  await call.render();
  const { cssVisualViewport } = await call.send("Page.getLayoutMetrics", undefined, "");
  const centre = { x: cssVisualViewport.clientWidth / 2, y: cssVisualViewport.clientHeight / 2 };
  await call.send("Input.dispatchMouseEvent", { type: "mouseWheel", ...centre, deltaX: x, deltaY: y }, "");
  await ifPossible(call.render());
}

/** The input has reached the page, and may have led to another document: nobody should take that for a failure. */
async function ifPossible(rest: Promise<unknown>): Promise<void> {
  await rest.catch(() => {});
}

interface FoundElement {
  reference: ElementReference;
  /** What the other rows said in which the agent saw others like it. */
  otherRows: number[][];
  objectId: string;
  /** Fails when the element has changed. */
  check(): Promise<void>;
}

/** An element that an agent has seen, if it is still the same. */
async function findElement(
  call: OperationCall,
  { ref, expectedRevision }: { ref: string; expectedRevision: number },
  editing: boolean,
): Promise<FoundElement> {
  const reference = call.automation.snapshots.find(expectedRevision, ref);
  if (reference === undefined) throw failure("STALE_REF", "Unknown or expired browser reference; inspect again");
  const { world, backendNodeId, metadata } = reference;
  const otherRows = call.automation.snapshots.otherRows(expectedRevision, reference);
  const frame = call.frames.get(world.id);
  if (frame?.session !== world.session || frame.loaderId !== world.loaderId) {
    throw failure("STALE_REF", "Browser document changed; inspect again");
  }
  call.validateReference = () => call.assertWorld(world);
  call.validateReference();
  const objectId = await call.resolve(world, backendNodeId).catch((error: BrowserAutomationError) => {
    if (error.code !== "CDP_COMMAND_FAILED") throw error;
    throw failure("STALE_REF", "Browser element was removed; inspect again");
  });
  const check = async () => {
    const problem = await call.value(world, "check", [metadata, otherRows, editing], objectId);
    if (problem !== null) throw changed(problem);
  };
  await check();
  return { reference, otherRows, objectId, check };
}

function changed(code: string): Error {
  return failure(code, "Browser element changed or is unavailable; inspect again");
}
