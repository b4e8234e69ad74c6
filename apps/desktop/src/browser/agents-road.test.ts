import assert from "node:assert/strict";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { after, before, describe, test } from "node:test";
import type { BrowserContextResult, BrowserInspectResult } from "@quillmoor/browser-cdp/observe";
import { painted } from "@quillmoor/desktop-runtime/chromium/guest/guest.fixture";
import type { EnginePage } from "@quillmoor/desktop-runtime/chromium/page/page";
import {
  arrival,
  becomes,
  click,
  colourAt,
  press,
  realRuntime,
  run,
  useEngineOfTabs,
} from "@quillmoor/desktop-runtime/chromium/real-runtime.fixture";
import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import { type PageServer, servePages } from "@quillmoor/desktop-runtime/testing/serve-pages";
import { browserMetadataKeys } from "@quillmoor/workbench-runtime/browser-metadata-keys";
import { desktopBridgeScript } from "../bridge/bridge-script.ts";
import { DesktopState } from "../desktop-state.ts";
import { openFilePrivateStorage } from "../storage/private-storage.ts";
import type { BrowserAutomationReply } from "./automation-requests.ts";
import { installBrowserGuests } from "./browser-guests.ts";
import { registerBrowserRequests } from "./browser-requests.ts";
import { createSitePermissions } from "./permissions/ask-person.ts";

const real = realRuntime(useEngineOfTabs);

let site: PageServer;
let page: Page;
/** What a shop has got. It takes orders in a frame of another site. */
const orders: string[] = [];

describe("the browser in a real engine", { timeout: 5 * 60_000 }, () => {
  before(async () => {
    site = await servePages({
      "/workbench": `<!doctype html><body style="margin: 0">`,
      "/shop": (_, response) => {
        response.setHeader("set-cookie", "basket=1; max-age=1000");
        response.end(
          `<!doctype html><title>Shop</title><h1>Shop</h1><iframe src="${site.url("/order", "b.localhost")}">`,
        );
      },
      "/order": `<!doctype html><form method="post" action="/thanks" target="_top"><input name="name" aria-label="Name">`,
      "/thanks": async (request, response) => {
        orders.push(await text(request));
        response.end("<!doctype html><p>Thank you");
      },
      "/links": (_, response) => response.end(`${LINKS}<iframe src="${site.url("/framed", "b.localhost")}">`),
      "/framed": LINKS,
      "/copy": `<!doctype html>
        <style>body { margin: 0 } button, input { display: block; width: 200px; height: 30px; margin: 0 }</style>
        <button>Copy</button><input>
        <script>
          document.querySelector("button").onclick = async () => {
            await navigator.clipboard.writeText("asked");
            document.title = "asked";
          };
        </script>`,
    });
    const { runtime, profile } = real;
    const desktop = new DesktopState(runtime, { rendererOrigin: new URL(site.url("/")).origin });
    desktop.browserMetadata = await openFilePrivateStorage(join(profile, "browser-metadata"));
    desktop.sitePermissions = createSitePermissions(desktop);
    page = await real.openPage({ after() {} }, site.url("/workbench"), { bridgeScript: desktopBridgeScript(desktop) });
    desktop.mainPage = page;
    desktop.mainWindow = page.window;
    desktop.browserGuests = installBrowserGuests(page, desktop.sitePermissions);
    registerBrowserRequests(desktop);
  });
  after(() => site.close());

  test("an agent orders in a frame of another site, also after a crash and after the tab's data was cleared", async () => {
    const tab = await openTab("browser-1");

    const order = async (name: string) => {
      await run(page, `document.querySelector("quillmoor-guest").focus()`);
      const agent = await connectAgent(tab);
      await agent.invoke("wait", { text: "Shop", timeoutMs: 50_000 });
      await agent.invoke("fill", { ...(await agent.find("Name")), value: name });
      await agent.invoke("press", { key: "Enter" });
      await arrival(tab, site.url("/thanks", "b.localhost"));
      assert.equal(await (await connectAgent(tab)).read(), "Thank you");
    };
    const returnToShop = async () => {
      await run(page, `document.querySelector("quillmoor-guest").setAttribute("src", "${site.url("/shop")}")`);
      await arrival(tab, site.url("/shop"));
    };
    await order("Ann");

    await returnToShop();
    const crashed = new Promise<void>((resolve) => tab.on("rendererGone", resolve));
    tab.debugger.send("Page.crash").catch(() => {});
    await crashed;
    const reloaded = new Promise<void>((resolve) => tab.on("navigationStart", () => resolve()));
    await run(page, `document.querySelector("quillmoor-guest").dispatchEvent(new Event("guest-reload"))`);
    await reloaded;
    await arrival(tab, site.url("/shop"));
    await order("Bob");

    await returnToShop();
    const cleared = run(page, `quillmoorDesktop.browser.siteSettings(${tab.id}, "clear-data")`);
    await becomes(page, `document.querySelector("quillmoor-dialog") !== null`);
    await press(page, "Tab", "Enter");
    assert.deepEqual(await cleared, { changed: true });
    await order("Cem");
    assert.deepEqual(orders, ["name=Ann", "name=Bob", "name=Cem"]);
  });

  test("an agent writes into the field that the person was in when they went to another program", async () => {
    const tab = await openTab("browser-7", "/order");
    tab.debugger.attach("1.3");
    await run(page, `document.querySelector("quillmoor-guest").focus()`);
    const agent = await connectAgent(tab);
    for (const name of ["Ann", "Bob"]) {
      await agent.invoke("fill", { ...(await agent.find("Name")), value: name });
      assert.equal(await run(tab, `document.querySelector("input").value`), name);
      await (tab as EnginePage).document!.focus("away");
    }
  });

  test("an alert that nobody answers stops no agent, whether it comes to the tab or goes on there", async () => {
    const tab = await openTab("browser-5");
    tab.debugger.attach("1.3");
    const alert = async () => {
      await run(tab, `setTimeout(() => alert("Saved")); 0`);
      await becomes(page, `document.querySelector("quillmoor-dialog") !== null`);
    };
    await alert();
    const agent = await connectAgent(tab);
    await alert();
    assert.match(await agent.read(), /Shop/);
    await becomes(page, `document.querySelector("quillmoor-dialog") === null`);
  });

  test("a link opens a tab for whoever clicks it, also in a frame of another site, and no page opens one by itself", async () => {
    await run(page, `globalThis.opened = []; quillmoorDesktop.browser.onNewWindow(({ url }) => opened.push(url)); 0`);
    const tab = await openTab("browser-6", "/links");
    const clickAt = async (y: number, button = "left") => {
      const at = { x: 50, y, button, clickCount: 1 };
      for (const type of ["mousePressed", "mouseReleased"]) {
        await page.debugger.send("Input.dispatchMouseEvent", { type, ...at });
      }
    };
    tab.debugger.attach("1.3");
    const agent = await connectAgent(tab);
    // Until the frame's button is seen, the page around it gets the clicks.
    while ((await colourAt(page, 190, 165))[0]! > 250);
    for (const [how, click, path, host] of [
      ["a click", () => clickAt(15), "/new"],
      ["a middle click", () => clickAt(45, "middle"), "/plain"],
      ["Enter", () => run(tab, `document.querySelector("a").focus()`).then(() => press(page, "Enter")), "/new"],
      ["an agent's click", async () => agent.invoke("click", await agent.find("new")), "/new"],
      ["a click that the page answers later", () => clickAt(75), "/later"],
      ["a click in a frame of another site", () => clickAt(115), "/new", "b.localhost"],
      ["a middle click there", () => clickAt(145, "middle"), "/plain", "b.localhost"],
      ["a click there that is answered later", () => clickAt(175), "/later", "b.localhost"],
    ] as const) {
      await click();
      await becomes(page, "opened.length > 0");
      assert.deepEqual(await run(page, "opened.splice(0)"), [site.url(path, host)], how);
    }
  });

  test("a page copies for whoever clicks its button", async () => {
    const tab = await openTab("browser-8", "/copy");
    tab.debugger.attach("1.3");
    await painted(tab);
    await click(page, 50, 15);
    await becomes(tab, `document.title === "asked"`);
    await click(page, 50, 45);
    await press(page, "Ctrl+v");
    await becomes(tab, `document.querySelector("input").value === "asked"`);
  });

  test("a clean-up leaves a tab that was reopened its cookies, and takes those of the other closed ones", async () => {
    const url = site.url("/shop");
    const ids = ["browser-2", "browser-3"];
    for (const id of ids) await openTab(id);
    await run(page, "document.body.replaceChildren()");
    const retired = JSON.stringify([browserMetadataKeys.retiredStorage, JSON.stringify(ids)]);
    await run(page, `quillmoorDesktop.browserState.write(...${retired})`);
    const cleared = run(page, "quillmoorDesktop.browser.clearClosedData()");
    await becomes(page, `document.querySelector("quillmoor-dialog") !== null`);
    await openTab("browser-2");
    await press(page, "Tab", "Enter");
    assert.deepEqual(await cleared, { cleared: 1 });
    const kept = await Promise.all(ids.map((id) => real.runtime.partition(partitionName(id)).cookies(url)));
    assert.deepEqual(
      kept.map((cookies) => cookies.length),
      [1, 0],
    );
  });

  test("a reload takes the page's question along, and grants nothing", async () => {
    const tab = await openTab("browser-4");
    tab.debugger.attach("1.3");
    const status = `navigator.permissions.query({ name: "geolocation" })`;
    const ask = async () => {
      await run(tab, "navigator.geolocation.getCurrentPosition(() => {}, () => {})");
      await becomes(page, `document.querySelector("quillmoor-dialog") !== null`);
    };
    await ask();
    const reloaded = new Promise<void>((resolve) => tab.on("navigationStart", () => resolve()));
    tab.reload();
    await reloaded;
    await arrival(tab, site.url("/shop"));
    await becomes(page, `document.querySelector("quillmoor-dialog") === null`);
    assert.equal(await run(tab, `${status}.then(({ state }) => state)`), "prompt");

    await ask();
    await press(page, "Tab", "Enter");
    await run(
      tab,
      `${status}.then((status) => status.state === "granted" || new Promise((granted) => (status.onchange = granted)))`,
    );
  });
});

/** Links and a button, and a page that would like to open tabs before anybody has touched it. */
const LINKS = `<!doctype html>
  <style>
    body { margin: 0 }
    a, button { display: block; width: 200px; height: 30px; margin: 0; border: 0; padding: 0 }
    iframe { border: 0 }
  </style>
  <a href="/new" target="_blank">new</a>
  <a href="/plain">plain</a>
  <button onclick="setTimeout(() => window.open('/later'), 100)">later</button>
  <script>
    open("/unasked");
    document.querySelector("a").dispatchEvent(new MouseEvent("click", { ctrlKey: true }));
  </script>`;

const partitionName = (storageId: string) => `persist:quillmoor-browser:${storageId}`;

/** Opens a tab, which shows the shop if nothing else, and closes the one before. */
async function openTab(storageId: string, path = "/shop"): Promise<Page> {
  const url = site.url(path);
  const attached = new Promise<Page>((resolve) => page.on("guestAttached", resolve));
  const show = `{
    const guest = document.createElement("quillmoor-guest");
    guest.setAttribute("partition", "${partitionName(storageId)}");
    guest.setAttribute("src", "${url}");
    guest.style = "display: block; width: 400px; height: 300px";
    document.body.replaceChildren(guest);
  } 0`;
  await run(page, show);
  const tab = await attached;
  await arrival(tab, url);
  return tab;
}

/** An agent behind the workbench page. Each of its requests must succeed. */
async function connectAgent(tab: Page) {
  const ask = async <Value>(member: string, ...args: unknown[]): Promise<Value> => {
    const call = `quillmoorDesktop.browser.${member}Automation(...${JSON.stringify([tab.id, ...args])})`;
    const reply = (await run(page, call)) as BrowserAutomationReply;
    assert.ok(reply.ok, JSON.stringify(reply));
    return reply.value as Value;
  };
  const { lease } = await ask<{ lease: string }>("connect");
  const invoke = <Value = void>(method: string, input: object = {}) =>
    ask<Value>("invoke", lease, crypto.randomUUID(), method, input);
  return {
    invoke,
    read: async () => (await invoke<BrowserContextResult>("readContext")).content,
    find: async (name: string) => {
      const { elements, revision } = await invoke<BrowserInspectResult>("inspect");
      const { ref } = elements.find((element) => element.name === name)!;
      return { ref, expectedRevision: revision };
    },
  };
}
