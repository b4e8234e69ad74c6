import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { PermissionAsk } from "../../contract/partition.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { realRuntime, run } from "../real-runtime.fixture.ts";
import type { EnginePage } from "./page.ts";

const real = realRuntime();
let site: PageServer;

before(async () => {
  site = await servePages({ "/": "<!doctype html>", "/framing": `<!doctype html><iframe src="/"></iframe>` });
});
after(() => site.close());

const locate = (options: string) => `new Promise((resolve) =>
  navigator.geolocation.getCurrentPosition(() => resolve(0), (error) => resolve(error.code), ${options}))`;
const state = `navigator.permissions.query({ name: "geolocation" }).then(({ state }) => state)`;
const DENIED = 1;

test("a page that asks for a permission waits for the desktop, and gets what it allows for this document", async (t) => {
  const asked: Partial<PermissionAsk>[] = [];
  let allowed = false;
  const partition = real.runtime.partition();
  partition.setPermissions({
    check: () => false,
    request: async ({ page: _page, ...ask }) => {
      asked.push(ask);
      return allowed;
    },
  });
  const page = await real.openPage(t, site.url("/"));
  assert.equal(await run(page, locate("{}")), DENIED);
  assert.equal(await run(page, state), "prompt");

  allowed = true;
  // No engine here knows where it is: the wish fails, but not because it was refused.
  assert.notEqual(await run(page, locate("{ timeout: 1 }")), DENIED);
  assert.equal(await run(page, state), "granted");
  assert.deepEqual(asked, Array(2).fill({ permission: "geolocation", url: site.url("/") }));

  await page.load(site.url("/"));
  assert.equal(await run(page, state), "prompt");
});

test("a frame of the page's own site asks as the page does", async (t) => {
  const page = await real.openPage(t, site.url("/framing"));
  const asked: string[] = [];
  page.partition.setPermissions({ check: () => false, request: ({ url }) => asked.push(url) > 0 });
  const inFrame = `document.querySelector("iframe").contentWindow.eval(${JSON.stringify(locate("{ timeout: 1 }"))})`;
  assert.notEqual(await run(page, inFrame), DENIED);
  assert.deepEqual(asked, [site.url("/framing")]);
});

test("a wish for sound and picture names both, and a policy that fails refuses", async (t) => {
  const asked: PermissionAsk[] = [];
  real.runtime.partition().setPermissions({
    check: () => false,
    request: (ask) => {
      asked.push(ask);
      throw new Error("The policy is broken");
    },
  });
  const page = await real.openPage(t, site.url("/"));
  const listen = "navigator.mediaDevices.getUserMedia({ audio: true, video: true }).catch(({ name }) => name)";
  assert.equal(typeof (await run(page, listen)), "string");
  assert.deepEqual(
    asked.map(({ permission, mediaTypes }) => [permission, mediaTypes]),
    [["media", ["audio", "video"]]],
  );
  assert.equal(asked[0]?.page, page);
});

test("a page that asks without end is heard a hundred times, and again after the answers", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  let open: (() => void)[] = [];
  page.partition.setPermissions({
    check: () => false,
    request: () => new Promise((resolve) => open.push(() => resolve(false))),
  });
  const ask = "navigator.geolocation.getCurrentPosition(() => {}, () => {})";
  for (const _ of ["first", "again"]) {
    await run(page, `for (let n = 0; n < 150; n++) ${ask}; 0`);
    // Answered after all that the page has said.
    await (page as EnginePage).document!.condition();
    assert.equal(open.length, 100);
    for (const answer of open) answer();
    open = [];
    await new Promise(setImmediate);
  }
});

test("a page can't make a request of any length itself", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const asked: string[] = [];
  page.partition.setPermissions({ check: () => false, request: ({ permission }) => asked.push(permission) === 0 });
  for (const [blanks, requests] of [
    [10_000, 0],
    [0, 1],
  ]) {
    const data = `id {"permission":"geolocation"}${" ".repeat(blanks!)}`;
    await run(page, `dispatchEvent(new MessageEvent("quillmoor:permission", { data: ${JSON.stringify(data)} }))`);
    await (page as EnginePage).document!.condition();
    assert.equal(asked.length, requests);
  }
});

test("a page copies if the desktop allows it", async (t) => {
  const page = await real.openPage(t, site.url("/"));
  const copy = `navigator.clipboard.writeText("text").then(() => "copied", ({ name }) => name)`;
  for (const [allowed, outcome] of [
    [false, "NotAllowedError"],
    [true, "copied"],
  ] as const) {
    const request = ({ permission }: PermissionAsk) => allowed && permission === "clipboard-sanitized-write";
    page.partition.setPermissions({ check: () => false, request });
    assert.equal(await run(page, copy), outcome);
  }
});
