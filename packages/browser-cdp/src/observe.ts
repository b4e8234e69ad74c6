import { setTimeout as sleep } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { type BrowserAutomationError, failure } from "./automation-errors.ts";
import type { ElementReference } from "./element-snapshots.ts";
import type { AutomationFrame, AutomationWorld } from "./frames.ts";
import type { OperationCall } from "./operation-call.ts";
import type { PageContext } from "./page/context.ts";
import type { PageFunctions } from "./page/page-functions.page.ts";
import type { AutomationInputs } from "./requests.ts";

/** What an agent gets to know of an element. It names it by its `ref` and the revision of the inspection. */
interface InspectedElement {
  ref: string;
  role: string;
  name: string;
  disabled: boolean;
  value?: string;
  frameId: string;
  documentId: string;
}

/** The main frame's ids are absent while there is none. */
export interface BrowserInspectResult {
  url: string;
  title: string;
  revision: number;
  elements: InspectedElement[];
  frameId?: string;
  documentId?: string;
}

export interface BrowserContextResult {
  url: string;
  title: string;
  selection: string | null;
  content: string;
  revision: number;
  frameId?: string;
  documentId?: string;
}

const MAX_ELEMENTS = 500;

export async function inspect(call: OperationCall): Promise<BrowserInspectResult> {
  const { instanceId, snapshots } = call.automation;
  const revision = ++snapshots.revision;
  const references = new Map<string, ElementReference>();
  const result: BrowserInspectResult = { url: "", title: "", revision, elements: [] };
  const worlds = new Set<AutomationWorld>();
  const seen = new Set([call.mainFrame]);
  for (const frame of call.frames.values()) {
    if (references.size === MAX_ELEMENTS) break;
    if (!seen.has(frame)) continue;
    const found = await unlessLost(call, frame, () => inspectFrame(call, frame, MAX_ELEMENTS - references.size));
    if (found === null) continue;
    const { world, context, seenInside, elements } = found;
    const place = { frameId: frame.id, documentId: world.documentId };
    for (const inner of seenInside) seen.add(inner);
    if (frame === call.mainFrame) {
      const { url, title } = context!;
      Object.assign(result, { url, title, ...place });
      worlds.add(world);
    }
    for (const reference of elements) {
      const ref = `${instanceId}:${revision}:${references.size + 1}`;
      const { role, name, disabled, value } = reference.metadata;
      references.set(ref, reference);
      result.elements.push({ ref, role, name, disabled, ...(value !== undefined && { value }), ...place });
      worlds.add(world);
    }
  }
  for (const world of worlds) call.assertWorld(world);
  snapshots.keep(revision, references);
  return result;
}

async function inspectFrame(call: OperationCall, frame: AutomationFrame, limit: number) {
  const world = await call.world(frame);
  const needsLook = frame === call.mainFrame || framesInside(call, frame).length > 0;
  const { context, seenInside } = needsLook ? await look(call, world, 1, false) : { context: null, seenInside: [] };
  return { world, context, seenInside, elements: await findElements(call, world, limit) };
}

async function findElements(call: OperationCall, world: AutomationWorld, limit: number): Promise<ElementReference[]> {
  const list = await call.run(world, "collect", { arguments: [{ value: limit }], objectGroup: call.group });
  const objectId = list.objectId!;
  const [{ result: properties }, metadata] = await Promise.all([
    call.send("Runtime.getProperties", { objectId, ownProperties: true }, world.session),
    call.value(world, "describeAll", [], objectId),
  ]);
  // All at once: one after another would take 20 times as long.
  return Promise.all(
    properties
      .filter(({ name, value }) => /^\d+$/.test(name) && value?.objectId !== undefined)
      .map(async ({ name, value }) => {
        const { node } = await call.send("DOM.describeNode", { objectId: value!.objectId! }, world.session);
        return { world, backendNodeId: node.backendNodeId, metadata: metadata[Number(name)]! };
      }),
  );
}

export async function readContext(
  call: OperationCall,
  { maxInlineChars = 50_000, includeSelection = true }: AutomationInputs["readContext"],
): Promise<BrowserContextResult> {
  const { revision } = call.automation.snapshots;
  let result: BrowserContextResult | null = null;
  let budget = maxInlineChars;
  const seen = new Set([call.mainFrame]);
  for (const frame of call.frames.values()) {
    if (budget <= 0) break;
    if (!seen.has(frame)) continue;
    const isMain = frame === call.mainFrame;
    const read = await unlessLost(call, frame, async () => {
      const world = await call.world(frame);
      return { world, ...(await look(call, world, budget, includeSelection && isMain)) };
    });
    if (read === null) continue;
    const { world, context, seenInside } = read;
    call.assertWorld(world);
    for (const inner of seenInside) seen.add(inner);
    budget -= context.content.length + 1;
    if (isMain) {
      result = { ...context, revision, frameId: frame.id, documentId: world.documentId };
    } else if (context.content !== "" && result !== null) {
      result.content += `\n${context.content}`;
    }
  }
  return result ?? { url: "", title: "", selection: null, content: "", revision };
}

/** What `read` finds in a frame; null while the frame can't answer, or when it has gone. The page can't do without its main one. */
async function unlessLost<Value>(
  call: OperationCall,
  frame: AutomationFrame,
  read: () => Promise<Value>,
): Promise<Value | null> {
  const isBusy = () => call.busySessions.has(frame.session);
  if (isBusy()) return null;
  try {
    return await read();
  } catch (error) {
    const { code } = error as BrowserAutomationError;
    const isLost = frame !== call.mainFrame && [...PASSING_FAILURES, "CDP_EVALUATION_FAILED"].includes(code);
    if (isBusy() || isLost) return null;
    throw error;
  }
}

/** What a frame says, and those of the frames inside it that people see too. */
async function look(
  call: OperationCall,
  world: AutomationWorld,
  limit: number,
  includeSelection: boolean,
): Promise<{ context: PageContext; seenInside: AutomationFrame[] }> {
  const inside = framesInside(call, world);
  const elements = await Promise.all(inside.map((frame) => elementOf(call, frame, world)));
  const { value } = await call.run(world, "context", {
    arguments: [{ value: limit }, { value: includeSelection }, ...elements],
    returnByValue: true,
  });
  const { seen, ...context } = value as ReturnType<PageFunctions["context"]>;
  return { context, seenInside: inside.filter((_, index) => seen[index]) };
}

function framesInside(call: OperationCall, { id }: AutomationFrame): AutomationFrame[] {
  return [...call.frames.values()].filter(({ parentId }) => parentId === id);
}

/** The element that shows a frame in the world around it; null once the frame has gone. */
async function elementOf(
  call: OperationCall,
  frame: AutomationFrame,
  around: AutomationWorld,
): Promise<Protocol.Runtime.CallArgument> {
  try {
    const { backendNodeId } = await call.send("DOM.getFrameOwner", { frameId: frame.id }, around.session);
    return { objectId: await call.resolve(around, backendNodeId) };
  } catch (error) {
    if ((error as BrowserAutomationError).code !== "CDP_COMMAND_FAILED") throw error;
    return { value: null };
  }
}

/** Done when the page shows the text. */
export async function wait(call: OperationCall, { text, timeoutMs }: AutomationInputs["wait"]): Promise<void> {
  const deadline = call.startedAt + timeoutMs;
  while (!(await shows(call, text))) {
    const left = deadline - performance.now();
    if (left <= 0) throw failure("WAIT_TIMEOUT", "Browser text did not appear in time");
    await sleep(Math.min(left, 100));
    call.check();
  }
}

/** While frames load, their documents go from under our hands. The next look finds the new ones. */
const PASSING_FAILURES = ["STALE_REF", "STALE_TARGET", "CDP_COMMAND_FAILED"];

async function shows(call: OperationCall, text: string): Promise<boolean> {
  try {
    await call.listFrames();
    return (await readContext(call, { includeSelection: false })).content.includes(text);
  } catch (error) {
    const { code } = error as BrowserAutomationError;
    // A busy page may take longer to look at than there is time.
    const isOutOfTime = code === "CDP_ABORTED" && call.signal.reason?.name === "TimeoutError";
    if (isOutOfTime || PASSING_FAILURES.includes(code)) return false;
    throw error;
  }
}
