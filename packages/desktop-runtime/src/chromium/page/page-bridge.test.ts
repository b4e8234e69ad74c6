import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { realRuntime, run } from "../real-runtime.fixture.ts";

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
