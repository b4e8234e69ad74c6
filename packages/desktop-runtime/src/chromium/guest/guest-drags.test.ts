import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { isDeepStrictEqual } from "node:util";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { becomes, colourAt, press, realRuntime, run, useEngineOfTabs } from "../real-runtime.fixture.ts";
import { show } from "./guest.fixture.ts";

const real = realRuntime(useEngineOfTabs);
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": "<!doctype html><body style='margin: 0'></body>",
    "/cards": `<!doctype html><style>body { margin: 0 } div { width: 100px; height: 100px }</style>
      <div draggable="true" style="background: #ff0000"></div><div id="place" style="margin-top: 100px"></div>
      <script>
        const told = [];
        let times = 0;
        document.ondragend = ({ dataTransfer }) => told.push(dataTransfer.dropEffect);
        place.ondragover = (event) => { event.preventDefault(); times++; };
        place.ondrop = () => told.push("dropped");
      </script>`,
    "/handle": `<!doctype html><body style="margin: 0"><div id="card" style="width: 200px; height: 100px; background: #ff0000">
      <b draggable="true" style="display: block; width: 80px; height: 50px; background: #0000ff"></b></div>
      <script>
        let image = card;
        let times = 0;
        document.ondragstart = ({ dataTransfer }) => dataTransfer.setDragImage(image, 0, 0);
        document.ondragover = () => times++;
      </script>`,
  });
});
after(() => site.close());

function handsOn(page: Page) {
  const mouse = (type: string, y: number) =>
    page.debugger.send("Input.dispatchMouseEvent", { type, x: 40, y, button: "left", buttons: 1, clickCount: 1 });
  return {
    mouse,
    // At once, as from a page that was stuck for a moment.
    drag: () => Promise.all([mouse("mousePressed", 40), mouse("mouseMoved", 250)]),
    isWhite: async (y: number) => isDeepStrictEqual(await colourAt(page, 50, y), [255, 255, 255]),
  };
}

test("what is dragged is seen under the mouse, told while it is held still, and dropped unless Escape is pressed", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/cards"));
  const { mouse, drag, isWhite } = handsOn(page);
  while (await isWhite(50));

  await drag();
  await becomes(guest, "times > 2");
  while (await isWhite(250));
  await press(page, "Escape");
  await becomes(guest, "told.length > 0");
  await mouse("mouseReleased", 250);

  await drag();
  await mouse("mouseReleased", 250);
  await becomes(guest, "told.length > 2");
  assert.deepEqual(await run(guest, "told"), ["none", "dropped", "copy"]);
});

test("a page says what is seen of a drag, if anything", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/handle"));
  const { mouse, drag, isWhite } = handsOn(page);
  while (await isWhite(90));

  await drag();
  // The handle, which is dragged, doesn't reach so far.
  while (await isWhite(340));
  await mouse("mouseReleased", 250);

  while (!(await isWhite(340)));
  await run(guest, "image = new Image(); times = 0");
  await drag();
  await becomes(guest, "times > 2");
  assert.ok(await isWhite(255));
});
