import assert from "node:assert/strict";
import { execFile, execFileSync, spawn, spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, describe, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import type { Page } from "../../contract/page.ts";
import type { Question } from "../../contract/runtime.ts";
import type { AppWindow } from "../../contract/window.ts";
import { openDesktopRuntime } from "../../open.ts";
import { contractSuite } from "../../testing/contract-suite.ts";
import { type PageServer, servePages } from "../../testing/serve-pages.ts";
import { missingForWindows, openDisplay } from "../display.fixture.ts";
import { EngineHost } from "../engine/engine-host.ts";
import { EngineProfile } from "../engine/engine-profile.ts";
import { EnginePartition } from "../engine/partition.ts";
import { painted } from "../guest/guest.fixture.ts";
import type { EnginePage } from "../page/page.ts";
import { becomes, click, enginesIn, realRuntime, run } from "../real-runtime.fixture.ts";

const QUESTION: Question = {
  kind: "question",
  message: "Quit?",
  buttons: ["Quit", "Stay"],
  defaultButton: 0,
  cancelButton: 1,
};

const missing = missingForWindows();

if (missing !== null) test("real windows", { skip: missing });
else {
  contractSuite("real windows", async () => {
    const closeDisplay = await openDisplay();
    const runtime = await openDesktopRuntime("quillmoor-test");
    return { runtime, end: () => runtime.close().finally(closeDisplay) };
  });
  describe("a person at a window", testPerson);
}

function testPerson(): void {
  let closeDisplay = () => {};
  let engine = "";
  const programs = mkdtempSync(join(tmpdir(), "quillmoor-programs-"));
  const real = realRuntime(async () => {
    closeDisplay = await openDisplay();
    // The engine with a microphone that always hums.
    engine = execFileSync("which", ["chromium"], { encoding: "utf8" }).trim();
    const start = `#!/bin/sh\nexec "${engine}" --use-fake-device-for-media-stream "$@"\n`;
    writeFileSync(join(programs, "chromium"), start, { mode: 0o755 });
    process.env.PATH = `${programs}:${process.env.PATH}`;
  });
  let site: PageServer;

  before(async () => {
    site = await servePages({
      "/": "<!doctype html><title>Inbox</title>",
      "/component": `<!doctype html><body style="margin: 0"><script>
          const frame = Object.assign(document.createElement("iframe"), { src: "/list", style: "border: 0" });
          document.body.append(frame);
          // That begins its window, which "/list" takes over.
          frame.contentWindow.isKept = true;
        </script>`,
      "/list": `<!doctype html><body style="margin: 0"><select id="list"><option>one<option>two</select>`,
      "/sign-in": (_request, response) => response.setHeader("set-cookie", "session=1").end("signed in"),
      "/private": (_request, response) => response.writeHead(401, { "www-authenticate": "Basic" }).end("Who are you?"),
    });
  });
  after(async () => {
    closeDisplay();
    rmSync(programs, { recursive: true });
    await site.close();
  });

  const xdotool = (...words: string[]) => execFileSync("xdotool", words, { encoding: "utf8" }).trim();
  const change = (window: AppWindow, event: "lookChange" | "boundsChange", fits: () => boolean) =>
    new Promise<void>((resolve) => {
      const off = window.on(event, () => {
        if (!fits()) return;
        off();
        resolve();
      });
    });

  test("can't go back to the empty page with which it began", async (t) => {
    const page = await real.openPage(t, site.url("/"));
    await becomes(page, "history.length === 1");
  });

  test("is still signed in in a tab after a restart, where no page opens by itself", async (t) => {
    const directory = join(real.profile, "tab");
    const opened: string[] = [];
    for (const path of ["/sign-in", "/"]) {
      // Each knows nothing of the one before it.
      const tabs = new EngineHost({ directory, name: "test", screen: "unseen", portBoundCookies: false });
      const partition = new EnginePartition(new EngineProfile(tabs, "browser-1"));
      const { browser } = await partition.engine();
      browser.on("Target.targetCreated", ({ targetInfo }) => opened.push(targetInfo.url));
      const page = await real.openPage(t, site.url(path), { partition });
      assert.equal(await run(page, "document.cookie"), "session=1");
      await partition.end();
    }
    assert.deepEqual(
      opened.filter((url) => url.startsWith(site.url("/"))),
      [],
    );
  });

  test("sees its title, keeps it from getting too small, and closes it if the desktop agrees", async (t) => {
    const { window } = await real.openPage(t, site.url("/"), {
      title: "Quillmoor",
      titleFor: (title) => (title.endsWith("[branch]") ? title : `${title} [branch]`),
      bounds: { width: 600, height: 500 },
      minimumSize: { width: 352, height: 400 },
    });
    assert.ok(window !== null);
    // No window is active yet when the window manager is slow.
    const activeTitle = () => spawnSync("xdotool", ["getactivewindow", "getwindowname"], { encoding: "utf8" }).stdout;
    while (activeTitle().trim() !== "Inbox [branch]") await run(window.page, "0");

    const grown = change(window, "boundsChange", () => window.normalBounds().width >= 352);
    xdotool("getactivewindow", "windowsize", "200", "200");
    await grown;

    let agrees = false;
    const press = () => {
      const asked = new Promise<void>((resolve) => {
        const off = window.on("closeRequest", () => {
          off();
          resolve();
          return !agrees;
        });
      });
      xdotool("key", "alt+F4");
      return asked;
    };
    await press();
    assert.equal(await run(window.page, "1 + 1"), 2);
    agrees = true;
    const closed = new Promise<void>((resolve) => window.on("closed", resolve));
    await press();
    await closed;
  });

  test("has its dialogs where its window is, also when Quillmoor was launched at another screen", async (t) => {
    const { window } = await real.openPage(t, site.url("/"));
    const kept = { ...process.env };
    t.after(() => Object.assign(process.env, kept));
    const launch = fileURLToPath(new URL("../../linux/profile-holder.fixture.ts", import.meta.url));
    const screenAfterLaunch = async () => {
      const env = { ...kept, DISPLAY: ":another" };
      await promisify(execFile)(process.execPath, [launch, real.profile, join(real.profile, "desktop.sock")], { env });
      return process.env.DISPLAY;
    };
    assert.equal(await screenAfterLaunch(), kept.DISPLAY);
    const closed = new Promise<void>((resolve) => window!.on("closed", resolve));
    window!.destroy();
    await closed;
    assert.equal(await screenAfterLaunch(), ":another");
  });

  for (const [when, isCalled] of [
    ["", false],
    [" when another window was just called", true],
  ] as const) {
    test(`answers a question that has a window of its own${when}, and nobody else does`, async (t) => {
      const { window } = await real.openPage(t, site.url("/"));
      if (isCalled) window!.show();
      const answered = real.runtime.ask(QUESTION);
      while ((await Promise.race([answered, pause(100)])) === undefined) xdotool("key", "Return");
      assert.deepEqual(await answered, { response: 0, checkboxChecked: false });
    });
  }

  test("gives one window the focus, and the other loses it", async (t) => {
    const first = (await real.openPage(t, site.url("/"))).window!;
    if (!first.focused) await change(first, "lookChange", () => first.focused);
    const blurred = new Promise<void>((resolve) => real.runtime.on("windowBlur", resolve));
    await real.openPage(t, site.url("/"));
    await blurred;
    assert.equal(first.focused, false);
  });

  test("gets a window back that was hidden a moment ago", async (t) => {
    const window = (await real.openPage(t, site.url("/"))).window!;
    if (!window.visible) await change(window, "lookChange", () => window.visible);
    const seen: boolean[] = [];
    const back = change(window, "lookChange", () => {
      seen.push(window.visible);
      return seen.includes(false) && window.visible;
    });
    window.hide();
    window.show();
    await back;
  });

  test("writes on in a window that comes back from the taskbar", async (t) => {
    const window = (await real.openPage(t, site.url("/"))).window!;
    if (!window.focused) await change(window, "lookChange", () => window.focused);
    const name = xdotool("getactivewindow");
    const gone = change(window, "lookChange", () => !window.visible);
    xdotool("windowminimize", name);
    await gone;
    const back = change(window, "lookChange", () => window.focused);
    xdotool("windowactivate", name);
    await back;
  });

  test("writes on in a page that has crashed, once it is reloaded", async (t) => {
    const page = await real.openPage(t, site.url("/"));
    await becomes(page, "document.hasFocus()");
    const gone = new Promise<void>((resolve) => page.on("rendererGone", resolve));
    page.debugger.send("Page.crash").catch(() => {});
    await gone;
    const back = new Promise<boolean>((resolve) => page.on("loaded", () => resolve(true)));
    // Chromium's page about the crash has a button "Reload", which has the keys.
    while (!(await Promise.race([back, pause(100)]))) xdotool("key", "Return");
    await becomes(page, "document.hasFocus()");
  });

  test("writes on elsewhere while a window opens that nobody asked for", async (t) => {
    const page = await real.openPage(t, site.url("/"));
    await becomes(page, "document.hasFocus()");
    const other = Promise.withResolvers<Page>();
    await real.runtime.keepFocus(async () => other.resolve(await real.openPage(t, site.url("/"))));
    await becomes(await other.promise, "!document.hasFocus()");
    await becomes(page, "document.hasFocus()");
  });

  test("writes on elsewhere while a site asks something in a window that nobody sees", async (t) => {
    const unseen = (await real.openPage(t, site.url("/"))).window!;
    const gone = change(unseen, "lookChange", () => !unseen.visible);
    unseen.hide();
    await gone;
    const page = await real.openPage(t, site.url("/"));
    await becomes(page, "document.hasFocus()");
    await run(page, `addEventListener("blur", () => { globalThis.wasLeft = true; }); 0`);
    const withdrawn = new AbortController();
    const answered = real.runtime.ask(QUESTION, unseen, withdrawn.signal);
    await becomes(page, "globalThis.wasLeft && document.hasFocus()");
    withdrawn.abort();
    await answered;
  });

  test("hears of no crash when the screen goes", async (t) => {
    const kept = { ...process.env };
    t.after(() => Object.assign(process.env, kept));
    const closeScreen = await openDisplay();
    const partition = real.runtime.partition(`persist:quillmoor-server-${"3".repeat(64)}`);
    const page = await real.openPage(t, site.url("/"), { partition });
    const { process: engine } = await (page as EnginePage).engine;
    closeScreen();
    assert.equal(await engine.hasCrashed(), false);
  });

  test("sees no other window than the one for which the desktop has looked at the screens", async (t) => {
    const seen = () => spawnSync("xdotool", ["search", "--onlyvisible", "--name", "."], { encoding: "utf8" }).stdout;
    while (seen() !== "") await pause(10);
    const partition = real.runtime.partition(`persist:quillmoor-server-${"2".repeat(64)}`);
    await real.runtime.workAreas(partition);
    await real.openPage(t, site.url("/"), { partition });
    assert.equal(seen().trim().split("\n").length, 1);
  });

  test("sees a window that comes with its page only then, and above the one that it belongs to", async (t) => {
    const parent = (await real.openPage(t, site.url("/"))).window!;
    const seen = () => spawnSync("xdotool", ["search", "--onlyvisible", "--name", "."], { encoding: "utf8" }).stdout;
    const before = seen();
    let seenMeanwhile = "";
    const late = await servePages({
      "/": (_request, response) => {
        seenMeanwhile = seen();
        response.end("<!doctype html><body onclick='pressed = true' style='height: 100vh'>Sign in");
      },
    });
    t.after(late.close);
    const options = { bounds: { width: 300, height: 300 }, showWhenLoaded: true, parent };
    const page = await real.openPage(t, late.url("/"), options);
    assert.equal(seenMeanwhile, before);
    await becomes(page, "document.hasFocus()");

    xdotool("mousemove", "250", "250", "click", "1");
    await becomes(parent.page, "document.hasFocus()");
    xdotool("mousemove", "640", "450", "click", "1");
    await becomes(page, "globalThis.pressed");
  });

  async function showGuest(page: Page): Promise<Page> {
    const attached = new Promise<Page>((resolve) => page.on("guestAttached", resolve));
    await run(
      page,
      `document.body.innerHTML = "<quillmoor-guest partition='persist:quillmoor-browser:browser-1'" +
         " style='position: absolute; top: 0; left: 0; width: 300px; height: 300px'></quillmoor-guest>"; 0`,
    );
    return attached;
  }

  test("reads in a tab what a site says that wants a password, and its pages hear of it", async (t) => {
    const guest = await showGuest(await real.openPage(t, site.url("/")));
    await guest.load(site.url("/private"));
    guest.debugger.attach("1.3");
    assert.equal(await run(guest, "document.body.innerText"), "Who are you?");
    assert.equal(await run(guest, `fetch("/private").then(({ status }) => status)`), 401);
  });

  test("sees a list in a frame that a script has made, as workshops for components do", async (t) => {
    const page = await real.openPage(t, site.url("/"));
    const guest = await showGuest(page);
    await guest.load(site.url("/component"));
    guest.debugger.attach("1.3");
    await painted(guest);
    await click(page, 20, 10);
    // The engine draws this one in the page, where it takes its pictures.
    await becomes(guest, `frames[0].getComputedStyle(frames[0].list).appearance === "base-select"`);
  });

  test("works in one window while an agent goes on in the guest of another", async (t) => {
    const page = await real.openPage(t, site.url("/"));
    const guest = await showGuest(page);
    while (!guest.focused) await click(page, 50, 50);
    await real.openPage(t, site.url("/"));
    await becomes(page, "!document.hasFocus()");
    assert.equal(guest.focused, true);
    await run(page, "document.activeElement.blur()");
    page.window?.show();
    while (guest.focused) await run(page, "0");
  });

  test("lets a page hear the microphone only if the desktop allows it", async (t) => {
    const page = await real.openPage(t, site.url("/"));
    const listen = `navigator.mediaDevices.getUserMedia({ audio: true })
      .then((stream) => stream.getAudioTracks().length, ({ name }) => name)`;
    for (const [allowed, heard] of [
      [false, "NotAllowedError"],
      [true, 1],
    ] as const) {
      page.partition.setPermissions({ check: () => false, request: () => allowed });
      assert.equal(await run(page, listen), heard);
    }
  });

  test("finds no engine left by a desktop that was killed while it opened a window", async (t) => {
    const profile = temporaryDirectory(t);
    const gate = join(profile, "gate");
    execFileSync("mkfifo", [gate]);
    const programs = temporaryDirectory(t);
    // Whoever opens the window waits at the gate.
    const start = `#!/bin/sh\ncase "$*" in *--app=*) read -r _ < "${gate}" ;; esac\nexec "${engine}" "$@"\n`;
    writeFileSync(join(programs, "chromium"), start, { mode: 0o755 });
    const program = fileURLToPath(new URL("../engine/killed-desktop.fixture.ts", import.meta.url));
    const desktop = spawn(process.execPath, [program, profile, site.url("/"), "isolated"], {
      env: { ...process.env, PATH: `${programs}:${process.env.PATH}` },
      stdio: "inherit",
    });
    const opened = await open(gate, "w");
    desktop.kill("SIGKILL");
    while (enginesIn(profile).length > 1) await pause(10);
    await opened.close();
    while (enginesIn(profile).length > 0) await pause(10);
  });

  test("leaves no reports of the engine, and nothing in the person's own Chromium", async (t) => {
    const { XDG_CONFIG_HOME = "" } = process.env;
    t.after(() => {
      process.env.XDG_CONFIG_HOME = XDG_CONFIG_HOME;
    });
    const own = temporaryDirectory(t);
    process.env.XDG_CONFIG_HOME = own;
    const partition = real.runtime.partition(`persist:quillmoor-server-${"1".repeat(64)}`) as EnginePartition;
    await real.openPage(t, site.url("/"), { partition });
    await partition.end();
    const left = readdirSync(partition.storagePath).filter((name) => /Metrics$|Reports$/.test(name));
    // The person's input method may write there.
    const written = readdirSync(own).filter((name) => name !== "ibus");
    assert.deepEqual([...left, ...written], []);
  });
}
