import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { Agent } from "./agent.fixture.ts";
import { declaration } from "./page/page-functions.ts";
import { realPages } from "./real-pages.fixture.ts";

const real = await realPages();
const agent = await Agent.in(await real.open(real.serve("")));
const send = <Answer = never>(method: string, params?: object) =>
  agent.page.debugger.send(method, params) as Promise<Answer>;

await agent.page.load(real.serve(`<a href="/">link</a> `.repeat(500)));
let executionContextId = await createWorld();

/** Out of reach of the page's own scripts, as the automation works. */
async function createWorld(): Promise<number> {
  const { frameTree }: { frameTree: { frame: { id: string } } } = await send("Page.getFrameTree");
  const world = { frameId: frameTree.frame.id, worldName: "bench" };
  return (await send<{ executionContextId: number }>("Page.createIsolatedWorld", world)).executionContextId;
}

async function inspectBare(): Promise<void> {
  const context = { executionContextId, objectGroup: "bench" };
  const collect = { functionDeclaration: declaration("collect"), arguments: [{ value: 500 }], ...context };
  const { result }: { result: { objectId: string } } = await send("Runtime.callFunctionOn", collect);
  const describe = { functionDeclaration: declaration("describeAll"), objectId: result.objectId, returnByValue: true };
  const [{ result: properties }]: [{ result: { value: { objectId?: string } }[] }, unknown] = await Promise.all([
    send("Runtime.getProperties", { objectId: result.objectId, ownProperties: true }),
    send("Runtime.callFunctionOn", describe),
  ]);
  const nodes = properties.filter(({ value }) => value.objectId !== undefined);
  await Promise.all(nodes.map(({ value }) => send("DOM.describeNode", { objectId: value.objectId })));
  await send("Runtime.releaseObjectGroup", { objectGroup: "bench" });
}

await reportComparedTimes(
  "Inspecting 500 elements",
  () => agent.automation.inspect(),
  inspectBare,
  "the same commands sent bare",
  1.5,
);

async function askEach(): Promise<void> {
  const expression = `for (const element of document.querySelectorAll("*")) {
    getComputedStyle(element).display;
    element.getClientRects();
  }`;
  await send("Runtime.evaluate", { contextId: executionContextId, expression });
}

const elements = "<div><p><b>x</b></p></div>".repeat(6_667);
await agent.page.load(real.serve(elements));
executionContextId = await createWorld();

await reportComparedTimes(
  "Reading 20,000 elements",
  () => agent.automation.readContext({ maxInlineChars: 200_000 }),
  askEach,
  "a loop that asks each for its style and its place",
  2,
);

// Without any text, the row of a button is looked for in the whole page.
const buttons = `${"<div>".repeat(30)}${`<p><button></button>${"<i></i>".repeat(38)}</p>`.repeat(500)}`;
await agent.page.load(real.serve(buttons));
executionContextId = await createWorld();

await reportComparedTimes(
  "Inspecting 500 buttons among 20,000 elements",
  () => agent.automation.inspect(),
  askEach,
  "a loop that asks each for its style and its place",
  4,
);

await real.close();
