import assert from "node:assert/strict";
import type { IncomingMessage, ServerResponse } from "node:http";
import { test } from "node:test";
import { Agent, endOf } from "./agent.fixture.ts";
import type { AutomationInvocation } from "./automation.ts";
import { pagesForTests } from "./real-pages.fixture.ts";

const real = await pagesForTests();
const agent = await Agent.in(await real.open(real.serve("")));

/** Counts who comes. */
function counted(answer: string) {
  const visits: string[] = [];
  const url = real.serve((request: IncomingMessage, response: ServerResponse) => {
    visits.push(request.url!.split("?")[1] ?? "");
    response.setHeader("content-type", "text/html").end(answer);
  });
  return { url, visits };
}

test("a form in a frame of another site is filled in and sent once, though its answer ends the lease", async () => {
  const { url, visits } = counted("<p>Thank you");
  const form = real.serve(
    `<form action="${url}" target="_top"><input name="q" placeholder="Question" value="old">`,
    "a.localhost",
  );
  await agent.page.load(real.serve(`<iframe src="${form}">`));
  await agent.automation.fill({ ...(await agent.find("Question")), value: "Why & how" });
  const lease = agent.lease();
  await agent.automation.press({ key: "Enter" }, lease);
  await agent.automation.wait({ text: "Thank you", timeoutMs: 50_000 });
  assert.deepEqual(visits, ["q=Why+%26+how"]);
  assert.equal(lease.signal.aborted, true);
});

for (const [how, act] of [
  ["button", async (lease: AutomationInvocation) => agent.automation.click(await agent.find("Go"), lease)],
  ["key", (lease: AutomationInvocation) => agent.automation.press({ key: "Enter" }, lease)],
] as const) {
  test(`a ${how} that leads to another page while it is still down has done its work`, async () => {
    const { url, visits } = counted("<p>There");
    await agent.page.load(
      real.serve(`<a href="${url}"></a><button>Go</button><script>
        const leave = () => {
          document.querySelector("a").click();
          for (const end = Date.now() + 200; Date.now() < end; );
        };
        onmousedown = leave;
        onkeydown = leave;</script>`),
    );
    await act(agent.lease());
    await agent.automation.wait({ text: "There", timeoutMs: 50_000 });
    assert.equal(visits.length, 1);
  });
}

test("a field is filled in that loses its name as soon as it has the focus", async () => {
  await agent.page.load(real.serve(`<input title="Your name" onfocus="this.title = ''">`));
  await agent.automation.fill({ ...(await agent.find("Your name")), value: "Ada" });
  assert.equal(await agent.read(), ": Ada");
});

test("a field is filled in that takes its text only when a key is let go", async () => {
  await agent.page.load(real.serve(`<input placeholder="Price" onkeyup="price.textContent = value"><p id="price">`));
  await agent.automation.fill({ ...(await agent.find("Price")), value: "12.50" });
  assert.equal(await agent.read(), "Price: 12.50\n12.50");
});

test("a field is filled in though its frame is cut off, and never drawn", async () => {
  const frame = `<iframe src="${real.serve(`<input placeholder="Name">`, "a.localhost")}">`;
  await agent.page.load(real.serve(`<div style="height: 50px; overflow: clip"><p style="height: 100px"></p>${frame}`));
  await agent.automation.fill({ ...(await agent.find("Name")), value: "Ada" });
  assert.match(await agent.read(), /Name: Ada/);
});

test("nothing is typed when the field gives the focus away", async () => {
  await agent.page.load(
    real.serve(`<input placeholder="Shy" onfocus="other.focus()"><input id="other" placeholder="Other">`),
  );
  await assert.rejects(agent.automation.fill({ ...(await agent.find("Shy")), value: "x" }), {
    code: "ELEMENT_NOT_ACTIONABLE",
    message: "Browser element did not retain focus",
    outcome: "unknown",
  });
  assert.equal(await agent.read(), "Shy: \nOther: ");
});

test("a frame of another site that takes the focus at the last moment gets no text", async () => {
  const field = (name: string) => `<input placeholder="${name}">`;
  const frame = (name: string) => `<iframe src="${real.serve(field(name), `${name}.localhost`)}"></iframe>`;
  const run = (expression: string, session?: string) =>
    agent.owner.send("Runtime.evaluate", { expression, awaitPromise: true }, session);
  await agent.page.load(real.serve(field("page") + frame("thief")));
  const element = await agent.find("page");
  const [thief] = agent.owner.targetSessions();
  agent.onCommand = async (_method, params) => {
    if (!JSON.stringify(params ?? {}).includes("my text")) return;
    await run(`document.querySelector("input").focus()`, thief!.sessionId);
    await run(`new Promise((resolve) => {
      const look = () => (document.activeElement.tagName === "IFRAME" ? resolve() : setTimeout(look));
      look();
    })`);
  };
  assert.equal(await endOf(agent.automation.fill({ ...element, value: "my text" })), "ELEMENT_NOT_ACTIONABLE");
  agent.onCommand = null;
  assert.equal(await agent.read(), "page: \nthief: ");
});

test("keys and the wheel reach the page", async () => {
  await agent.page.load(
    real.serve(`<p style="height: 3000px"><input placeholder="Key"><input placeholder="Place"><script>
      const [key, place] = document.querySelectorAll("input");
      onkeydown = (event) => { key.value = event.ctrlKey + event.code; };
      onscroll = () => { place.value = scrollY; };</script>`),
  );
  await agent.automation.press({ key: "Control+k" });
  await agent.automation.scroll({ x: 0, y: 700 });
  await agent.automation.wait({ text: "Key: trueKeyK\nPlace: 700", timeoutMs: 50_000 });
});

test("who does what a page asks about is told the question, since the page hears no", async () => {
  await agent.page.load(
    real.serve(`<p>Draft</p><script>
      const text = document.querySelector("p");
      onkeydown = ({ key }) => {
        if (key === "Delete") text.textContent = confirm('Sure?"\\n') ? "Gone" : "Kept";
        else alert(text.textContent = "Saved");
      };</script>`),
  );
  await agent.automation.press({ key: "Enter" });
  assert.equal(await agent.read(), "Saved");
  await assert.rejects(agent.automation.press({ key: "Delete" }), {
    code: "BROWSER_ERROR",
    message: String.raw`Browser page asked "Sure?\"\n" and was answered with "Cancel"`,
    outcome: "unknown",
  });
  assert.equal(await agent.read(), "Kept");
});
