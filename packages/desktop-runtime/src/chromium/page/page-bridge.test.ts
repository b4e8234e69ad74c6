import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Port } from "../../contract/bridge.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { becomes, realRuntime, run } from "../real-runtime.fixture.ts";

const real = realRuntime();
let site: PageServer;

before(async () => {
  site = await servePages({ "/": `<!doctype html><iframe src="/frame"></iframe>`, "/frame": "<!doctype html>frame" });
});
after(() => site.close());

test("a frame inside the page has no bridge, and no answer when it asks as the page does", async (t) => {
  real.runtime.bridge.answer("secret", () => "told");
  const page = await real.openPage(t, site.url("/"));
  assert.equal(await run(page, `desktop.ask("secret")`), "told");
  const inFrame = (script: string) =>
    run(page, `document.querySelector("iframe").contentWindow.eval(${JSON.stringify(script)})`);
  assert.equal(await inFrame("typeof desktop"), "undefined");
  assert.equal(
    await inFrame(`fetch("/__quillmoor_ask/secret").then((answer) => answer.text())`),
    "This frame has no bridge",
  );
});

test("a value that can't be carried fails the call that has it", async (t) => {
  real.runtime.bridge.handle("function", () => () => {});
  real.runtime.bridge.handle("echo", (_caller, value) => value);
  const page = await real.openPage(t, site.url("/"));
  const failure = (call: string) => run(page, `desktop.invoke(${call}).then(() => null, (error) => error.message)`);
  assert.match(String(await failure(`"function"`)), /function/);
  assert.match(String(await failure(`"echo", () => {}`)), /function/);
  assert.equal(await run(page, `desktop.invoke("echo", "\\u2028 \\ud83d and \\n")`), "\u2028 \ud83d and \n");
});

test("what no script of ours says is passed over, whatever a page makes up", async (t) => {
  real.runtime.bridge.handle("alive", () => "yes");
  const page = await real.openPage(t, site.url("/"));
  const texts = [
    "",
    "x",
    "x [",
    "x [1]",
    " [-1]",
    ' [["invoke"]]',
    "x null",
    'x {"permission":"media","mediaTypes":3}',
  ];
  await run(
    page,
    `for (const type of ["quillmoor:call", "quillmoor:permission"])
       for (const data of ${JSON.stringify(texts)}) dispatchEvent(new MessageEvent(type, { data })); 0`,
  );
  assert.equal(await run(page, `desktop.invoke("alive")`), "yes");
});

test("a port that the desktop has closed is kept by nobody, however long its page stays", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const port = new Promise<WeakRef<object>>((resolve) => {
    real.runtime.bridge.receive("port", (_caller, _value, [port]) => {
      port!.close();
      resolve(new WeakRef(port!));
    });
  });
  await run(page, `desktop.post("port", null, [new MessageChannel().port2]); 0`);
  const closed = await port;
  // A weak reference that was just made or read holds until the turn has ended.
  await new Promise(setImmediate);
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
  assert.equal(closed.deref(), undefined);
});

test("a port knows whether its page is behind", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const handedOver = new Promise<Port>((resolve) => {
    real.runtime.bridge.receive("stream", (_caller, _value, [port]) => resolve(port!));
  });
  await run(
    page,
    `{ const { port1, port2 } = new MessageChannel();
       globalThis.length = 0;
       port1.onmessage = ({ data }) => { length += data.length; };
       desktop.post("stream", null, [port2]); } 0`,
  );
  const port = await handedOver;
  for (const _ of ["first", "again"]) {
    const caughtUp = new Promise<void>((resolve) => port.on("caughtUp", resolve));
    for (let n = 0; n < 50; n++) port.post("\u{1f426}".repeat(50_000));
    assert.equal(port.isBehind, true);
    await caughtUp;
    assert.equal(port.isBehind, false);
  }
  await becomes(page, "length === 10_000_000");
});
