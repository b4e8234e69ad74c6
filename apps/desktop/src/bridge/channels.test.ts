import assert from "node:assert/strict";
import { test } from "node:test";
import type { Bridge, Caller, Port } from "@quillmoor/desktop-runtime/contract/bridge";
import type { Page } from "@quillmoor/desktop-runtime/contract/page";
import { DESKTOP_BRIDGE } from "./channels.ts";
import { refusal, register } from "./register.ts";

/**
 * The guards compare pages by identity, so an empty object is enough, and a second one is another
 * page.
 */
const page = {} as Page;
const workbench: Caller = { page, mainFrame: true, frameUrl: "http://127.0.0.1:4000/" };
/**
 * Each stranger differs from the workbench in one thing. The last origin begins with the whole
 * text of the right one, 4000 against 40000, so comparing prefixes would let it in.
 */
const strangers: Record<string, Caller> = {
  "another page": { ...workbench, page: {} as Page },
  "a frame inside the page": { ...workbench, mainFrame: false },
  "the page on another origin": { ...workbench, frameUrl: "http://127.0.0.1:40000/" },
};

/** A desktop whose bridge answers as the named caller would be answered. */
function desktop() {
  const channels = new Map<string, (caller: Caller, ...args: never[]) => unknown>();
  // One function serves for `handle`, `receive` and `answer`, since a test only needs the wrapped
  // handler that each is given.
  const add = (channel: string, handler: (caller: Caller, ...args: never[]) => unknown) => {
    channels.set(channel, handler);
    return () => {};
  };
  return {
    mainPage: page as Page | null,
    rendererOrigin: "http://127.0.0.1:4000" as string | null,
    runtime: { bridge: { handle: add, receive: add, answer: add } as Bridge },
    call: (channel: string, caller: Caller, ...args: unknown[]) =>
      channels.get(channel)?.(caller, ...(args as never[])),
  };
}

function port() {
  const closed = { count: 0 };
  return { closed, port: { close: () => closed.count++ } as unknown as Port };
}

test("a request reaches its handler from the workbench page alone", () => {
  const state = desktop();
  register(state, "quillmoor:ui-preference-load", (_caller, key) => `value of ${key}`);
  assert.equal(state.call("quillmoor:ui-preference-load", workbench, "theme"), "value of theme");
  for (const [who, caller] of Object.entries(strangers)) {
    assert.throws(() => state.call("quillmoor:ui-preference-load", caller, "theme"), /^Error: Untrusted UI pref/, who);
  }
  // Without an origin there is nothing to match, so even the workbench page is refused.
  state.rendererOrigin = null;
  assert.throws(
    () => state.call("quillmoor:ui-preference-load", workbench, "theme"),
    refusal("quillmoor:ui-preference-load"),
  );
});

test("some channels ask only for the main page, and automation answers instead of refusing", () => {
  const state = desktop();
  register(state, "quillmoor:connector-configuration-load", () => "loaded");
  register(state, "quillmoor:browser-automation-connect", () => "connected");
  // The frame belongs to the main page, which is all that the connector channel asks. The
  // automation channel also wants the main frame, and answers with its error object.
  const frame = strangers["a frame inside the page"] as Caller;
  assert.equal(state.call("quillmoor:connector-configuration-load", frame), "loaded");
  assert.deepEqual(state.call("quillmoor:browser-automation-connect", frame, 1), {
    ok: false,
    error: {
      code: "INVALID_CALLER",
      message: "Invalid browser automation caller",
      retryable: false,
      outcome: "not-dispatched",
    },
  });
});

test("a question of a stranger is answered with no, and its message is ignored", () => {
  const state = desktop();
  const seen: unknown[] = [];
  register(state, "quillmoor:window-focused", () => true);
  register(state, "quillmoor:set-window-appearance", (_caller, value) => seen.push(value));
  const stranger = strangers["another page"] as Caller;
  assert.equal(state.call("quillmoor:window-focused", workbench), true);
  assert.equal(state.call("quillmoor:window-focused", stranger), false);
  state.call("quillmoor:set-window-appearance", workbench, "light", []);
  // The handler isn't reached and nothing is thrown, so only "light" is recorded.
  state.call("quillmoor:set-window-appearance", stranger, "dark", []);
  assert.deepEqual(seen, ["light"]);
});

test("a port is handed over with a valid message, and only a refused server port is closed", () => {
  const state = desktop();
  const taken: unknown[] = [];
  register(state, "quillmoor:connect-app-host", ({ rendererId }) => taken.push(rendererId));
  register(state, "quillmoor:connect-desktop-server", ({ origin }) => taken.push(origin));
  const host = { type: "quillmoor:connect-app-host", protocolVersion: 2, rendererId: "page" };
  const server = { type: "quillmoor:connect-desktop-server", origin: "https://a.example", accountKey: "0".repeat(64) };
  // Valid messages with one port each reach their handlers, which record one value apiece.
  for (const message of [host, server]) state.call(message.type, workbench, message, [port().port]);
  assert.deepEqual(taken, ["page", "https://a.example"]);

  // Two ports make a hand-off invalid. The host's refusal closes neither, and the server's closes
  // both, so each count is one.
  const [first, second] = [port(), port()];
  for (const message of [host, server]) state.call(message.type, workbench, message, [first.port, second.port]);
  // The key is refused for its form, which closes the first port a second time. The counts end at
  // two and one, and no handler has run again.
  state.call(server.type, workbench, { ...server, accountKey: "short" }, [first.port]);
  assert.deepEqual([taken.length, first.closed.count, second.closed.count], [2, 2, 1]);
});

test("events reach a page's listener in the form that it expects", () => {
  const { navigation, relay, onTrackpadRotate, onWindowFullscreenChanged, connectorConfiguration } = DESKTOP_BRIDGE;
  assert.deepEqual(navigation.onOpenSettings.receive("updates"), ["updates"]);
  // Null means that the listener isn't called at all, while the empty list further down means a
  // call without arguments.
  assert.equal(navigation.onOpenSettings.receive(""), null);
  assert.equal(relay.onPairUrl.receive(7), null);
  assert.equal(onTrackpadRotate.receive(Number.NaN), null);
  assert.deepEqual(onWindowFullscreenChanged.receive({ isFullScreen: true }), [true]);
  assert.deepEqual(connectorConfiguration.subscribe.receive("ignored"), []);
});
