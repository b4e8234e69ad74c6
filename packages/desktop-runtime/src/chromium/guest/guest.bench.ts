import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openDesktopRuntime } from "../../open.ts";
import { servePages } from "../../testing/serve-pages.ts";
import { useTestEngine } from "../../testing/test-engine.ts";
import { BareEngine } from "../engine/bare-engine.fixture.ts";
import type { EnginePage } from "../page/page.ts";

const PICTURES = 10;
const [width, height] = [1200, 800];

await useTestEngine();
const directory = mkdtempSync(join(tmpdir(), "guest-bench-"));
const site = await servePages({
  "/": "<!doctype html><body></body>",
  // Each frame is another picture.
  "/moving": `<!doctype html><body><script>
    const lines = Array.from({ length: 40 }, (_, i) => document.body.appendChild(document.createElement("p")));
    let frame = 0;
    const step = () => {
      for (const [i, line] of lines.entries()) line.textContent = "Line " + i + " of picture " + frame;
      frame++;
      requestAnimationFrame(step);
    };
    step();
  </script></body>`,
});

const runtime = await openDesktopRuntime("quillmoor-bench");
await runtime.takeProfile(directory, join(directory, "desktop.sock"));
const window = runtime.createWindow({
  title: "Bench",
  bounds: { width, height },
  partition: runtime.partition(),
  bridgeScript: `addEventListener("load", () => {
    document.body.innerHTML = \`<quillmoor-guest partition="persist:quillmoor-browser:browser-1" src="${site.url("/moving")}"
      style="position: fixed; inset: 0; width: ${width}px; height: ${height}px"></quillmoor-guest>\`;
  });`,
});
await window.page.load(site.url("/"));
const { document } = window.page as EnginePage;

/** An engine that draws, and a plain page of another one that shows what it has drawn. */
const source = new BareEngine(join(directory, "source"));
const target = new BareEngine(join(directory, "target"));
const drawing = await source.openPage(site.url("/moving"));
const showing = await target.openPage(site.url("/"));
await source.send(
  "Emulation.setDeviceMetricsOverride",
  { width, height, deviceScaleFactor: 1, mobile: false },
  drawing,
);
await source.send("Page.startScreencast", { format: "jpeg", quality: 80 }, drawing);
await target.send(
  "Runtime.evaluate",
  {
    expression: `const canvas = document.body.appendChild(document.createElement("canvas"));
      canvas.width = ${width}; canvas.height = ${height};
      async function draw(picture) {
        const text = atob(picture);
        const bytes = new Uint8Array(text.length);
        for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
        canvas.getContext("2d").drawImage(await createImageBitmap(new Blob([bytes])), 0, 0);
      }`,
  },
  showing,
);

/** Both go on drawing for the whole time, so that each is measured beside the other. */
let guestDrawn = () => {};
let plainDrawn = () => {};
document!.on("guest", (tiding) => {
  if (tiding.includes(" drawn ")) guestDrawn();
});
source.onEvent = async (method, { data, sessionId }) => {
  if (method !== "Page.screencastFrame") return;
  await target.send("Runtime.evaluate", { expression: `draw("${data}")`, awaitPromise: true }, showing);
  await source.send("Page.screencastFrameAck", { sessionId }, drawing);
  plainDrawn();
};

/** Done when so many pictures have been drawn; `listen` hears of each. */
function pictures(listen: (drawn: () => void) => void): Promise<void> {
  let count = 0;
  return new Promise((resolve) => listen(() => void (++count === PICTURES && resolve())));
}

await reportComparedTimes(
  `${PICTURES} pictures of a guest`,
  () =>
    pictures((drawn) => {
      guestDrawn = drawn;
    }),
  () =>
    pictures((drawn) => {
      plainDrawn = drawn;
    }),
  "a bare screencast, drawn by a plain page",
  1.2,
);

source.onEvent = () => {};
await Promise.all([source.end(), target.end(), runtime.close(), site.close()]);
rmSync(directory, { recursive: true });
