import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { isDeepStrictEqual } from "node:util";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { becomes, colourAt, press, realRuntime, run } from "../real-runtime.fixture.ts";
import { show } from "./guest.fixture.ts";

const real = realRuntime();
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
  });
});
after(() => site.close());

test("what is dragged is seen under the mouse, told while it is held still, and dropped unless Escape is pressed", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/cards"));
  const mouse = (type: string, y: number) =>
    page.debugger.send("Input.dispatchMouseEvent", { type, x: 50, y, button: "left", buttons: 1, clickCount: 1 });
  // At once, as from a page that was stuck for a moment.
  const drag = () => Promise.all([mouse("mousePressed", 50), mouse("mouseMoved", 250)]);

  const isWhite = async (y: number) => isDeepStrictEqual(await colourAt(page, 50, y), [255, 255, 255]);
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
