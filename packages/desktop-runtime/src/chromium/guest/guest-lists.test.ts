import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { becomes, click, colourAt, press, realRuntime, run, useEngineOfTabs } from "../real-runtime.fixture.ts";
import { show } from "./guest.fixture.ts";

const OPTIONS = "<option>one<option>two<option>three";
const LISTS = {
  "as the engine has it": `<select>${OPTIONS}</select>`,
  "of one line": `<select size="1">${OPTIONS}</select>`,
  "that its page draws": `<select style="display: block; appearance: none; padding: 5px">${OPTIONS}</select>`,
  "without a text": `<select><option>${OPTIONS}</select>`,
  "in a shadow root": `<div><template shadowrootmode="open"><input size="1"><select>${OPTIONS}</select></template></div>`,
};

const real = realRuntime(useEngineOfTabs);
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": "<!doctype html><body style='margin: 0'></body>",
    "/date": `<!doctype html><body style="margin: 0"><input id="date" type="date" value="2027-01-05" onclick="showPicker()">
      <script>
        let isChanged = false;
        date.onchange = () => { isChanged = true; };
      </script>`,
    "/lists": `<!doctype html>${Object.values(LISTS).join("<p>text ")}
      <button style="position: absolute; top: 5px; left: 200px" onclick="this.textContent = 'clicked'">beside</button>
      <script>
        const lists = [...document.querySelectorAll("select"), document.querySelector("div").shadowRoot.querySelector("select")];
        let heard = [];
        for (const type of ["focus", "blur", "keydown", "mousedown", "click", "input", "change"]) {
          for (const list of lists) {
            list.addEventListener(type, ({ target }) => heard.push(type + " " + target.localName), { capture: true });
          }
        }
        const places = () =>
          JSON.stringify([...lists, ...document.querySelectorAll("p")].map((each) => each.getBoundingClientRect()));
      </script>`,
  });
});
after(() => site.close());

test("a person sees a list when it opens, and the page notices nothing but the choice", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/lists"));
  const closed = (await run(guest, "places()")) as string;
  for (const [index, which] of Object.keys(LISTS).entries()) {
    const { x, y, bottom } = JSON.parse(closed)[index];
    await run(guest, "document.activeElement.blur(); heard = []; 0");
    await click(page, x + 20, y + 5);
    await untilBlue(page, x + 3, bottom + 10);
    assert.equal(await run(guest, "places()"), closed, which);
    await press(page, "t", "Enter");
    await becomes(guest, `lists[${index}].value === "two"`);
    const heard = (await run(guest, "heard.join()")) as string;
    assert.equal(heard, "mousedown select,focus select,click select,input select,change select", which);
  }
});

/** As the option is that the keys would choose. */
async function untilBlue(page: Page, x: number, y: number): Promise<void> {
  for (let red = 255, blue = 0; red > 100 || blue < 150; ) [red = 0, , blue = 0] = await colourAt(page, x, y);
}

test("a person sees a list each time when a script of its page opens it", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/lists"));
  const { x, bottom } = JSON.parse((await run(guest, "places()")) as string)[0];
  await run(guest, `document.querySelector("button").onclick = () => lists[0].showPicker(); 0`);
  for (const value of ["two", "three"]) {
    await click(page, 220, 15);
    // The first option, and the second one below it.
    await untilBlue(page, x + 3, bottom + (value === "two" ? 10 : 30));
    await press(page, "ArrowDown", "Enter");
    await becomes(guest, `lists[0].value === "${value}"`);
  }
});

test("a person chooses a date in a calendar of their own window", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/date"));
  await click(page, 20, 10);
  // Until it is there, this key does nothing to the date.
  while ((await run(guest, "date.value")) === "2027-01-05") await press(page, "ArrowRight");
  await press(page, "Enter");
  await becomes(guest, "isChanged");
  // Whoever comes back is in the page again.
  for (const step of ["blur", "focus"]) {
    await run(page, `document.querySelector("quillmoor-guest").${step}(); 0`);
    while (guest.focused !== (step === "focus")) await run(page, "0");
  }
});

test("a click beside an open list only closes it, and what the keys have reached is chosen", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/lists"));
  const { x, y } = JSON.parse((await run(guest, "places()")) as string)[0];
  await click(page, x + 20, y + 5);
  await press(page, "ArrowDown");
  await click(page, 220, 15);
  await becomes(guest, `lists[0].value === "two" && document.activeElement === lists[0]`);
  assert.equal(await run(guest, `document.querySelector("button").textContent`), "beside");
  await run(guest, `document.querySelector("button").focus()`);
  await press(page, "Enter");
  await becomes(guest, `document.querySelector("button").textContent === "clicked"`);
});
