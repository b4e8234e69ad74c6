import assert from "node:assert/strict";
import { describe, test } from "node:test";
import { Agent } from "./agent.fixture.ts";
import { pagesForTests } from "./real-pages.fixture.ts";

const real = await pagesForTests();
const agent = await Agent.in(await real.open(real.serve("")));

const TARGET = `<button onclick="this.textContent = 'clicked'">target</button>`;
/** A frame of another site with the target at the end. */
const frame = (style = "", content = `<p style="height: 1000px"></p>${TARGET}`, host = "a.localhost") =>
  `<iframe src="${real.serve(content, host)}" style="width: 300px; height: 200px; ${style}"></iframe>`;
const COVER = `<div onclick="this.textContent = 'cover clicked'" style="position: fixed; inset: 0">`;

describe("a click reaches what a person would reach", () => {
  for (const [why, content] of [
    ["far down the page", `<p style="height: 5000px"></p>${TARGET}`],
    ["the end of a line from right to left", `<body dir="rtl"><p style="width: 5000px; text-align: left">${TARGET}`],
    [
      "something larger than the window",
      `<div role="button" onclick="this.textContent = 'clicked'" style="width: 5000px; height: 4000px">target</div>`,
    ],
    [
      "the second line of a link when the first is covered",
      `<p style="width: 4em; line-height: 30px"><a href="#x" onclick="this.textContent = 'clicked'">target target</a><div onclick="this.textContent = 'cover clicked'" style="position: absolute; top: 0; left: 0; width: 100%; height: 45px">`,
    ],
    [
      "a button by the text that was slotted into it",
      `<div><template shadowrootmode="open"><button onclick="this.getRootNode().host.textContent = 'clicked'"><slot></slot></button></template>target</div>`,
    ],
    ["a frame of another site, far down in it and on the page", `<p style="height: 2000px"></p>${frame()}`],
    ["a scaled frame", frame("transform: scale(0.5)")],
    ["a rotated frame", frame("transform: rotate(30deg); margin: 150px")],
    ["a frame in a frame", frame("", frame(), "b.localhost")],
  ] as const) {
    test(why, async () => {
      await agent.page.load(real.serve(content));
      const { elements, revision } = await agent.automation.inspect();
      const { ref } = elements.find(({ name }) => name.startsWith("target"))!;
      await agent.automation.click({ ref, expectedRevision: revision });
      assert.match(await agent.read(), /clicked/);
      assert.doesNotMatch(await agent.read(), /cover clicked/);
    });
  }
});

describe("a click does what a person would mean by it, on the page and in a frame of another site,", () => {
  for (const [why, content] of [
    [
      "where a style sheet has drawn the middle",
      `<style>i::before { content: "x" }</style><button aria-label="target" onclick="this.textContent = 'clicked'"><i></i></button>`,
    ],
  ] as const) {
    test(why, async () => {
      for (const page of [content, frame("", content)]) {
        await agent.page.load(real.serve(page));
        await agent.automation.click(await agent.find("target"));
        assert.match(await agent.read(), /clicked/);
      }
    });
  }
});

describe("a click is refused, and touches nothing,", () => {
  for (const [why, content, code] of [
    ["when the element is covered", `${TARGET}${COVER}`, "ELEMENT_OBSCURED"],
    [
      "when a dialog keeps it from being used",
      `${TARGET}<dialog>Sure?</dialog><script>document.querySelector("dialog").showModal()</script>`,
      "ELEMENT_OBSCURED",
    ],
    ["when its frame is covered", `${frame()}${COVER}`, "ELEMENT_OBSCURED"],
    ["when the frame around its frame is covered", `${frame("", frame(), "b.localhost")}${COVER}`, "ELEMENT_OBSCURED"],
    [
      "when its frame is seen in perspective",
      frame("transform: perspective(200px) rotateY(40deg)"),
      "UNSUPPORTED_FRAME_TRANSFORM",
    ],
  ] as const) {
    test(why, async () => {
      await agent.page.load(real.serve(content));
      await assert.rejects(agent.automation.click(await agent.find("target")), { code, outcome: "unknown" });
      assert.doesNotMatch(await agent.read(), /clicked/);
    });
  }
});
