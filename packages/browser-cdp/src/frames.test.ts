import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { failure } from "./automation-errors.ts";
import type { CdpEvent } from "./channel/guest-cdp-owner.ts";
import { createFrames } from "./frames.ts";
import { type AutomationParts, OperationCall } from "./operation-call.ts";

/** A page with a frame of the same process, "near", and one of another, "far". */
function open() {
  const trees: Record<string, object> = {
    "": { frame: { id: "main", loaderId: "1", url: "/" }, childFrames: [{ frame: { id: "near", loaderId: "1" } }] },
    far: { frame: { id: "far", parentId: "main", loaderId: "1" } },
  };
  const sent: string[] = [];
  let tell = (_event: CdpEvent) => {};
  let contextId = 0;
  const transport = {
    subscribe(listen: typeof tell) {
      tell = listen;
      return () => {};
    },
    async send(method: string, _params: unknown, session = "") {
      sent.push(`${method} ${session}`);
      if (method === "Page.createIsolatedWorld") return { executionContextId: ++contextId };
      return { frameTree: await trees[session] };
    },
  };
  const sessions = [{ sessionId: "far" }];
  const frames = createFrames(transport, () => sessions, "world");
  const parts = { transport, frames } as Partial<AutomationParts> as AutomationParts;
  const call = new OperationCall(parts, 1, new AbortController().signal, () => {});
  return { frames, call, trees, sent, sessions, tell: (event: CdpEvent) => tell(event) };
}

for (const [what, event, dropped] of [
  ["another document", { method: "Page.frameNavigated", params: { frame: { id: "far" } }, sessionId: "far" }, true],
  ["another frame's document", { method: "Page.frameNavigated", params: { frame: { id: "near" } } }, false],
  ["its end", { method: "Page.frameDetached", params: { frameId: "far", reason: "remove" } }, true],
  ["its move to another process", { method: "Page.frameDetached", params: { frameId: "far", reason: "swap" } }, false],
  ["its scripts' end", { method: "Runtime.executionContextsCleared", params: {}, sessionId: "far" }, true],
  ["the main frame's scripts' end", { method: "Runtime.executionContextsCleared", params: {} }, false],
  [
    "its world's end",
    { method: "Runtime.executionContextDestroyed", params: { executionContextId: 1 }, sessionId: "far" },
    true,
  ],
  ["its process's end", { method: "Target.detachedFromTarget", params: { sessionId: "far" } }, true],
] satisfies [string, CdpEvent, boolean][]) {
  test(`the world of a frame ${dropped ? "goes with" : "survives"} ${what}`, async () => {
    const { frames, call, tell } = open();
    const frame = (await frames.list(call)).get("far")!;
    const world = await frames.world(frame, call);
    tell(event);
    if (dropped) assert.throws(() => frames.assert(world), { code: "STALE_REF" });
    else frames.assert(world);
    assert.equal((await frames.world(frame, call)) === world, !dropped);
  });
}

test("frames are listed by process, with the world of a document that stayed", async () => {
  const { frames, call, trees, sent } = open();
  const listed = await frames.list(call);
  assert.deepEqual(
    [...listed.values()],
    [
      { id: "main", loaderId: "1", url: "/", session: "" },
      { id: "near", loaderId: "1", url: undefined, session: "", parentId: "main" },
      { id: "far", loaderId: "1", url: undefined, session: "far", parentId: "main" },
    ],
  );
  const [main, near] = await Promise.all(["main", "near"].map((id) => frames.world(listed.get(id)!, call)));
  assert.equal(main!.documentId, "world:1");
  trees[""] = { frame: { id: "main", loaderId: "1" }, childFrames: [{ frame: { id: "near", loaderId: "2" } }] };
  sent.length = 0;
  await frames.list(call);
  assert.deepEqual(sent, ["Page.getFrameTree ", "Page.getFrameTree far"], "each process is prepared once");
  frames.assert(main!);
  assert.throws(() => frames.assert(near!), { code: "STALE_REF" });
});

/** Enough for a frame to be given up, if the main frame answers. */
async function letTimePass(t: TestContext): Promise<void> {
  for (let step = 0; step < 2; step++) {
    await new Promise(setImmediate);
    t.mock.timers.tick(2_000);
  }
}

test("a process that doesn't answer is left out until it does, but that of the main frame is waited for", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { frames, call, trees, sent } = open();
  const { far } = trees;
  const answer = Promise.withResolvers<object>();
  trees.far = answer.promise;
  const listing = frames.list(call);
  await letTimePass(t);
  assert.deepEqual([...(await listing).keys()], ["main", "near"]);
  sent.length = 0;
  await frames.list(call);
  assert.deepEqual(sent, ["Page.getFrameTree "]);

  answer.resolve(far!);
  await answer.promise;
  await new Promise(setImmediate);
  assert.equal((await frames.list(call)).size, 3);
  trees[""] = Promise.reject(failure("CDP_TIMEOUT", "No answer"));
  await assert.rejects(frames.list(call), { code: "CDP_TIMEOUT" });
});

test("where all are slow, no process is left out", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { frames, call, trees } = open();
  const answers = Object.entries(trees).map(([session, tree]) => {
    const { promise, resolve } = Promise.withResolvers<object>();
    trees[session] = promise;
    return () => resolve(tree);
  });
  const listing = frames.list(call);
  await letTimePass(t);
  for (const answer of answers) {
    answer();
    await new Promise(setImmediate);
  }
  assert.equal((await listing).size, 3);
});
