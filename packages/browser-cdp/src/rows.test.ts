import assert from "node:assert/strict";
import { describe, test } from "node:test";
import { Agent, endOf } from "./agent.fixture.ts";
import { pagesForTests } from "./real-pages.fixture.ts";

const real = await pagesForTests();
const agent = await Agent.in(await real.open(real.serve("")));

/**
 * A list of 300 people that draws them with 20 rows, and uses these for others a moment after it was scrolled, or when
 * somebody has gone.
 */
const LIST = `<output style="position: fixed; bottom: 0"></output>
  <div id="list" style="height: 390px; overflow: auto"><div style="height: 9000px"><div id="rows" style="position: relative">
    ${`<p style="margin: 0; height: 30px"><b></b> <u style="display: inline-block; width: 200px"></u> <span><button>Edit</button> <button>Delete</button></span>
      <input placeholder="Note"></p>`.repeat(20)}
  </div></div></div>
  <script>
    const people = Array.from({ length: 300 }, (_, i) => "person " + i);
    const draw = () => {
      const first = Math.max(0, Math.floor(list.scrollTop / 30) - 3);
      rows.style.top = first * 30 + "px";
      [...rows.children].forEach((row, i) => { row.firstChild.textContent = people[first + i]; });
    };
    let drawing;
    list.onscroll = () => {
      clearTimeout(drawing);
      drawing = setTimeout(draw, 50);
    };
    draw();
    const tell = (text) => { document.querySelector("output").textContent += text + ". "; };
    rows.oninput = ({ target }) => tell("typed for " + target.parentNode.firstChild.textContent);
    rows.onclick = ({ target }) => {
      if (target.textContent !== "Delete") return;
      const name = target.closest("p").firstChild.textContent;
      people.splice(people.indexOf(name), 1);
      tell("deleted " + name);
      draw();
    };
    setInterval(() => { for (const clock of document.querySelectorAll("u")) clock.textContent = performance.now(); });
  </script>`;

describe("an agent that has seen a list deletes and fills in what it meant, or nothing,", () => {
  /** Acts on the elements of this name as they were first seen. */
  const seen = async (name: string) => {
    const { elements, revision } = await agent.automation.inspect();
    const refs = elements
      .filter((element) => element.name === name)
      .map(({ ref }) => ({ ref, expectedRevision: revision }));
    return {
      click: (index: number) => endOf(agent.automation.click(refs[index]!)),
      fill: (index: number) => endOf(agent.automation.fill({ ...refs[index]!, value: "x" })),
    };
  };
  /** Runs a script of the list when all that is left to do is to press the button. */
  const deleteAfter = async (expression: string) => {
    const { click } = await seen("Delete");
    agent.onCommand = async (_method, params, session) => {
      if ((params as { type?: string } | undefined)?.type !== "mousePressed") return;
      await agent.owner.send("Runtime.evaluate", { expression }, session);
    };
    const end = await click(4);
    agent.onCommand = null;
    return [end];
  };
  for (const [why, act, ends, told] of [
    [
      "while times go on beside it",
      async () => [await (await seen("Delete")).click(4), await (await seen("Note")).fill(4)],
      ["done", "done"],
      "deleted person 4. typed for person 5.",
    ],
    ["when the click scrolls the list", async () => [await (await seen("Delete")).click(15)], ["STALE_REF"], ""],
    [
      "when the list draws the row elsewhere, and what was seen is out of sight",
      async () => [await (await seen("Delete")).click(19)],
      ["STALE_REF"],
      "",
    ],
    ["when the text scrolls the list", async () => [await (await seen("Note")).fill(15)], ["STALE_REF"], ""],
    [
      "when the list was scrolled until the same element was there again",
      async () => {
        const { click } = await seen("Delete");
        await agent.automation.scroll({ x: 0, y: 300 });
        await agent.automation.wait({ text: "person 25", timeoutMs: 50_000 });
        return [await click(7)];
      },
      ["STALE_REF"],
      "",
    ],
    [
      "when somebody else has gone from the list",
      async () => {
        const { click } = await seen("Delete");
        return [await click(2), await click(5), await click(1)];
      },
      ["done", "STALE_REF", "done"],
      "deleted person 2. deleted person 1.",
    ],
    ["when somebody goes at the very last moment", () => deleteAfter("people.shift(); draw()"), ["STALE_REF"], ""],
    [
      "when the list moves on at the very last moment",
      () => deleteAfter("list.style.transform = 'translateY(30px)'"),
      ["STALE_REF"],
      "",
    ],
  ] as const) {
    test(why, async () => {
      const frame = `<body style="margin: 0"><iframe src="${real.serve(LIST, "a.localhost")}" style="width: 880px; height: 680px">`;
      for (const page of [LIST, frame]) {
        await agent.page.load(real.serve(page));
        assert.deepEqual(await act(), ends);
        const content = (await agent.read()).trim();
        assert.equal(content.startsWith("person") ? "" : content.split("\n")[0], told);
      }
    });
  }
});

test("a form that says what is wrong is filled in and sent as it was first seen", async () => {
  const field = (name: string) =>
    `<p><label>${name} <input onchange="this.parentNode.after('Missing: ' + this.value, document.createElement('hr'))"></label></p>`;
  await agent.page.load(
    real.serve(`<form>${field("Name")}${field("Mail")}<button type="button" onclick="this.textContent = 'sent'">Send`),
  );
  const { elements, revision } = await agent.automation.inspect();
  const [name, mail, send] = elements.map(({ ref }) => ({ ref, expectedRevision: revision }));
  for (const field of [name, mail, name]) await agent.automation.fill({ ...field!, value: "Ada" });
  await agent.automation.click(send!);
  assert.match(await agent.read(), /sent$/);
});
