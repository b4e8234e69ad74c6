import assert from "node:assert/strict";
import type { IncomingMessage, ServerResponse } from "node:http";
import { test } from "node:test";
import { Agent } from "./agent.fixture.ts";
import { realPages } from "./real-pages.fixture.ts";

const real = await realPages();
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
  await agent.automation.wait({ text: "Thank you", timeoutMs: 5_000 });
  assert.deepEqual(visits, ["q=Why+%26+how"]);
  assert.equal(lease.signal.aborted, true);
});

test("a click that leads to another page while the button is down has succeeded", async () => {
  const { url, visits } = counted("<p>There");
  await agent.page.load(real.serve(`<button onmousedown="location = '${url}'">Go</button>`));
  await agent.automation.click(await agent.find("Go"), agent.lease());
  await agent.automation.wait({ text: "There", timeoutMs: 5_000 });
  assert.equal(visits.length, 1);
});

test("keys and the wheel reach the page", async () => {
  await agent.page.load(
    real.serve(
      `<p style="height: 3000px"><input placeholder="Text" autofocus onkeydown="this.value += event.ctrlKey + event.code"></p>`,
    ),
  );
  await agent.automation.fill({ ...(await agent.find("Text")), value: "" });
  await agent.automation.press({ key: "Control+k" });
  assert.match(await agent.read(), /Text: trueKeyK/);
  await agent.automation.scroll({ x: 0, y: 700 });
  console.log(await agent.owner.send("Page.getLayoutMetrics"));
});
