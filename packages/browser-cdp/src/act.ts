import type { Protocol } from "devtools-protocol";
import { type BrowserAutomationError, failure } from "./automation-errors.ts";
import type { ElementReference } from "./element-snapshots.ts";
import { bringIntoView, pointAt } from "./hit-geometry.ts";
import { press as pressKeys } from "./keys.ts";
import type { OperationCall } from "./operation-call.ts";
import type { AutomationInputs } from "./requests.ts";

export async function click(call: OperationCall, input: AutomationInputs["click"]): Promise<void> {
  const { reference, objectId, check } = await findElement(call, input, false);
  const { world } = reference;
  const { session } = world;
  const point = await pointAt(call, world, objectId, check);
  const mouse = { ...point, button: "left", clickCount: 1 } as const;
  try {
    await call.send("Input.dispatchMouseEvent", { ...mouse, type: "mousePressed" }, session);
  } finally {
    await call.cleanup("Input.dispatchMouseEvent", { ...mouse, type: "mouseReleased" }, session);
  }
}

export async function fill(call: OperationCall, input: AutomationInputs["fill"]): Promise<void> {
  const { reference, objectId, check } = await findElement(call, input, true);
  const { world } = reference;
  const assertFocused = (isFocused: boolean, message: string) => {
    if (!isFocused) throw failure("ELEMENT_NOT_ACTIONABLE", message);
  };
  // The focus would scroll there too, but then the row could change until the text comes.
  await bringIntoView(call, world, objectId);
  await check();
  await call.send("DOM.focus", { objectId }, world.session);
  await call.render();
  assertFocused(await call.value(world, "focused", [], objectId), "Browser element did not retain focus");
  await call.value(world, "selectContents", [], objectId);
  // With the focus, some fields lose the title or the placeholder by which they were known.
  await check(null);
  assertFocused(await call.value(world, "write", [input.value], objectId), "Browser element lost focus");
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

/** An element that an agent has seen, if it is still the same. */
async function findElement(
  call: OperationCall,
  { ref, expectedRevision }: { ref: string; expectedRevision: number },
  editing: boolean,
): Promise<{ reference: ElementReference; objectId: string; check(name?: null): Promise<void> }> {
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
  const check = async (name: string | null = metadata.name) => {
    const problem = await call.value(world, "check", [{ ...metadata, name }, otherRows, editing], objectId);
    if (problem !== null) throw failure(problem, "Browser element changed or is unavailable; inspect again");
  };
  await check();
  return { reference, objectId, check };
}
