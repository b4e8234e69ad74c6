import assert from "node:assert/strict";
import { test } from "node:test";
import { Agent, endOf } from "./agent.fixture.ts";
import { pagesForTests } from "./real-pages.fixture.ts";

const real = await pagesForTests();
const agent = await Agent.in(await real.open(real.serve("")));
const { automation } = agent;

test("no secret leaves the page, and none is filled in", async () => {
  const fields = `<input type="password" placeholder="First" value="hunter2">
    <input name="one-time-code" placeholder="Second" value="hunter2"><textarea id="api_key">hunter2</textarea>`;
  await agent.page.load(
    real.serve(`<main role="main"><code tabindex="0" id="api-key">hunter2</code><button>Copy <i id="token">hunter2</i></button>
      <form action="/"><input name="title"><input name="value"><input name="getAttribute">${fields}</form>
      <iframe src="${real.serve(fields, "a.localhost")}"></iframe></main>
      <script>getSelection().selectAllChildren(document.querySelector("main"))</script>`),
  );
  const seen = await automation.inspect();
  const replies = [seen, await automation.readContext()];
  for (const { ref, name, role } of seen.elements.filter(({ name }) => ["First", "Second", "api_key"].includes(name))) {
    const filled = automation.fill({ ref, expectedRevision: seen.revision, value: "mine" });
    await assert.rejects(filled, { code: "POLICY_BLOCKED", outcome: "not-dispatched" }, `${role} ${name}`);
  }
  assert.equal(seen.elements.length, 12);
  assert.doesNotMatch(JSON.stringify(replies), /hunter/);
});

test("a frame that nobody sees is neither read nor inspected, nor is one inside it", async () => {
  const frame = (name: string, host?: string, attributes = "", inside = "") =>
    `<iframe ${attributes} src="${real.serve(`<button>${name}</button>${inside}`, host)}"></iframe>`;
  const frames = [undefined, "a.localhost"].map(
    (host) => `<div style="height: 0">${frame("seen", host)}</div>
      <div><template shadowrootmode="open">${frame("seen", host)}</template></div>
      ${["hidden", "inert", `width="0" height="0"`].map((attributes) => frame("unseen", host, attributes)).join("")}
      <div style="opacity: 0">${frame("unseen", host, "", frame("unseen", "b.localhost"))}</div>`,
  );
  await agent.page.load(
    real.serve(`<html style="overflow: hidden"><body style="position: absolute">Page${frames.join("")}`),
  );
  assert.equal(await agent.read(), "Page\nseen\nseen\nseen\nseen");
  const { elements } = await automation.inspect();
  assert.deepEqual(
    elements.map(({ name }) => name),
    ["seen", "seen", "seen", "seen"],
  );
});

test("the elements of all frames are numbered in one row, up to 500", async () => {
  const links = (count: number) => `<a href="/">link</a> `.repeat(count);
  const frame = real.serve(links(300), "a.localhost");
  await agent.page.load(real.serve(`<title>Many</title>${links(300)}<iframe src="${frame}"></iframe>`));
  const { title, revision, elements, frameId } = await automation.inspect();
  assert.equal(title, "Many");
  assert.equal(elements.length, 500);
  assert.equal(elements.at(-1)!.ref, `test-${agent.page.id}:${revision}:500`);
  assert.deepEqual(
    [0, 499].map((index) => elements[index]!.frameId === frameId),
    [true, false],
  );
});

test("an element is known until it has gone, its document has, or there were eight more inspections", async () => {
  const url = real.serve(`<a href="#">link</a>`);
  await agent.page.load(url);
  const first = await agent.find("link");
  for (let count = 1; count < 8; count++) await automation.inspect();
  await automation.click(first);
  await automation.inspect();
  assert.equal(await endOf(automation.click(first)), "STALE_REF");

  const left = await agent.find("link");
  await agent.page.load(url);
  assert.equal(await endOf(automation.click(left)), "STALE_REF");

  const removed = await agent.find("link");
  await agent.owner.send("Runtime.evaluate", { expression: `document.querySelector("a").remove()` });
  await agent.owner.send("HeapProfiler.collectGarbage");
  await assert.rejects(automation.click(removed), { code: "STALE_REF", outcome: "not-dispatched" });
});

test("a wait ends with its text, or when its time is over, however the frames come and go", async () => {
  const frame = real.serve("<p>no</p>", "a.localhost");
  const text = real.serve("<p>found</p>", "b.localhost");
  await agent.page.load(
    real.serve(`<script>
    addEventListener("load", () => {
      for (let i = 0; i < 6; i++) {
        const frame = document.createElement("iframe");
        document.body.append(frame);
        let turns = 0;
        const turn = () => { frame.src = turns++ < 4 ? "${frame}?" + turns : "${text}"; };
        frame.onload = () => turns < 5 && setTimeout(turn, Math.random() * 10);
        turn();
      }
    });</script>`),
  );
  for (let i = 0; i < 5; i++)
    assert.equal(await endOf(automation.wait({ text: "missing", timeoutMs: 30 })), "WAIT_TIMEOUT");
  assert.equal(await endOf(automation.wait({ text: "found\nfound", timeoutMs: 50_000 })), "done");
});

test("a page gets its own sound to run while an agent looks on", async () => {
  await agent.page.load(
    real.serve(`<p></p><script>
      const worklet = URL.createObjectURL(new Blob([""], { type: "text/javascript" }));
      new AudioContext().audioWorklet.addModule(worklet).then(() => document.querySelector("p").append("sounds"));</script>`),
  );
  await automation.wait({ text: "sounds", timeoutMs: 10_000 });
});

test("the workers of a page and of its frames run while an agent looks on", async () => {
  const worker = (name: string) =>
    `<p></p><script>
      const inner = "postMessage('${name} works')";
      const outer = "new Worker(" + JSON.stringify(URL.createObjectURL(new Blob([inner]))) + ").onmessage = ({ data }) => postMessage(data)";
      new Worker(URL.createObjectURL(new Blob([outer]))).onmessage = ({ data }) => {
        document.querySelector("p").textContent = data;
      };</script>`;
  await agent.page.load(real.serve(`${worker("page")}<iframe src="${real.serve(worker("frame"), "a.localhost")}">`));
  await automation.wait({ text: "page works\nframe works", timeoutMs: 10_000 });
});
