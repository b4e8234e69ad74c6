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

/** Clicks the first element whose name begins with "target". */
async function clickTarget(): Promise<void> {
  const { elements, revision } = await agent.automation.inspect();
  const { ref } = elements.find(({ name }) => name.startsWith("target"))!;
  await agent.automation.click({ ref, expectedRevision: revision });
}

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
    [
      "far down in a tall frame, in a frame that is scrolled too",
      `<p style="height: 2000px"></p>${frame("", `<p style="height: 1000px"></p>${frame("height: 1100px")}`, "b.localhost")}`,
    ],
  ] as const) {
    test(why, async () => {
      await agent.page.load(real.serve(content));
      await clickTarget();
      assert.match(await agent.read(), /clicked/);
      assert.doesNotMatch(await agent.read(), /cover clicked/);
    });
  }
});

describe("a click does what a person would mean by it, on the page and in a frame of another site,", () => {
  const tell = (text: string) =>
    `onclick="event.stopPropagation(); document.querySelector('output').value += '${text}'"`;
  for (const [why, content] of [
    [
      "where a style sheet has drawn the middle",
      `<style>i::before { content: "x" }</style><button aria-label="target" ${tell("clicked")}><i></i></button>`,
    ],
    [
      "on a row that is wider than what it scrolls in",
      `<div style="width: 200px; overflow: auto"><div role="row" ${tell("clicked")} style="width: 900px">target`,
    ],
    [
      "on a panel that is half open",
      `<div style="height: 40px; overflow: hidden"><div role="button" ${tell("clicked")} style="height: 150px">target`,
    ],
    [
      "on a field under its own label",
      `<input id="x" ${tell("clicked")}><label for="x" style="position: absolute; inset: 0">target`,
    ],
    [
      "on a box to tick that only its label draws, and not on the link in that",
      `<label><input type="checkbox" ${tell("clicked")} style="position: absolute; left: -1px; width: 1px; height: 1px; clip-path: inset(50%)">
        target: <a href="#x" ${tell("wrong")}>I accept the terms</a>`,
    ],
    [
      "on a card with a button in its middle",
      `<div role="link" tabindex="0" ${tell("clicked")} style="width: 200px; text-align: center; padding: 30px 0">
        target <button ${tell("wrong")}>Delete</button> this`,
    ],
    [
      "on an open folder, and not on a file in it",
      `<li role="treeitem" tabindex="-1" ${tell("clicked")}><b>target</b><ul>${`<li role="treeitem" tabindex="-1" ${tell("wrong")}>file</li>`.repeat(9)}`,
    ],
    [
      "beside a button that only shows under the pointer",
      `<style>div:not(:hover) > .delete { display: none }</style><div style="position: relative">
        <a href="#x" ${tell("clicked")} style="display: block; width: 200px">target</a>
        <button class="delete" ${tell("wrong")} style="position: absolute; top: 0; left: 60px; width: 140px">Delete`,
    ],
    [
      "on what the page's header covered",
      `<header ${tell("wrong")} style="position: fixed; inset: 0 0 auto; height: 60px"></header><p style="height: 500px"></p>
        <button ${tell("clicked")}>target</button><p style="height: 2000px"></p>
        <script>document.querySelector("button").scrollIntoView()</script>`,
    ],
    [
      "on what slides in when it is scrolled to",
      `<p style="height: 2000px"></p><div ${tell("wrong")} style="overflow: hidden">
        <button ${tell("clicked")} style="transform: translateX(250px); transition: transform 0.3s linear">target</button></div>
        <script>
          const button = document.querySelector("button");
          new IntersectionObserver(([{ isIntersecting }]) => {
            if (isIntersecting) button.style.transform = "none";
          }).observe(button.parentNode);
        </script>`,
    ],
    [
      "on what is known by a title, which its tooltip takes away",
      `<button title="target" onmouseenter="this.title = ''" ${tell("clicked")}>x`,
    ],
    [
      "on a row, and not on the box to tick in its middle",
      `<div role="treeitem" ${tell("clicked")} style="width: 200px">
        <span role="checkbox" aria-label="Tick" ${tell("wrong")} style="display: inline-block; width: 120px; height: 20px"></span><b>target`,
    ],
    [
      "on a row, and not into the field in its middle",
      `<div role="row" ${tell("clicked")} style="width: 200px">target <input ${tell("wrong")} style="width: 100px"> here`,
    ],
    [
      "on a row without a name, and not on its button without one",
      `<div role="row" id="target" ${tell("clicked")} style="text-align: center"><button ${tell("wrong")}><img alt="">`,
    ],
    [
      "on the main part of a page, and not on a button in that",
      `<main tabindex="-1" ${tell("clicked")} style="text-align: center">target <button ${tell("wrong")}>Execute</button> here`,
    ],
    [
      "on a day that is all about its button",
      `<div role="gridcell" aria-label="target" style="text-align: center"><button aria-label="Monday, the target" ${tell("clicked")}>target`,
    ],
    [
      "on an open folder that is all about its link",
      `<li role="treeitem" aria-label="target folder"><a href="#x" ${tell("clicked")}>Folder</a>
        <ul>${`<li role="treeitem"><a href="#x" ${tell("wrong")}>File</a></li>`.repeat(5)}`,
    ],
    [
      "on what holds a field, and not on the button beside that",
      `<div role="search" aria-label="target" style="width: 200px"><input type="number" ${tell("clicked")} style="width: 50px"><button ${tell("wrong")} style="width: 140px">Go`,
    ],
    [
      "on a tab whose button leaves the click to the component around it",
      `<div ${tell("clicked")}><template shadowrootmode="open"><button style="pointer-events: none">target`,
    ],
    [
      "on a box to tick that leaves the click to what draws it",
      `<div ${tell("clicked")}><input type="checkbox" aria-label="target" style="pointer-events: none">`,
    ],
    [
      "on a component that is all about a see-through box to tick",
      `<div tabindex="0" aria-label="target" style="width: 50px; height: 50px"><template shadowrootmode="open">
        <input type="checkbox" ${tell("clicked")} style="opacity: 0; width: 100%; height: 100%; margin: 0">`,
    ],
    [
      "in a list that takes no clicks while it is scrolled",
      `<div style="height: 100px; overflow: auto"><p style="height: 1000px"></p><div role="gridcell" ${tell("clicked")}>target</div></div>
        <script>
          const list = document.querySelector("output + div > div");
          let end;
          list.onscroll = () => {
            list.style.pointerEvents = "none";
            clearTimeout(end);
            end = setTimeout(() => { list.style.pointerEvents = ""; }, 150);
          };
        </script>`,
    ],
    [
      "on a cell that is wider than its one button",
      `<div role="gridcell" style="width: 200px"><button ${tell("clicked")}>target`,
    ],
    [
      "on a column's header that is wider than what sorts by it",
      `<div role="columnheader" style="width: 200px"><span ${tell("clicked")}>target`,
    ],
    [
      "on a card whose buttons leave only its edge free",
      `<div role="group" aria-label="target" ${tell("clicked")} style="width: 200px; padding: 3px">
        ${`<button ${tell("wrong")} style="width: 50%; height: 60px">Delete</button>`.repeat(2)}`,
    ],
    [
      "on the word of a tab, and not on the cross in its middle that nobody can tell from a picture",
      `<div role="tab" ${tell("clicked")} style="display: inline-block">target <i ${tell("wrong")} style="display: inline-block; width: 150px">×</i>`,
    ],
    [
      "on the name of a folder, and not on the icons before it, which are texts too",
      `<div role="treeitem" ${tell("clicked")} aria-label="target" style="width: 200px">
        <i ${tell("wrong")}>▸</i> <i aria-hidden="true" ${tell("wrong")}>folder</i> <span>target`,
    ],
    [
      "on a see-through box to tick over one that the page has drawn",
      `<label><input type="checkbox" ${tell("clicked")} style="opacity: 0">target`,
    ],
    [
      "on a box to tick far down that isn't drawn at all, but by its label",
      `<p style="height: 2000px"></p><label><input type="checkbox" ${tell("clicked")} style="display: none">target`,
    ],
    [
      "on what moves on when the pointer comes, and on again",
      `<style>button { position: absolute; left: 0; width: 60px }</style><button ${tell("wrong")}>next</button><button ${tell("clicked")}>target</button>
        <script>
          const [next, target] = document.querySelectorAll("button");
          let steps = 0;
          target.onmouseenter = () => { if (steps < 2) target.style.left = 70 * ++steps + "px"; next.style.left = 70 * (steps - 1) + "px"; };
        </script>`,
    ],
    [
      "on an item that is all about a picture of the same name",
      `<div role="option" aria-label="target" style="text-align: center"><button aria-label="target" ${tell("clicked")}><img alt="">`,
    ],
    [
      "on an item of a menu that is all about its link",
      `<li role="menuitem" tabindex="0" style="text-align: center"><a href="#x" ${tell("clicked")}>target`,
    ],
  ] as const) {
    test(why, async () => {
      const whole = `<output></output><div style="position: relative">${content}`;
      for (const page of [whole, frame("", whole)]) {
        await agent.page.load(real.serve(page));
        await clickTarget();
        assert.match((await agent.read()).trim(), /^clicked\b/);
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
      "when nobody sees the frame around its frame",
      frame("position: absolute; left: -1000px", frame("", TARGET, "b.localhost")),
      "ELEMENT_OBSCURED",
    ],
    [
      "when nothing of it is free but several buttons in it",
      `<div role="toolbar" aria-label="target" style="display: flex">${`<button onclick="this.textContent = 'clicked'" style="flex: 1">Bold</button>`.repeat(2)}`,
      "ELEMENT_OBSCURED",
    ],
    [
      "when it lies in a menu that was closed by making it see-through",
      `<div onclick="this.textContent = 'clicked'" style="position: absolute; inset: 0">behind</div>
        <div style="position: absolute; opacity: 0; pointer-events: none"><div><input type="checkbox" aria-label="target">`,
      "ELEMENT_OBSCURED",
    ],
    [
      "when only its neighbour takes clicks, which lies over it",
      `<div style="pointer-events: none"><input type="checkbox" aria-label="target">
        <b onclick="this.textContent = 'clicked'" style="position: absolute; inset: 0; pointer-events: auto">neighbour`,
      "ELEMENT_OBSCURED",
    ],
    [
      "when it was switched off on a card that takes clicks",
      `<div onclick="this.textContent = 'clicked'"><a href="#x" style="pointer-events: none">target`,
      "ELEMENT_OBSCURED",
    ],
    [
      "when it is smaller than a pixel, and beside the pointer",
      frame(
        "position: absolute; left: 7.5px; top: 7.5px; transform: scale(0.55); transform-origin: 0 0",
        `<button aria-label="target" onclick="this.textContent = 'clicked'" style="all: unset; position: absolute; left: 2.6px; top: 0.1px; width: 1px; height: 1px">`,
        "127.0.0.1",
      ),
      "ELEMENT_OBSCURED",
    ],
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
