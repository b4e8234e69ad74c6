import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { isDeepStrictEqual } from "node:util";
import type { Protocol } from "devtools-protocol";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import type { EnginePartition } from "../engine/partition.ts";
import type { EnginePage } from "../page/page.ts";
import {
  arrival,
  becomes,
  click,
  colourAt,
  isShared,
  press,
  realRuntime,
  run,
  useEngineOfTabs,
} from "../real-runtime.fixture.ts";
import { painted, show, shows } from "./guest.fixture.ts";

// As the pictures have them, which lose a little on their way.
const RED = [254, 0, 0];
const BLUE = [0, 0, 254];
const WHITE = [255, 255, 255];

const real = realRuntime(useEngineOfTabs);
let site: PageServer;

before(async () => {
  site = await servePages({
    "/": "<!doctype html><body style='margin: 0'></body>",
    "/form": `<!doctype html><style>body { margin: 0 } body > * { position: absolute; width: 180px; height: 30px }</style>
      <select style="top: 0"><option>one<option>two<option>three</select>
      <input style="top: 40px">
      <button style="top: 80px" onclick="this.textContent = confirm('Really?')">ask</button>
      <a style="top: 120px" href="/next">next</a>
      <p style="top: 160px" oncopy="event.clipboardData.setData('text/plain', 'own'); event.preventDefault()">text</p>
      <input style="top: 200px" type="date">`,
    "/passwords": `<!doctype html><style>body { margin: 0 } body > * { position: absolute; width: 180px; height: 30px }</style>
      <input type="password"><input style="top: 40px">`,
    "/files": `<!doctype html><style>body { margin: 0 } body > * { position: absolute; width: 180px; height: 30px }</style>
      <a style="top: 0" href="data:text/csv,1" download>Export</a>
      <input style="top: 40px" type="file" oncancel="globalThis.heard = event.type">`,
    "/framing": (request, response) => {
      const path = new URL(request.url!, "http://localhost").searchParams.get("path") ?? "/form";
      const frame = `http://b.localhost:${request.socket.localPort}${path}`;
      response.end(
        `<!doctype html><body style="margin: 0"><iframe style="border: 0" height="300" allow="fullscreen" src="${frame}">`,
      );
    },
    "/game": `<!doctype html><style>body { margin: 0 } body > * { position: absolute; width: 180px; height: 30px }</style>
      <button style="top: 0" onclick="document.documentElement.requestFullscreen()">full screen</button>
      <button style="top: 40px">play</button>
      <a style="top: 80px" href="/next" target="_top">next</a>
      <script>
        const play = () =>
          document.querySelector("a").requestPointerLock().then(() => { document.body.style.background = "#ff0000"; });
        document.querySelectorAll("button")[1].onclick = play;
        document.onpointerlockchange = () => document.pointerLockElement ?? play();
        document.onkeydown = (event) => event.stopPropagation();
      </script>`,
    "/writer": `<!doctype html><body style="margin: 0">
      <input onfocus="top.postMessage('at ' + this.value, '*')" oninput="top.postMessage(this.value, '*')">`,
    "/frames": `<!doctype html><frameset border="0" rows="*"><frame src="/frame"></frameset>`,
    "/frame": `<!doctype html><body style="margin: 0"><iframe style="border: 0" src="/writer">`,
    "/editor": `<!doctype html><body style="margin: 0"><div contenteditable style="height: 30px"
      onfocus="top.postMessage('at ' + this.textContent, '*')" oninput="top.postMessage(this.textContent, '*')"
      onblur="if (document.activeElement === document.body) getSelection().removeAllRanges()"></div>`,
    "/things": `<!doctype html><style>body { margin: 0 } body > * { height: 40px; margin: 0 }</style>
      <p>text <a href="/next">link</a></p>
      <div style="resize: horizontal; overflow: auto; width: 100px"></div>
      <div style="overflow: hidden"><p>first<br>unseen</p></div>
      <p></p>
      <p onmousemove="this.style.cursor = 'move'; document.querySelector('a').dispatchEvent(new MouseEvent('mousemove'))"></p>`,
    "/number": `<!doctype html><input type="number" step="any" value="1.5" onchange="document.title = value"
      style="position: fixed; inset: 0">`,
    "/film": `<!doctype html><canvas></canvas><video muted autoplay></video><script>
      const pen = document.querySelector("canvas").getContext("2d");
      document.querySelector("video").srcObject = pen.canvas.captureStream();
      setInterval(() => pen.fillRect(0, 0, Math.random() * 100, 100), 30);</script>`,
    "/next": "<!doctype html><title>There</title>",
    "/red": "<!doctype html><body style='background: #ff0000'></body>",
    "/lines": `<!doctype html><div onmousedown="globalThis.hit = [event.clientX, event.clientY]"
      style="position: absolute; top: 0; left: 0; width: 600px; height: 800px; transform: scale(0.5); transform-origin: 0 0;
        background: repeating-linear-gradient(90deg, black 0 1px, white 1px 2px)"></div>`,
    "/square": `<!doctype html><style>div { position: fixed; top: 0; left: 0; width: 96px; height: 96px; background: #ff0000 }
      div + div { top: auto; left: auto; right: 0; bottom: 0; background: #0000ff }</style><div></div><div></div>`,
    "/blue": "<!doctype html><body style='background: #0000ff'></body>",
  });
});
after(() => site.close());

test("a person chooses from a list, types, copies, pastes, answers a question and goes back in a guest", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/form"));

  await click(page, 50, 15);
  await press(page, "ArrowDown", "ArrowDown", "Enter");
  await becomes(guest, `document.querySelector("select").value === "three"`);

  await click(page, 10, 215);
  await press(page, ..."05171990");
  await becomes(guest, `document.querySelector("[type=date]").value === "1990-05-17"`);

  await click(page, 50, 55);
  await press(page, ..."Hi there", "Ctrl+a", "Ctrl+c", "Backspace");
  await becomes(guest, `document.querySelector("input").value === ""`);
  assert.equal(guest.focused, true);
  await press(page, "Ctrl+v");
  await becomes(guest, `document.querySelector("input").value === "Hi there"`);

  for (const [key, answer] of [
    ["Enter", true],
    ["Escape", false],
  ] as const) {
    await click(page, 50, 95);
    await becomes(page, `document.querySelector("quillmoor-dialog") !== null`);
    await press(page, key);
    await becomes(guest, `document.querySelector("button").textContent === "${answer}"`);
  }

  await click(page, 50, 135);
  await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title") === "There"`);
  await arrival(guest, site.url("/next"));
  await run(page, `document.querySelector("quillmoor-guest").dispatchEvent(new Event("guest-back"))`);
  await arrival(guest, site.url("/form"));
});

test("the person hears of it when a page can neither save a file nor open one, and the page isn't left waiting", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/files"));
  // It stays where it is.
  guest.on("navigate", () => true);
  await run(
    page,
    `globalThis.refused = 0;
     document.querySelector("quillmoor-guest").addEventListener("guest-file-refused", () => { refused++; }); 0`,
  );
  await click(page, 50, 15);
  await becomes(page, "refused === 1");
  await click(page, 50, 55);
  await becomes(page, "refused === 2");
  await becomes(guest, "globalThis.heard === 'cancel'");
});

test("a page that wants a passkey hears at once that there is none, and still hears the person", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/form", "localhost"));
  const challenge = "challenge: new Uint8Array(16)";
  const user = `user: { id: new Uint8Array(1), name: "", displayName: "" }`;
  const key = `rp: { name: "" }, ${user}, pubKeyCredParams: [{ type: "public-key", alg: -7 }]`;
  for (const request of [`get({ publicKey: { ${challenge} } })`, `create({ publicKey: { ${challenge}, ${key} } })`]) {
    assert.equal(await run(guest, `navigator.credentials.${request}.catch(({ name }) => name)`), "NotAllowedError");
  }
  assert.equal(await run(guest, "PublicKeyCredential.isConditionalMediationAvailable()"), false);
  await click(page, 50, 55);
  await press(page, "a");
  await becomes(guest, `document.querySelector("input").value === "a"`);
});

test("a page's workers and its audio worklets run", async (t) => {
  const guest = await show(await real.openPage(t, site.url("/")), site.url("/red"));
  const script = (text: string) => `URL.createObjectURL(new Blob(["${text}"], { type: "text/javascript" }))`;
  await run(guest, `new Promise((heard) => { new Worker(${script("postMessage(1)")}).onmessage = () => heard(); })`);
  await run(guest, `new AudioContext().audioWorklet.addModule(${script("")})`);
});

test("a playing video is noticed, also in a frame of another site: else it would get fewer pictures", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = (await show(page, site.url("/framing?path=/film"))) as EnginePage;
  await new Promise<void>((resolve) => guest.document!.on("video", () => resolve()));
});

test("the button of a mouse that leads back is the guest's alone", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/form"));
  await run(page, "history.pushState(null, '', '#here')");
  await click(page, 50, 135);
  await arrival(guest, site.url("/next"));
  await painted(guest);
  for (const type of ["mousePressed", "mouseReleased"]) {
    await page.debugger.send("Input.dispatchMouseEvent", { type, x: 50, y: 50, button: "back", clickCount: 1 });
  }
  await arrival(guest, site.url("/form"));
  assert.equal(await run(page, "location.hash"), "#here");
});

test("a person marks a text by drawing the mouse over it", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/form"));
  const held = { y: 185, button: "left", buttons: 1, clickCount: 1 };
  for (const [type, x] of Object.entries({ mousePressed: 0, mouseMoved: 100, mouseReleased: 100 })) {
    await page.debugger.send("Input.dispatchMouseEvent", { ...held, type, x });
  }
  await becomes(guest, `String(getSelection()) === "text"`);
});

test("a line that is drawn fast goes through all places of the mouse", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/"));
  const draw = "places.push(...event.getCoalescedEvents().map(({ clientX }) => clientX))";
  await run(guest, `places = []; onpointermove = (event) => ${draw}; 0`);
  const mouse = (type: string, x: number) =>
    page.debugger.send("Input.dispatchMouseEvent", { type, x, y: 50, button: "left", clickCount: 1 });
  const line = Array.from({ length: 50 }, (_, index) => 100 + index);
  await mouse("mousePressed", 99);
  await Promise.all(line.map((x) => mouse("mouseMoved", x)));
  await mouse("mouseReleased", 149);
  await becomes(guest, "places.includes(149)");
  const places = (await run(guest, "places")) as number[];
  assert.deepEqual(
    line.filter((x) => !places.includes(x)),
    [],
  );
});

test("a wheel over the number field in which a person writes changes the number, and the page saves it", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/number"));
  await click(page, 50, 20);
  const notch = { type: "mouseWheel", x: 50, y: 20, deltaX: 0, deltaY: -120 };
  await page.debugger.send("Input.dispatchMouseEvent", notch);
  await becomes(guest, `document.querySelector("input").value === "2.5"`);
  await run(page, "document.activeElement.blur(); 0");
  await becomes(guest, "document.title === '2.5'");
});

test("a page hears what is pasted, and saves what was written once the person is elsewhere", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/form"));
  await run(
    guest,
    `globalThis.heard = "";
     document.onpaste = ({ clipboardData }) => { heard += "pasted " + clipboardData.getData("text/html"); };
     onchange = ({ target }) => { heard += ", saved " + target.value; }; 0`,
  );
  await real.runtime.writeClipboard({ text: "bold", html: "<b>bold</b>" });
  await click(page, 50, 55);
  await press(page, "Ctrl+v", "!");
  await becomes(guest, `document.querySelector("input").value === "bold!"`);
  await run(page, "document.activeElement.blur(); 0");
  await becomes(guest, `heard === "pasted <b>bold</b>, saved bold!"`);
});

for (const [where, path] of [
  ["the page", "/writer"],
  ["a frame of another site", "/framing?path=/writer"],
  ["a frame within a frame of another site", "/framing?path=/frame"],
  ["a frame within an old kind of frame", "/frames"],
  ["an editor that would remove its caret if it weren't the active element any more", "/editor"],
] as const) {
  test(`whoever comes back goes on writing where they were, in ${where}`, async (t) => {
    const page = await real.openPage(t, site.url("/"));
    const guest = await show(page, site.url(path, "a.localhost"));
    await run(guest, "onmessage = ({ data }) => { globalThis.written = data; }; 0");
    // Until the frame is seen, the page around it gets the click.
    do await click(page, 50, 15);
    while ((await run(guest, "globalThis.written")) !== "at ");
    await press(page, "a");
    await becomes(guest, `written === "a"`);
    const mouse = { x: 50, y: 15, button: "left", clickCount: 1 };
    await page.debugger.send("Input.dispatchMouseEvent", { ...mouse, type: "mousePressed" });
    await run(page, "document.activeElement.blur(); 0");
    // They were quick to leave, or the page is slow to hear them.
    await page.debugger.send("Input.dispatchMouseEvent", { ...mouse, type: "mouseReleased" });
    await run(page, `document.querySelector("quillmoor-guest").focus(); 0`);
    await becomes(guest, `written === "at a"`);
    await press(page, "b");
    await becomes(guest, `written === "ab"`);
  });
}

test("an input method composes text in fields alone: elsewhere, the page hears the keys themselves", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/passwords"));
  const compose = (text: string) =>
    page.debugger.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  /** Done when the page around the guest knows where the focus is: its title comes after that. */
  const heardAll = async () => {
    const title = await run(guest, "document.title += '.'");
    await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title") === "${title}"`);
  };
  const values = `[...document.querySelectorAll("input")].map(({ value }) => value).join()`;
  await click(page, 50, 15);
  await press(page, "a");
  await becomes(guest, `${values} === "a,"`);
  await heardAll();
  await compose("你");
  await press(page, "b");
  await becomes(guest, `${values} === "ab,"`);
  await click(page, 50, 55);
  await press(page, "c");
  await becomes(guest, `${values} === "ab,c"`);
  await heardAll();
  await compose("你");
  await becomes(guest, `${values} === "ab,c你"`);
});

test("whoever writes beside a guest stays there when an agent presses Tab in its last field", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/writer"));
  await run(
    page,
    `document.body.prepend(document.createElement("input")); document.body.append(document.createElement("input")); 0`,
  );
  await run(page, `document.querySelector("input").focus(); 0`);
  await run(guest, `document.querySelector("input").focus(); 0`);
  await press(guest, "Tab");
  // This comes after what the key has done.
  await run(guest, `document.title = "left"; 0`);
  await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title") === "left"`);
  assert.ok(await run(page, `document.activeElement === document.querySelector("input")`));
});

test("of a title without end, the page around the guest gets the beginning", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/next"));
  await run(guest, `document.title = "t".repeat(1e6); 0`);
  await becomes(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title").startsWith("tt")`);
  assert.equal(await run(page, `document.querySelector("quillmoor-guest").getAttribute("guest-title").length`), 4096);
});

test("the person's clipboard has what a page puts in the place of its selection", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/form"));
  for (const clickCount of [1, 2]) {
    for (const type of ["mousePressed", "mouseReleased"]) {
      await page.debugger.send("Input.dispatchMouseEvent", { type, x: 10, y: 185, button: "left", clickCount });
    }
  }
  await press(page, "Ctrl+c");
  await click(page, 50, 55);
  await press(page, "Ctrl+v");
  await becomes(guest, `document.querySelector("input").value === "own"`);
});

test("a frame of another site has its lists and copies too, also while a debugger holds new frames", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  const framed = new Promise<string>((resolve) => {
    guest.debugger.on("message", (method, params) => {
      if (method === "Target.attachedToTarget") resolve((params as { sessionId: string }).sessionId);
    });
  });
  await guest.debugger.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  const loaded = guest.load(site.url("/framing", "a.localhost"));
  const frame = await framed;
  await guest.debugger.send("Runtime.runIfWaitingForDebugger", {}, frame);
  await loaded;
  const inFrame = async (expression: string) => {
    const answer = await guest.debugger.send("Runtime.evaluate", { expression, returnByValue: true }, frame);
    return (answer as { result: { value: unknown } }).result.value;
  };
  // Until its grey button is seen, the page around the frame gets the click.
  while ((await colourAt(page, 20, 95))[0]! > 250);
  await click(page, 50, 15);
  while (!(await inFrame(`document.querySelector("select").matches(":open")`)));
  await press(page, "ArrowDown", "Enter");
  while ((await inFrame(`document.querySelector("select").value`)) !== "two");
  await click(page, 50, 55);
  while (!(await inFrame(`document.hasFocus() && document.activeElement.matches("input")`)));
  await press(page, ..."frame", "Ctrl+a", "Ctrl+c", "Backspace");
  do await press(page, "Ctrl+v");
  while (!String(await inFrame(`document.querySelector("input").value`)).endsWith("frame"));
});

for (const path of ["/game", "/framing?path=/game"]) {
  test(`a person gets the screen back from ${path} with Escape, and the mouse at once`, async (t) => {
    const page = await real.openPage(t, site.url("/"));
    const guest = await show(page, site.url(path));
    // Until its grey button is seen, the page around the frame gets the click.
    while ((await colourAt(page, 20, 15))[0]! > 250);
    await click(page, 50, 15);
    await becomes(guest, "document.fullscreenElement !== null");
    // The page around a frame knows of its full screen before the frame does.
    do await press(page, "Escape");
    while (await run(guest, "document.fullscreenElement !== null"));

    await click(page, 50, 55);
    while (!isDeepStrictEqual(await colourAt(page, 250, 100), RED));
    await click(page, 50, 95);
    await arrival(guest, site.url("/next", path === "/game" ? undefined : "b.localhost"));
  });
}

test("a guest stays when its element moves, and an element that comes back shows a new one", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/form"));
  const away = `globalThis.element ??= document.querySelector("quillmoor-guest"); element.remove();`;
  await run(page, `${away} document.body.append(element); 0`);
  assert.equal(await run(guest, "1 + 1"), 2);
  assert.equal(guest.destroyed, false);

  const gone = new Promise<void>((resolve) => guest.on("destroyed", resolve));
  await run(page, `${away} 0`);
  await gone;
  const another = new Promise<Page>((resolve) => page.on("guestAttached", resolve));
  await run(page, "document.body.append(element); 0");
  await arrival(await another, site.url("/form"));
});

test("a tab whose data is cleared keeps its address, also if the desktop ends meanwhile", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"), { tab: "cleared" });
  await shows(page, site.url("/red"));
  await run(
    page,
    `globalThis.addresses = [];
     const guest = document.querySelector("quillmoor-guest");
     new MutationObserver(() => addresses.push(guest.getAttribute("guest-url"))).observe(guest, { attributeFilter: ["guest-url"] });
     0`,
  );
  await guest.partition.clear();
  assert.deepEqual(await run(page, "addresses"), []);
});

test("an element whose guest has crashed or lost its engine is empty, until a reload or the next address", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const seen = async (colour: number[]) => {
    while (!isDeepStrictEqual(await colourAt(page, 150, 200), colour));
  };
  const guest = await show(page, site.url("/red"), { tab: "killed" });
  const killEngine = async () =>
    process.kill((await (guest.partition as EnginePartition).engine()).process.pid, "SIGKILL");
  await seen(RED);
  for (const end of [() => void guest.debugger.send("Page.crash").catch(() => {}), killEngine]) {
    await end();
    await seen(WHITE);
    await run(page, `document.querySelector("quillmoor-guest").dispatchEvent(new Event("guest-reload"))`);
    await seen(RED);
  }
  await killEngine();
  await seen(WHITE);

  const path = process.env.PATH;
  const hasNoEngine = new Promise<void>((resolve) => {
    const off = page.on("guestAttached", (next) => {
      off();
      next.on("destroyed", resolve);
    });
  });
  const load = `document.querySelector("quillmoor-guest").setAttribute("src", "${site.url("/blue")}")`;
  process.env.PATH = "";
  await run(page, load);
  await hasNoEngine;
  process.env.PATH = path;
  await run(page, load);
  await seen(BLUE);
});

test("guests are drawn side by side, and one that nobody sees draws nothing until an agent needs it", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const hidden = await show(page, site.url("/red"));
  await show(page, site.url("/blue"), { left: 300, tab: "2" });
  const seen = async () => [await colourAt(page, 150, 200), await colourAt(page, 450, 200)];
  for (let colours = await seen(); !isDeepStrictEqual(colours, [RED, BLUE]); ) colours = await seen();

  await run(page, `document.querySelector("quillmoor-guest").style.display = "none"`);
  await becomes(hidden, "document.hidden");
  const drawn = run(hidden, "new Promise((resolve) => requestAnimationFrame(() => resolve(document.hidden)))");
  hidden.backgroundThrottling = false;
  assert.equal(await drawn, false);
});

test("a guest that is hidden and shown again while its page is busy is still drawn", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  for (const [name, colour] of Object.entries({ blue: BLUE, "#ff0000": RED, "#0000ff": BLUE, red: RED })) {
    await run(
      page,
      `new Promise((resolve) => {
         const looks = ["", "none", "", "none"];
         const change = () => {
           document.querySelector("quillmoor-guest").style.display = looks.pop();
           for (const end = performance.now() + 20; performance.now() < end; );
           if (looks.length > 0) requestAnimationFrame(change);
           else resolve();
         };
         change();
       })`,
    );
    await run(guest, `document.body.style.background = "${name}"`);
    while (!isDeepStrictEqual(await colourAt(page, 150, 200), colour));
  }
});

test("a page fills its element and its window again after each change of its size, and is never distorted meanwhile", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/square"));
  const isFilled = async (width: number, height: number) => (await colourAt(page, width - 10, height - 10))[0]! < 50;
  while (!(await isFilled(300, 400)));
  for (const [width, height] of [
    [600, 400],
    [600, 200],
    [301, 601],
    [777, 333],
    [200, 650],
    [880, 650],
  ] as const) {
    const size = `{ width: "${width}px", height: "${height}px" }`;
    await run(page, `Object.assign(document.querySelector("quillmoor-guest").style, ${size}); 0`);
    do {
      // Within the red square, and beside it.
      const seen = [await colourAt(page, 90, 90), await colourAt(page, 102, 50), await colourAt(page, 50, 102)];
      assert.deepEqual(seen, [RED, WHITE, WHITE]);
    } while (!(await isFilled(width, height)));
    assert.equal(await run(guest, "[outerWidth, outerHeight].join()"), `${width},${height}`);
  }
});

test("the pointer looks like what it can do at its place", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = (await show(page, site.url("/things"))) as EnginePage;
  assert.equal(await run(guest, `matchMedia("(hover: hover) and (pointer: fine)").matches`), true);
  let seen = "";
  guest.document!.on("hover", (look) => {
    seen = JSON.parse(look).cursor;
  });
  for (const [x, y, cursor] of [
    [10, 8, "text"],
    [40, 8, "pointer"],
    [200, 8, "default"],
    [95, 75, "ew-resize"],
    [10, 104, "text"],
    [10, 128, "default"],
    [10, 168, "move"],
  ] as const) {
    await page.debugger.send("Input.dispatchMouseEvent", { type: "mouseMoved", x, y });
    while (seen !== cursor) await run(guest, "0");
  }
  // There, the page makes up a move over its link.
  await run(guest, "new Promise((resolve) => setTimeout(resolve))");
  assert.equal(seen, "move");
});

test("the desktop hears when the pointer leaves a guest for something that lies over it", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/red"));
  await run(
    page,
    `document.body.insertAdjacentHTML("beforeend",
       "<p style='position: absolute; top: 100px; left: 100px; margin: 0; width: 100px; height: 100px'>over</p>"); 0`,
  );
  const heard: unknown[] = [];
  const left = new Promise<void>((resolve) => {
    guest.on("pointer", (at) => {
      heard.push(at);
      if (at.leave) resolve();
    });
  });
  for (const x of [50, 150]) await page.debugger.send("Input.dispatchMouseEvent", { type: "mouseMoved", x, y: 150 });
  await left;
  assert.deepEqual(heard, [
    { x: 50, y: 150, leave: false },
    { x: 150, y: 150, leave: true },
  ]);
});

test("a guest is dark while the page around it is", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const follow = (value: string) =>
    page.debugger.send("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value }] });
  await follow("dark");
  const guest = await show(page, site.url("/form"), { tab: "3" });
  const isDark = () => run(guest, `matchMedia("(prefers-color-scheme: dark)").matches`);
  assert.equal(await isDark(), true);
  await follow("light");
  while (await isDark());
});

test("a guest is as sharp as the screen that its window has moved to, and the mouse meets what it points at", {
  skip: isShared && "a real window has the screen that is there",
}, async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/lines"), { tab: "3" });
  const { screenInfos } = (await page.debugger.send(
    "Emulation.getScreenInfos",
  )) as Protocol.Emulation.GetScreenInfosResponse;
  // Black and white lines, each half a point wide, are grey or white in a picture of one pixel for each point.
  const isSharp = async () => (await colourAt(page, 150, 200))[0]! < 50;
  const screenOf = (shown: Page) => run(shown, "[screen.width, screen.height].join()");
  for (const devicePixelRatio of [2, 1, 2]) {
    await page.debugger.send("Emulation.updateScreen", { screenId: screenInfos[0]!.id, devicePixelRatio });
    while ((await isSharp()) !== (devicePixelRatio === 2));
    assert.equal(await screenOf(guest), await screenOf(page));
  }
  // For a moment the engine still moves the page to its new screen.
  do await click(page, 290, 390);
  while ((await run(guest, "String(globalThis.hit)")) !== "290,390");
});

test("a person enlarges a page, unless it keeps the key for itself, and the mouse meets what it points at", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const guest = await show(page, site.url("/lines"));
  await click(page, 150, 200);
  await press(page, "Ctrl+=", "Ctrl+=", "Ctrl+=");
  await becomes(guest, "innerWidth === 200");
  do await click(page, 150, 300);
  while ((await run(guest, "String(globalThis.hit)")) !== "100,200");

  await run(guest, `addEventListener("keydown", (event) => event.preventDefault(), { once: true })`);
  await press(page, "Ctrl+=", "Ctrl+-");
  await becomes(guest, "innerWidth === 240");
});
