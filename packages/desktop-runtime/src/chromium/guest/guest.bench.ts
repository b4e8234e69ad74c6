import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { reportComparedTimes, reportRatio } from "@quillmoor/encoding/testing/compared-times";
import type { Protocol } from "devtools-protocol";
import { openDesktopRuntime } from "../../open.ts";
import { servePages } from "../../testing/serve-pages.ts";
import { useTestEngine } from "../../testing/test-engine.ts";
import { BareEngine } from "../engine/bare-engine.fixture.ts";
import type { EnginePage } from "../page/page.ts";
import { run } from "../real-runtime.fixture.ts";
import { show } from "./guest.fixture.ts";

/**
 * Only the ratio counts: each picture needs fresh memory, for which some virtual machines take longer than for all the rest. An
 * even number ends with a grey page, which the next key makes white.
 */
const PICTURES = 6;
const [width, height] = [1200, 800];

const MOVING_MS = 5000;
const USE_MS = 500;

await useTestEngine();
const directory = mkdtempSync(join(tmpdir(), "guest-bench-"));
const site = await servePages({
  "/": "<!doctype html><body></body>",
  // Each key makes another picture, a "w" a white and a "g" a grey one. After an "m", each frame does.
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
    const colours = { w: "white", g: "grey" };
    addEventListener("keydown", ({ key }) => {
      document.body.style.background = colours[key];
      (key === "m" ? move : step)();
    });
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

/** Tells a page's engine something. */
type Send = (method: string, params?: object) => Promise<unknown>;

/** From a page that hears keys to its pictures in the canvas of another one. */
class Road {
  readonly #keys: Send;
  readonly #pictures: Send;
  readonly #canvas: string;
  /** Called for each picture. */
  drawn: () => unknown = () => {};

  private constructor(keys: Send, pictures: Send, canvas: string) {
    this.#keys = keys;
    this.#pictures = pictures;
    this.#canvas = canvas;
  }

  static async open(keys: Send, pictures: Send): Promise<Road> {
    await pictures("DOM.enable");
    // That of a guest is in a shadow root that no script finds.
    const all = await pictures("DOM.getFlattenedDocument", { depth: -1, pierce: true });
    const { nodes } = all as Protocol.DOM.GetFlattenedDocumentResponse;
    const { nodeId } = nodes.find(({ nodeName }) => nodeName === "CANVAS")!;
    const { object } = (await pictures("DOM.resolveNode", { nodeId })) as Protocol.DOM.ResolveNodeResponse;
    return new Road(keys, pictures, object.objectId!);
  }

  press(key: string): Promise<unknown> {
    return this.#keys("Input.dispatchKeyEvent", { type: "keyDown", key, text: key });
  }

  /** Whether the picture is that of a white page. */
  async isWhite(): Promise<boolean> {
    const look = "function () { return this.getContext('2d').getImageData(0, 0, 1, 1).data[0] > 200; }";
    const call = { objectId: this.#canvas, functionDeclaration: look };
    const answer = await this.#pictures("Runtime.callFunctionOn", call);
    return (answer as Protocol.Runtime.CallFunctionOnResponse).result.value;
  }
}

const { debugger: workbench } = window.page;
const toWorkbench: Send = (method, params) => workbench.send(method, params);
const guest = await Road.open(toWorkbench, toWorkbench);
const plain = await Road.open(
  (method, params) => source.send(method, params, drawing),
  (method, params) => target.send(method, params, showing),
);
(window.page as EnginePage).document!.on("guest", (tiding) => {
  if (tiding.includes(" drawn ")) guest.drawn();
});
source.onEvent = async (method, { data, sessionId }) => {
  if (method !== "Page.screencastFrame") return;
  await target.send("Runtime.evaluate", { expression: `draw("${data}")`, awaitPromise: true }, showing);
  await source.send("Page.screencastFrameAck", { sessionId }, drawing);
  plain.drawn();
};

/** Presses so many keys, each once the picture of the last one is there. */
async function keys(road: Road): Promise<void> {
  for (let count = 0; count < PICTURES; count++) {
    const isWhite = count % 2 === 0;
    const seen = new Promise<void>((resolve) => {
      // A late picture may still be that of the last key.
      road.drawn = async () => (await road.isWhite()) === isWhite && resolve();
    });
    void road.press(isWhite ? "w" : "g");
    await seen;
  }
}

const PLAINLY = "a bare screencast, drawn by a plain page";
await reportComparedTimes(
  `${PICTURES} keys to the changed picture of a guest`,
  () => keys(guest),
  () => keys(plain),
  PLAINLY,
  // The key itself comes through the page that shows the guest.
  1.3,
);
// From now on both move all the time, one beside the other.
await Promise.all([guest.press("m"), plain.press("m")]);
const drawn = { guest: 0, plain: 0 };
guest.drawn = () => drawn.guest++;
plain.drawn = () => drawn.plain++;
for (let count = 0; count < MOVING_MS / USE_MS; count++) {
  // A guest that nobody uses shows fewer.
  await guest.press("a");
  await delay(USE_MS);
}
reportRatio(
  { what: "A picture of a moving guest", plainly: PLAINLY, ratio: drawn.plain / drawn.guest, limit: 1.2 },
  `${drawn.guest} in ${MOVING_MS / 1000} s`,
);

source.onEvent = () => {};
await Promise.all([source.end(), target.end(), runtime.close(), site.close()]);
rmSync(directory, { recursive: true });
