import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readlinkSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { after, before, describe, test } from "node:test";
import { fillDisk } from "@quillmoor/encoding/testing/replaced-fs";
import type { Page } from "../../contract/page.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { missingForWindows, openDisplay } from "../display.fixture.ts";
import { realRuntime, run } from "../real-runtime.fixture.ts";
import { OwnEngine } from "./own-engine.ts";
import { EnginePartition } from "./partition.ts";

const missing = missingForWindows();

if (missing !== null) test("tabs share an engine", { skip: missing });
else describe("tabs that share an engine", testTabs);

function testTabs(): void {
  const real = realRuntime(openDisplay);
  let site: PageServer;

  before(async () => {
    site = await servePages({
      "/": "<!doctype html><title>Shop</title>",
      "/sign-in": (_request, response) =>
        response.setHeader("set-cookie", ["kept=1; Max-Age=1000", "session=1"]).end("signed in"),
    });
  });
  after(() => site.close());

  const partitionOf = (tab: string) => real.runtime.partition(`persist:quillmoor-browser:browser-${tab}`);
  const open = (t: Parameters<typeof real.openPage>[0], tab: string, path = "/") =>
    real.openPage(t, site.url(path), { partition: partitionOf(tab) });
  const write = (page: Page, text: string) => run(page, `localStorage.setItem("draft", "${text}")`);
  const filesWith = (words: string) =>
    spawnSync("grep", ["-rla", words, join(real.profile, "engine")], { encoding: "utf8" }).stdout;
  const draft = (page: Page) => run(page, `localStorage.getItem("draft")`);

  test("find the sign-ins and texts of a time when each had an engine of its own", async (t) => {
    const options = { name: "quillmoor-test", screen: "none", portBoundCookies: false } as const;
    const directory = join(real.profile, "engine", "browser-old");
    const old = new EnginePartition(new OwnEngine({ ...options, directory }));
    await write(await real.openPage(t, site.url("/sign-in"), { partition: old }), "old text");
    await old.end();
    assert.ok(existsSync(join(directory, "Default")));

    const page = await open(t, "old");
    assert.match(site.requests.at(-1)?.headers.cookie ?? "", /kept=1/);
    assert.equal(await draft(page), "old text");
    assert.equal(existsSync(join(directory, "Default")), false);
  });

  test("lose nothing on a full disk: none opens until there is room", async (t) => {
    await write(await open(t, "full"), "text of a full disk");
    await real.restart();

    const makeRoom = fillDisk(t);
    await assert.rejects(open(t, "full"), { code: "ENOSPC" });
    makeRoom();
    assert.equal(await draft(await open(t, "full")), "text of a full disk");
  });

  test("tell nobody of a new one but the site that it shows", async (t) => {
    const heard: (string | undefined)[] = [];
    const proxy = createServer(({ url }, response) => {
      heard.push(url);
      response.setHeader("content-type", "text/html").end("<!doctype html><link rel=icon href=data:,>");
    });
    proxy.on("connect", ({ url }, socket) => {
      heard.push(url);
      socket.destroy();
    });
    t.after(() => proxy.close());
    await once(proxy.listen(0, "127.0.0.1"), "listening");
    const { port } = proxy.address() as AddressInfo;
    for (const name of ["http_proxy", "https_proxy"]) {
      process.env[name] = `http://127.0.0.1:${port}`;
      t.after(() => delete process.env[name]);
    }
    const directory = join(real.profile, "engine", "watched");
    const options = { directory, name: "quillmoor-test", screen: "none", portBoundCookies: false } as const;
    const partition = new EnginePartition(new OwnEngine(options));
    await real.openPage(t, "http://shop.example/", { partition });
    await partition.end();
    assert.deepEqual(heard, ["http://shop.example/"]);
  });

  test("each keep what their own sites store: whoever clears one loses nothing of the others", async (t) => {
    const [cleared, other] = [await open(t, "cleared", "/sign-in"), await open(t, "other", "/sign-in")];
    await write(cleared, "secret of the first");
    await write(other, "text of the second");
    await cleared.partition.clear();

    assert.equal(cleared.url(), site.url("/sign-in"));
    cleared.debugger.attach("1.3");
    assert.equal(await draft(cleared), null);
    assert.equal(await draft(other), "text of the second");
    assert.equal(filesWith("secret of the first"), "");
  });

  test("are cleared also after a restart, and when no other one is open", async (t) => {
    const visit = async () => {
      const page = await open(t, "only");
      await write(page, "secret of the only one");
      return page.partition as EnginePartition;
    };
    await (await visit()).end();
    const partition = await visit();
    const profile = readlinkSync(partition.storagePath);
    await partition.clear();
    assert.equal(filesWith("secret of the only one"), "");
    await partition.end();
    await visit();
    assert.equal(filesWith(profile), "");
  });

  test("keep and lose as much when their profile was ready before them", async (t) => {
    const first = await open(t, "first");
    const { browser } = await (first.partition as EnginePartition).engine();
    const profiles = async () =>
      new Set((await browser.send("Target.getTargets")).targetInfos.map(({ browserContextId }) => browserContextId))
        .size;
    while ((await profiles()) < 2);
    const tab = "second";
    await write(await open(t, tab, "/sign-in"), "secret of a new tab");
    await (partitionOf(tab) as EnginePartition).end();

    const page = await open(t, tab);
    assert.equal(site.requests.at(-1)?.headers.cookie, "kept=1; session=1");
    assert.equal(await draft(page), "secret of a new tab");
    await partitionOf(tab).clear();
    assert.equal(filesWith("secret of a new tab"), "");
  });

  test("ask the person nothing in windows that nobody sees", async (t) => {
    const page = await open(t, "new");
    await run(page, "print()");
    for (const [request, refusal] of [
      ["mediaDevices.getDisplayMedia()", "NotAllowedError"],
      ["usb.requestDevice({ filters: [] })", "NotFoundError"],
      ["serial.requestPort()", "NotFoundError"],
    ]) {
      assert.equal(await run(page, `navigator.${request}.catch(({ name }) => name)`), refusal, request);
    }
    assert.equal(await run(page, `document.pictureInPictureEnabled || "documentPictureInPicture" in window`), false);
  });

  test("each have permissions of their own, whichever was opened last", async (t) => {
    const [allowed, refused] = [await open(t, "allowed"), await open(t, "refused")];
    allowed.partition.setPermissions({ check: () => false, request: () => true });
    const state = `navigator.permissions.query({ name: "geolocation" }).then(({ state }) => state)`;
    await run(
      allowed,
      `new Promise((done) => navigator.geolocation.getCurrentPosition(done, done, { timeout: 1 })); 0`,
    );
    while ((await run(allowed, state)) !== "granted");
    assert.equal(await run(refused, state), "prompt");
  });
}
