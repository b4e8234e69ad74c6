import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import type { IncomingMessage, RequestListener } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, describe, test } from "node:test";
import type { Port } from "../contract/bridge.ts";
import type { Off } from "../contract/events.ts";
import type { Page } from "../contract/page.ts";
import type { DesktopRuntime } from "../contract/runtime.ts";
import type { WindowOptions } from "../contract/window.ts";
import { type PageServer, servePages } from "./serve-pages.ts";

interface SuiteSubject {
  runtime: DesktopRuntime;
  /** Ends what the runtime has started, and is done when nothing of it writes to the profile any more. */
  end(): void | Promise<void>;
}

/**
 * What the contract promises, whichever runtime keeps it: `contractSuite("the fake", () => ({ runtime, end }))`. It knows
 * the contract alone. What a page does, it does through the page's debugger, by `Runtime.evaluate`; `Page.close` is the
 * close button.
 */
export function contractSuite(name: string, start: () => SuiteSubject | Promise<SuiteSubject>): void {
  describe(name, () => {
    const profile = mkdtempSync(join(tmpdir(), "quillmoor-contract-"));
    let subject: SuiteSubject;
    let runtime: DesktopRuntime;
    let site: PageServer;

    before(async () => {
      site = await servePages(PAGES);
      subject = await start();
      runtime = subject.runtime;
      assert.equal(await runtime.takeProfile(profile, join(profile, "desktop.sock")), true);
    });

    after(async () => {
      await subject?.end();
      await site?.close();
      rmSync(profile, { recursive: true, force: true });
    });

    /** A page whose scripts reach the bridge as `desktop`. Its window goes when the test is over. */
    async function openPage(t: { after(end: () => void): void }, path: string, options: Partial<WindowOptions> = {}) {
      const window = runtime.createWindow({
        title: "Contract",
        bounds: { width: 900, height: 700 },
        partition: runtime.partition(),
        bridgeScript: "globalThis.desktop = desktop;",
        ...options,
      });
      t.after(() => window.destroy());
      await window.page.load(site.url(path));
      return window.page;
    }

    describe("the bridge", () => {
      test("carries values both ways as they are", async (t) => {
        const values = [1, "ü", null, undefined, new Date(5), new Map([["a", [1]]]), new Uint8Array([1, 2])];
        const received: unknown[] = [];
        runtime.bridge.handle("values", (_caller, ...args) => {
          received.push(...args);
          return values;
        });
        const page = await openPage(t, "/?values");
        const seen = await run(
          page,
          `desktop.invoke("values", 1, undefined, new Date(7), null).then(([a, b, c, d, e, f, g]) =>
            [a, b, c, d === undefined, e.getTime(), [...f], [...g]])`,
        );
        assert.deepEqual(seen, [1, "ü", null, true, 5, [["a", [1]]], [1, 2]]);
        assert.deepEqual(received, [1, undefined, new Date(7), null]);
      });

      test("tells who calls, and fails in the page with the handler's message", async (t) => {
        let called: { page: Page; mainFrame: boolean; frameUrl: string } | undefined;
        runtime.bridge.handle("refuse", (caller) => {
          called = caller;
          throw new Error("Untrusted caller");
        });
        const page = await openPage(t, "/?refuse");
        const failure = (channel: string) => run(page, `desktop.invoke("${channel}").catch((error) => error.message)`);
        assert.equal(await failure("refuse"), "Untrusted caller");
        assert.deepEqual(called, { page, mainFrame: true, frameUrl: site.url("/?refuse") });
        assert.equal(typeof (await failure("nobody-answers-here")), "string");
      });

      test("answers a page that waits, and tells it of events in order", async (t) => {
        runtime.bridge.answer("title", ({ page }) => ({ id: page.id }));
        const page = await openPage(t, "/?ask");
        assert.deepEqual(await run(page, `desktop.ask("title")`), { id: page.id });
        await run(
          page,
          `globalThis.told = new Promise((resolve) => {
             const all = [];
             desktop.on("news", (value) => { all.push(value); if (value === 3) resolve(all); });
             desktop.on("news", () => all.push("never"))();
           }); 0`,
        );
        for (const value of [1, { two: 2 }, 3]) page.send("news", value);
        assert.deepEqual(await run(page, "told"), [1, { two: 2 }, 3]);
      });

      test("is made anew for each document", async (t) => {
        const page = await openPage(t, "/?first");
        await run(page, "globalThis.old = 1");
        await page.load(site.url("/?second"));
        assert.equal(await run(page, "typeof old + typeof desktop.invoke"), "undefinedfunction");
      });
    });

    describe("a port", () => {
      /** The desktop's end of a port, and what the page got on its own: `got`, and `ended` when that end has closed. */
      async function connect(page: Page): Promise<Port> {
        const channel = `connect-${page.id}-${Math.random()}`;
        const arrived = new Promise<Port>((resolve) => {
          runtime.bridge.receive(channel, (_caller, _value, ports) => resolve(ports[0]!));
        });
        await run(
          page,
          `{ const { port1, port2 } = new MessageChannel();
             globalThis.port = port1;
             globalThis.got = [];
             port1.onmessage = ({ data }) => got.push(data);
             globalThis.ended = new Promise((resolve) => port1.addEventListener("close", () => resolve(true)));
             desktop.post("${channel}", null, [port2]); } 0`,
        );
        return arrived;
      }

      test("keeps the order of 10,000 messages each way, and what was posted before it closes arrives", async (t) => {
        const page = await openPage(t, "/?port");
        const port = await connect(page);
        const received: unknown[] = [];
        const all = told((done) => port.on("message", (value) => received.push(value) === 10_000 && done()));
        await run(page, "for (let i = 0; i < 10_000; i++) port.postMessage(i); 0");
        assert.equal(received.length, 0, "messages wait for the start");
        port.start();
        await all;
        const numbers = Array.from({ length: 10_000 }, (_, i) => i);
        assert.deepEqual(received, numbers);

        let closed = false;
        port.on("closed", () => (closed = true));
        for (const number of numbers) port.post(number);
        port.close();
        assert.deepEqual(await run(page, "ended.then(() => got)"), numbers);
        assert.equal(closed, false, "who closes a port isn't told of it");
      });

      test("carries a message of 64 MiB whole", async (t) => {
        const page = await openPage(t, "/?large");
        const port = await connect(page);
        const size = 64 * 1024 * 1024;
        const answer = new Promise<string>((resolve) => port.on("message", (value) => resolve(value as string)));
        port.start();
        await run(page, `port.onmessage = ({ data }) => port.postMessage(data.slice(1) + "e"); 0`);
        port.post(`b${"x".repeat(size - 1)}`);
        const text = await answer;
        assert.equal(text.length, size);
        assert.equal(text.slice(-2), "xe");
      });

      test("brings what the page has posted before it closes", async (t) => {
        const page = await openPage(t, "/?last-words");
        const received: unknown[] = [];
        const closed = new Promise<void>((resolve) => {
          runtime.bridge.receive("last-words", (_caller, _value, [port]) => {
            port!.on("message", (value) => received.push(value));
            port!.on("closed", resolve);
            port!.start();
          });
        });
        await run(
          page,
          `{ const { port1, port2 } = new MessageChannel();
             desktop.post("last-words", null, [port2]);
             port1.postMessage("last");
             port1.close(); } 0`,
        );
        await closed;
        assert.deepEqual(received, ["last"]);
      });

      for (const [how, end] of [
        ["the page closes it", (page: Page) => run(page, "port.close()")],
        ["the page reloads", (page: Page) => page.reload()],
        ["the window is gone", (page: Page) => page.window!.destroy()],
      ] as const) {
        test(`has closed when ${how}, also before its start`, async (t) => {
          const page = await openPage(t, "/?closing");
          const port = await connect(page);
          const closed = told((done) => port.on("closed", done));
          await end(page);
          await closed;
        });
      }
    });

    describe("a page", () => {
      test("loads what the desktop asks for without a question, and is then there", async (t) => {
        const page = await openPage(t, "/?one");
        const events: string[] = [];
        page.on("navigate", (url) => events.push(url) > 0);
        page.on("navigationStart", () => events.push("start"));
        page.on("loaded", () => events.push("loaded"));
        await page.load(site.url("/?two"));
        assert.deepEqual([...new Set(events)], ["start", "loaded"]);
        assert.equal(page.url(), site.url("/?two"));
        assert.equal(page.loading, false);
      });

      test("fails to load where nothing answers, and can be loaded again", async (t) => {
        const page = await openPage(t, "/?before");
        const closed = await servePages({});
        await closed.close();
        await assert.rejects(page.load(closed.url("/")));
        await page.load(site.url("/?after"));
        assert.equal(page.url(), site.url("/?after"));
      });

      test("stays where it is when a link is refused, and nothing asks the server for it", async (t) => {
        const page = await openPage(t, "/?here");
        let started = 0;
        page.on("navigationStart", () => started++);
        const asked = new Promise<string>((resolve) => {
          page.on("navigate", (url) => {
            resolve(url);
            return true;
          });
        });
        await run(page, `globalThis.still = "here"; location.href = "/?refused"; 0`);
        assert.equal(await asked, site.url("/?refused"));
        assert.equal(await run(page, "still"), "here");
        assert.equal(page.url(), site.url("/?here"));
        assert.equal(started, 0);
        await page.load(site.url("/?elsewhere"));
        assert.equal(requestFor(site, "/?refused"), undefined);
      });

      test("goes where an allowed link leads", async (t) => {
        const page = await openPage(t, "/?from");
        const there = until(
          () => page.url() === site.url("/?to") && !page.loading,
          (check) => page.on("loaded", check),
        );
        await run(page, `location.href = "/?to"; 0`);
        await there;
      });

      test("stays where it is when a redirect is refused, and the load is no failure", async (t) => {
        const page = await openPage(t, "/?signed-out");
        const asked: string[] = [];
        page.on("navigate", (url) => asked.push(url) > 0);
        page.on("navigationStart", () => asked.push("start"));
        await page.load(site.url("/redirect?inside"));
        assert.deepEqual(asked, [site.url("/?inside")]);
        assert.equal(page.url(), site.url("/?signed-out"));
        assert.equal(requestFor(site, "/?inside"), undefined);
      });

      test("never opens a window, and tells of the wish", async (t) => {
        const page = await openPage(t, "/?opener");
        const wish = new Promise((resolve) => page.on("newWindow", resolve));
        assert.equal(await run(page, `window.open("/?popup"); 1`), 1);
        assert.deepEqual(await wish, { url: site.url("/?popup"), background: false });
        await page.load(site.url("/?later"));
        assert.equal(requestFor(site, "/?popup"), undefined);
      });

      test("sees the colour scheme that the desktop has chosen", async (t) => {
        const page = await openPage(t, "/?colours");
        t.after(() => runtime.setThemeSource("system"));
        for (const source of ["dark", "light"] as const) {
          runtime.setThemeSource(source);
          assert.equal(await run(page, `matchMedia("(prefers-color-scheme: ${source})").matches`), true);
        }
      });

      test("has a permission where the policy allows it, and none without a policy", async (t) => {
        const state = (page: Page) =>
          run(
            page,
            `Promise.all(["geolocation", "notifications"].map((name) => navigator.permissions.query({ name })))
               .then((all) => all.map(({ state }) => state === "granted"))`,
          );
        const partition = runtime.partition(`persist:quillmoor-server-${"1".repeat(64)}`);
        const page = await openPage(t, "/?permissions", { partition });
        assert.deepEqual(await state(page), [false, false]);
        const check = ({ permission }: { permission: string }) => permission === "geolocation";
        partition.setPermissions({ check, request: check });
        await page.load(site.url("/?permissions"));
        assert.deepEqual(await state(page), [true, false]);
      });
    });

    describe("a window", () => {
      test("asks before the close button closes it, and says once that it is gone", async (t) => {
        const page = await openPage(t, "/?close");
        const window = page.window!;
        let prevented = true;
        let asked = 0;
        let gone = 0;
        window.on("closed", () => gone++);
        window.on("closeRequest", () => {
          asked++;
          return prevented;
        });
        const once = told((done) => window.on("closeRequest", () => Boolean(done())));
        await run(page, "0");
        void page.debugger.send("Page.close").catch(() => {});
        await once;
        assert.equal(await run(page, "1 + 1"), 2);
        assert.deepEqual([window.destroyed, gone], [false, 0]);

        prevented = false;
        const closed = told((done) => window.on("closed", done));
        void page.debugger.send("Page.close").catch(() => {});
        await closed;
        assert.deepEqual([window.destroyed, page.destroyed, asked, gone], [true, true, 2, 1]);
      });

      test("is destroyed without a question, at once for who asks it, and its page with it", async (t) => {
        const page = await openPage(t, "/?destroy");
        const window = page.window!;
        let asked = false;
        window.on("closeRequest", () => (asked = true));
        const gone = Promise.all([
          told((done) => window.on("closed", done)),
          told((done) => page.on("destroyed", done)),
        ]);
        window.destroy();
        assert.equal(window.destroyed, true);
        await gone;
        assert.equal(page.destroyed, true);
        assert.equal(asked, false);
        page.send("nobody", 1);
        await assert.rejects(page.load(site.url("/?never")));
      });

      test("is hidden, shown and maximised", async (t) => {
        const window = (await openPage(t, "/?look")).window!;
        const settled = (condition: () => boolean) =>
          until(condition, (check) => {
            const offs = [window.on("lookChange", check), window.on("maximizedChange", check)];
            return () => offs.forEach((off) => void off());
          });
        await settled(() => window.visible);
        window.hide();
        await settled(() => !window.visible && !window.focused);
        window.show();
        await settled(() => window.visible && !window.minimized);
        const { width, height } = window.normalBounds();
        assert.ok(width > 0 && height > 0);
        window.maximize();
        await settled(() => window.maximized);
        assert.deepEqual({ ...window.normalBounds(), x: 0, y: 0 }, { x: 0, y: 0, width, height });
      });

      test("takes an open question and an open menu with its document", async (t) => {
        const page = await openPage(t, "/?question");
        const question = {
          kind: "question" as const,
          message: "Go on?",
          buttons: ["Yes", "No"],
          defaultButton: 0,
          cancelButton: 1,
          checkbox: "Remember",
        };
        const answer = runtime.ask(question, page.window!);
        const menu = page.window!.popUpMenu([{ label: "Copy", enabled: true }], { x: 5, y: 5 });
        menu.close();
        assert.equal(await menu.chosen, null);
        await page.load(site.url("/?question-gone"));
        assert.deepEqual(await answer, { response: 1, checkboxChecked: false });
      });
    });

    describe("a partition", () => {
      const names = ["0", "1"].map((digit) => `persist:quillmoor-server-${digit.repeat(64)}`);

      test("has a place of its own for each name, and refuses names of others", () => {
        const paths = [runtime.partition(), ...names.map((name) => runtime.partition(name))].map(
          ({ storagePath }) => storagePath,
        );
        assert.equal(new Set(paths).size, 3);
        assert.ok(paths.every((path) => path.startsWith(profile)));
        assert.equal(runtime.partition(names[0]!).storagePath, paths[1]);
        for (const name of ["", "other", "persist:quillmoor-browser:browser-../x", "persist:quillmoor-server-1"]) {
          assert.throws(() => runtime.partition(name));
        }
      });

      test("gives its cookies to its own pages and requests, and to nobody else's", async (t) => {
        const partition = runtime.partition(names[0]!);
        const cookie = { url: site.url("/"), httpOnly: true, sameSite: "strict" as const };
        await partition.setCookie({ ...cookie, name: "b", value: "2" });
        await partition.setCookie({ ...cookie, name: "a", value: "1" });
        assert.deepEqual(await partition.cookies(site.url("/deep/path")), [
          { name: "a", value: "1" },
          { name: "b", value: "2" },
        ]);
        const page = await openPage(t, "/?with-cookies", { partition });
        assert.equal(await run(page, "document.cookie"), "");
        assert.deepEqual(cookiesOf(requestFor(site, "/?with-cookies")), ["a=1", "b=2"]);
        await openPage(t, "/?other-partition");
        assert.equal(cookiesOf(requestFor(site, "/?other-partition")), undefined);

        const options = { headers: { "x-test": "1" }, signal: new AbortController().signal };
        const response = await partition.fetch(site.url("/redirect?inside-fetch"), options);
        assert.equal(response.status, 302);
        assert.equal(requestFor(site, "/?inside-fetch"), undefined);
        assert.deepEqual(cookiesOf(requestFor(site, "/redirect?inside-fetch")), ["a=1", "b=2"]);

        const changed = told((done) => partition.onCookieChange(done));
        await (await partition.fetch(site.url("/set-cookie?c=3"), options)).text();
        await changed;
        assert.equal((await partition.cookies(site.url("/"))).length, 3);
        await partition.clear();
        assert.deepEqual(await partition.cookies(site.url("/")), []);
      });
    });

    describe("a guest", () => {
      const partition = "persist:quillmoor-browser:browser-1";
      const show = (page: Page, src: string) =>
        run(
          page,
          `{ globalThis.guest = document.createElement("quillmoor-guest");
             guest.setAttribute("style", "display: block; width: 300px; height: 200px");
             guest.setAttribute("partition", "${partition}");
             guest.setAttribute("src", "${src}");
             document.body.append(guest); } 0`,
        );
      const attached = (page: Page) => new Promise<Page>((resolve) => page.on("guestAttached", resolve));

      test("is a page of its own that the desktop knows before it loads, until its element goes", async (t) => {
        const page = await openPage(t, "/?owner");
        const early: string[] = [];
        page.on("guestAttached", (guest) => {
          early.push(guest.url());
          guest.on("loaded", () => early.push("loaded"));
        });
        const arrived = attached(page);
        await show(page, site.url("/?guest"));
        const guest = await arrived;
        const arrivals = (path: string) =>
          until(
            () => guest.url() === site.url(path) && !guest.loading,
            (check) => guest.on("loaded", check),
          );
        await arrivals("/?guest");
        assert.deepEqual(early.slice(0, 2), ["about:blank", "loaded"]);
        assert.notEqual(guest.id, page.id);
        assert.equal(guest.window, null);
        assert.equal(guest.partition.storagePath, runtime.partition(partition).storagePath);
        assert.equal(await run(guest, "typeof desktop"), "undefined");
        assert.equal(await run(page, `guest.getAttribute("guest-id")`), String(guest.id));

        await run(guest, `location.href = "/?guest-2"; 0`);
        await arrivals("/?guest-2");
        for (const [event, path] of [
          ["guest-back", "/?guest"],
          ["guest-forward", "/?guest-2"],
        ]) {
          await run(page, `guest.dispatchEvent(new Event("${event}"))`);
          await arrivals(path!);
        }

        const refused = new Promise<string>((resolve) => {
          guest.on("navigate", (url) => {
            resolve(url);
            return true;
          });
        });
        await run(page, `guest.setAttribute("src", "${site.url("/?new-src")}")`);
        assert.equal(await refused, site.url("/?new-src"));
        const gone = told((done) => guest.on("destroyed", done));
        await run(page, "guest.remove()");
        await gone;
        assert.equal(requestFor(site, "/?new-src"), undefined);
      });

      test("doesn't come to be when the desktop refuses it, or when it names no partition", async (t) => {
        const page = await openPage(t, "/?refusing");
        await run(page, `document.body.append(document.createElement("quillmoor-guest")); 0`);
        page.on("guestRequest", ({ src }) => src === "file:///etc/passwd");
        const arrived = attached(page);
        await show(page, "file:///etc/passwd");
        await show(page, site.url("/?allowed"));
        await arrived;
        assert.equal(await run(page, `guest.getAttribute("src")`), site.url("/?allowed"));
      });
    });

    describe("a debugger", () => {
      test("fails what was under way when the renderer is gone, and the page can be loaded again", async (t) => {
        const page = await openPage(t, "/?crash");
        const gone = told((done) => page.on("rendererGone", done));
        await run(page, "0");
        await assert.rejects(page.debugger.send("Page.crash"));
        await gone;
        assert.equal(page.destroyed, false);
        await page.load(site.url("/?recovered"));
        assert.equal(await run(page, "location.search"), "?recovered");
      });

      test("fails with the protocol's message, and leaves no command unanswered when its page goes", async (t) => {
        const page = await openPage(t, "/?debugger");
        await assert.rejects(page.debugger.send("Runtime.evaluate", { expression: "1" }));
        page.debugger.attach("1.3");
        assert.equal(page.debugger.attached, true);
        assert.equal(await run(page, "6 * 7"), 42);
        const open = page.debugger.send("Runtime.evaluate", {
          expression: "new Promise(() => {})",
          awaitPromise: true,
        });
        const failed = assert.rejects(open);
        const detached = told((done) => page.debugger.on("detached", done));
        page.window!.destroy();
        await Promise.all([failed, detached]);
        assert.equal(page.debugger.attached, false);
      });
    });

    test("the system has a screen and languages", async () => {
      const [primary] = await runtime.workAreas();
      assert.ok(primary !== undefined && primary.width > 0 && primary.height > 0);
      assert.ok(runtime.preferredLanguages().every((language) => /^[a-z]{2,3}\b/.test(language)));
    });
  });
}

/** Runs a script of the page's own, as after a click, and gives its value. */
async function run(page: Page, expression: string): Promise<unknown> {
  if (!page.debugger.attached) page.debugger.attach("1.3");
  const options = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
  const reply = (await page.debugger.send("Runtime.evaluate", options)) as {
    result: { value?: unknown };
    exceptionDetails?: { text: string; exception?: { description?: string } };
  };
  const failure = reply.exceptionDetails;
  if (failure !== undefined) throw new Error(failure.exception?.description ?? failure.text);
  return reply.result.value;
}

/** Done once the listener that `subscribe` sets has been called. */
function told(subscribe: (done: () => void) => Off): Promise<void> {
  return new Promise((resolve) => {
    const off = subscribe(() => {
      resolve();
      queueMicrotask(() => off());
    });
  });
}

/** Done when the condition holds, which is looked at now and on each call of `check`. */
function until(condition: () => boolean, subscribe: (check: () => void) => Off): Promise<void> {
  if (condition()) return Promise.resolve();
  return new Promise((resolve) => {
    const off = subscribe(() => {
      if (!condition()) return;
      resolve();
      queueMicrotask(() => off());
    });
  });
}

/** A page for each query, so that every test has addresses of its own. */
const PAGES: Record<string, string | RequestListener> = {
  "/": "<!doctype html><title>Page</title><body></body>",
  "/redirect": (request, response) => {
    response.writeHead(302, { location: `/${queryOf(request)}` }).end();
  },
  "/set-cookie": (request, response) => {
    response.writeHead(200, { "set-cookie": `${queryOf(request).slice(1)}; Path=/; HttpOnly` }).end();
  },
};

function queryOf(request: IncomingMessage): string {
  return new URL(request.url!, "http://localhost").search;
}

/** The last request for the path; none when nobody has asked for it. */
function requestFor(site: PageServer, path: string): IncomingMessage | undefined {
  return site.requests.findLast(({ url }) => url === path);
}

function cookiesOf(request: IncomingMessage | undefined): string[] | undefined {
  return request?.headers.cookie?.split("; ").toSorted();
}
