import assert from "node:assert/strict";
import { test } from "node:test";
import { Agent, endOf } from "./agent.fixture.ts";
import { pagesForTests } from "./real-pages.fixture.ts";

const real = await pagesForTests();

test("a page is inspected, read and clicked beside frames that have crashed, compute without end or are too deep to be read", async () => {
  const good = real.serve(`<button onclick="this.textContent = 'clicked'">Good</button>`, "good.localhost");
  const crashing = real.serve("<button>Crashing", "crash.localhost");
  const busy = real.serve(
    "<button>Busy</button><script>setTimeout(() => { for (;;); }, 50)</script>",
    "busy.localhost",
  );
  const deep = real.serve(
    `<body><script>
      let inner = document.body;
      for (let i = 0; i < 2500; i++) inner = inner.appendChild(document.createElement("i"));</script>`,
    "deep.localhost",
  );
  const frames = [crashing, busy, deep, good].map((url) => `<iframe src="${url}"></iframe>`);
  const agent = await Agent.in(await real.open(real.serve(`<p>Hello</p>${frames.join("")}`)));
  for (const { sessionId } of agent.owner.targetSessions()) {
    const { targetInfo } = (await agent.page.debugger.send("Target.getTargetInfo", {}, sessionId)) as {
      targetInfo: { url: string };
    };
    if (targetInfo.url === crashing) await assert.rejects(agent.page.debugger.send("Page.crash", {}, sessionId));
  }

  // Waited for, the busy frame would fail each of them.
  await agent.automation.click(await agent.find("Good"));
  assert.equal(await agent.read(), "Hello\nclicked");
});

test("a frame that begins to compute without end while it is inspected is left out whole", async () => {
  const inner = real.serve("<button>Inner", "inner.localhost");
  const frame = real.serve(`<button>Frame</button><iframe src="${inner}"></iframe>`, "frame.localhost");
  const agent = await Agent.in(await real.open(real.serve(`<button>Page</button><iframe src="${frame}"></iframe>`)));
  const inFrame = await agent.find("Frame");
  agent.onCommand = (method, _params, session) => {
    if (method !== "Runtime.getProperties" || session === undefined) return;
    agent.onCommand = null;
    agent.page.debugger.send("Runtime.evaluate", { expression: "for (;;);" }, session).catch(() => {});
  };
  const { elements } = await agent.automation.inspect();
  assert.deepEqual(
    elements.map(({ name }) => name),
    ["Page"],
  );
  assert.equal(await endOf(agent.automation.click(inFrame)), "STALE_REF");
});

test("a page that has crashed loads again with all its frames, and can have another agent", async () => {
  const frame = real.serve("<button>Inside", "a.localhost");
  const page = await real.open(real.serve(`<iframe src="${frame}"></iframe>`));
  const agent = await Agent.in(page);
  await assert.rejects(agent.owner.send("Page.crash"), { code: "PAGE_CLOSED", message: "Browser renderer exited" });
  assert.equal(agent.owner.retired, true);
  await page.load(page.url());
  agent.automation.dispose();
  await agent.owner.dispose();
  await (await Agent.in(page)).find("Inside");
});
