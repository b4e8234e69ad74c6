import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { openDesktopRuntime } from "../../open.ts";
import { servePages } from "../../testing/serve-pages.ts";
import { useTestEngine } from "../../testing/test-engine.ts";
import { BareEngine } from "../engine/bare-engine.fixture.ts";
import type { EnginePage } from "../page/page.ts";
import { run } from "../real-runtime.fixture.ts";
import { show } from "./guest.fixture.ts";

/** Only the ratio counts: each picture needs fresh memory, for which some virtual machines take longer than for all the rest. */
const PICTURES = 5;
const [width, height] = [1200, 800];

await useTestEngine();
const directory = mkdtempSync(join(tmpdir(), "guest-bench-"));
const site = await servePages({
  "/": "<!doctype html><body></body>",
  // Each key makes another picture. After an "m", each frame does.
  "/text": `<!doctype html><body><script>
    const lines = Array.from({ length: 40 }, () => document.body.appendChild(document.createElement("p")));
    let picture = 0;
    const step = () => {
      picture++;
      for (const [i, line] of lines.entries()) line.textContent = ("Line " + i + " of picture " + picture + ". ").repeat(6);
    };
    const move = () => {
      step();
      requestAnimationFrame(move);
    };
    step();
    addEventListener("keydown", ({ key }) => (key === "m" ? move() : step()));
  </script></body>`,
});

const runtime = await openDesktopRuntime("quillmoor-bench");
await runtime.takeProfile(directory, join(directory, "desktop.sock"));
const window = runtime.createWindow({
  title: "Bench",
  bounds: { width, height },
  partition: runtime.partition(),
  bridgeScript: "",
});
window.page.debugger.attach("1.3");
await window.page.load(site.url("/"));
await show(window.page, site.url("/text"));
await run(
  window.page,
  `{ const guest = document.querySelector("quillmoor-guest");
     Object.assign(guest.style, { width: "${width}px", height: "${height}px" });
     guest.focus(); } 0`,
);

/** An engine that draws, and a plain page of another one that shows what it has drawn. */
const source = new BareEngine(join(directory, "source"));
const target = new BareEngine(join(directory, "target"));
const drawing = await source.openPage(site.url("/text"));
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

/** From a page to its picture in another one. */
interface Road {
  /** Called for each picture. */
  drawn(): void;
  press(key: string): Promise<unknown>;
}

const guest: Road = {
  drawn: () => {},
  press: (key) => window.page.debugger.send("Input.dispatchKeyEvent", { type: "keyDown", key, text: key }),
};
const plain: Road = {
  drawn: () => {},
  press: (key) => source.send("Input.dispatchKeyEvent", { type: "keyDown", key, text: key }, drawing),
};
(window.page as EnginePage).document!.on("guest", (tiding) => {
  if (tiding.includes(" drawn ")) guest.drawn();
});
source.onEvent = async (method, { data, sessionId }) => {
  if (method !== "Page.screencastFrame") return;
  await target.send("Runtime.evaluate", { expression: `draw("${data}")`, awaitPromise: true }, showing);
  await source.send("Page.screencastFrameAck", { sessionId }, drawing);
  plain.drawn();
};

/** Done when so many pictures have been drawn, each after a key if one is given. */
async function pictures(road: Road, key?: string): Promise<void> {
  for (let count = 0; count < PICTURES; count++) {
    const drawn = new Promise<void>((resolve) => {
      road.drawn = resolve;
    });
    if (key !== undefined) void road.press(key);
    await drawn;
  }
}

const PLAINLY = "a bare screencast, drawn by a plain page";
await reportComparedTimes(
  `${PICTURES} keys to the changed picture of a guest`,
  () => pictures(guest, "a"),
  () => pictures(plain, "a"),
  PLAINLY,
  // The key itself comes through the page that shows the guest.
  1.5,
);
// From now on both move all the time, so that each is measured beside the other.
await Promise.all([guest.press("m"), plain.press("m")]);
await reportComparedTimes(
  `${PICTURES} pictures of a moving guest`,
  // A guest that nobody uses shows fewer.
  () => pictures(guest, "a"),
  () => pictures(plain, "a"),
  PLAINLY,
  1.2,
);

source.onEvent = () => {};
await Promise.all([source.end(), target.end(), runtime.close(), site.close()]);
rmSync(directory, { recursive: true });
