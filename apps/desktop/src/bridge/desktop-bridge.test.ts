/*
 * Checks the page's global `quillmoorDesktop` from the page's side: a workbench is opened, a test
 * gives `register` a handler for a channel, and the page calls the member or gets the event that
 * belongs to it. What crosses to the desktop arrives later, so tests that collect it wait for a
 * `setImmediate` turn before they look. The last test needs no workbench and calls
 * `composeDesktopBridge` directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openWorkbench } from "../testing/open-workbench.ts";
import { composeDesktopBridge } from "./desktop-bridge.ts";
import { register } from "./register.ts";

// biome-ignore lint/suspicious/noExplicitAny: The page's scripts aren't typed.
type QuillmoorDesktop = any;

test("the page finds one global, which no script can change", async (context) => {
  const { runtime, page } = await openWorkbench(context);
  const bridge = page.global<QuillmoorDesktop>("quillmoorDesktop");
  assert.deepEqual(
    [bridge.kind, bridge.platform, bridge.versions, "speech" in bridge],
    ["quillmoor-shell", "linux", { "quillmoor-shell": runtime.version }, false],
  );
  for (const record of [bridge, bridge.servers, bridge.versions]) assert.ok(Object.isFrozen(record));
  // Assigning to an unwritable property throws only in strict code. Without the directive the
  // script would fail silently and this assertion would not hold.
  assert.throws(() => page.run("'use strict'; quillmoorDesktop = {}"), TypeError);

  const mac = await openWorkbench(context, { platform: "darwin" });
  assert.equal(typeof mac.page.global<QuillmoorDesktop>("quillmoorDesktop").speech.start, "function");
});

test("members ask the desktop, and hand its answers and failures back", async (context) => {
  const { desktop, page } = await openWorkbench(context);
  const bridge = page.global<QuillmoorDesktop>("quillmoorDesktop");
  register(desktop, "quillmoor:sqlite-debug-rows", (_caller, ...args) => args);
  register(desktop, "quillmoor:get-window-fullscreen", () => true);
  // The handler throws on purpose: the page's call below still returns undefined at once, without
  // a rejection.
  register(desktop, "quillmoor:remote-browser-menu-cancel", () => {
    throw new Error("No menu");
  });
  assert.deepEqual(await bridge.sqliteDebug.rows("a", "b", 0, 10), ["a", "b", 0, 10]);
  assert.equal(bridge.getWindowFullscreen(), true);
  assert.equal(bridge.remoteBrowserMenu.cancel("menu"), undefined);
  // With no origin to compare with, the channel's guard turns the page away, and the request that
  // was answered above now rejects with the refusal's text.
  desktop.rendererOrigin = null;
  await assert.rejects(bridge.sqliteDebug.rows("a", "b", 0, 10), { message: "Untrusted SQLite debug caller" });
});

test("a subscription ends alone, and a settings section is acknowledged before it is shown", async (context) => {
  const { desktop, page } = await openWorkbench(context);
  const { navigation } = page.global<QuillmoorDesktop>("quillmoorDesktop");
  const seen: string[] = [];
  register(desktop, "quillmoor:ack-open-settings", () => seen.push("acknowledged"));
  const off = navigation.onOpenSettings((section: string) => seen.push(`first ${section}`));
  page.send("quillmoor:open-settings", "");
  page.send("quillmoor:open-settings", "updates");
  await new Promise(setImmediate);
  // Two sends leave two entries, as the first value is neither acknowledged nor handed to the
  // listener. The entries are sorted because the acknowledgement crosses to the desktop while the
  // listener runs in the page, so their order here says nothing about which was sent first.
  assert.deepEqual(seen.sort(), ["acknowledged", "first updates"]);
  navigation.onOpenSettings((section: string) => seen.push(`second ${section}`));
  // Ended only after the second listener was added, to show that the second one stays. One
  // acknowledgement follows, since each subscription posts its own.
  off();
  page.send("quillmoor:open-settings", "machines");
  await new Promise(setImmediate);
  assert.deepEqual(seen.slice(2).sort(), ["acknowledged", "second machines"]);
});

test("a port for the desktop leaves the page with a valid message of its own window alone", async (context) => {
  const { desktop, page } = await openWorkbench(context);
  const taken: string[] = [];
  register(desktop, "quillmoor:connect-app-host", ({ rendererId }) => taken.push(rendererId));
  const message = { type: "quillmoor:connect-app-host", protocolVersion: 2, rendererId: "page" };
  // Each message up to the last breaks one condition: the protocol version, the source, the origin
  // or the number of ports. The events are made by hand because a real `postMessage` sets source
  // and origin itself.
  page.sendPort({ ...message, protocolVersion: 1 });
  page.run(`{
    const message = ${JSON.stringify({ ...message, rendererId: "stranger" })};
    const posted = (source, origin, ports) => dispatchEvent(Object.assign(new Event("message"), { data: message, source, origin, ports }));
    const { port1, port2 } = new MessageChannel();
    posted({}, location.origin, [port1]);
    posted(window, "https://elsewhere.example", [port1]);
    posted(window, location.origin, [port1, port2]);
  }`);
  page.sendPort(message);
  await new Promise(setImmediate);
  assert.deepEqual(taken, ["page"]);
});

test("a product extension adds members and replaces none", () => {
  assert.deepEqual(composeDesktopBridge({ kind: "a" }, { product: 1 }), { kind: "a", product: 1 });
  assert.throws(() => composeDesktopBridge({ servers: {} }, { servers: {} }), {
    message: "Desktop product cannot replace a core bridge",
  });
});
