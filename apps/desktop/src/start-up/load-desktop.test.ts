import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { Caller } from "@quillmoor/desktop-runtime/contract/bridge";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import type { Request } from "../bridge/channel-kinds.ts";
import { DESKTOP_BRIDGE, PORT_HAND_OFFS } from "../bridge/channels.ts";
import { PRODUCTION } from "../product/identity.ts";
import { loadProfile } from "../testing/load-profile.ts";
import { startDesktopUpdates } from "../updates/desktop-updates.ts";
import { loadDesktop } from "./load-desktop.ts";
import { PROFILE_STEPS } from "./open-profile.ts";
import { claimProfile } from "./start-up.ts";

const program = { product: PRODUCTION, resourcesDirectory: "/nowhere", args: [] };

const ENTRIES = Object.values(DESKTOP_BRIDGE).flatMap((member): { kind: string; channel: string }[] =>
  "channel" in member ? [member] : Object.values(member),
);
const REQUESTS = ENTRIES.filter((entry): entry is Request => entry.kind === "request");
const QUESTIONS = ENTRIES.filter(({ kind }) => kind === "question");

test("before any page is there, every request and question has its handler, which trusts nobody", async () => {
  const runtime = new FakeRuntime();
  loadDesktop(runtime, program);
  const caller: Caller = { page: await runtime.openPage(), mainFrame: true, frameUrl: "http://127.0.0.1:4000/" };
  for (const { channel, refusal } of REQUESTS) {
    const answer = await runtime.bridge.invoke(caller, channel, []).catch((error: Error) => error.message);
    assert.deepEqual(answer, refusal, channel);
  }
  for (const { channel } of QUESTIONS) assert.equal(runtime.bridge.ask(caller, channel), false, channel);
});

test("the variables for work on the source tree mean nothing to a packaged desktop", (context) => {
  const name = "QUILLMOOR_DEV_RENDERER_ORIGIN";
  context.after(() => delete process.env[name]);
  const originOf = (value: string, packaged?: boolean) => {
    process.env[name] = value;
    return loadDesktop(new FakeRuntime(), { ...program, ...(packaged && { packaged }) }).devRendererOrigin;
  };
  assert.equal(originOf(" http://127.0.0.1:5173 "), "http://127.0.0.1:5173");
  assert.equal(originOf("http://127.0.0.1:5173", true), null);
  for (const other of ["http://localhost:5173", "http://127.0.0.1:5173/page", "https://127.0.0.1:5173"]) {
    assert.equal(originOf(other), null, other);
  }
});

/** The desktop with its profile open, and the workbench page calling. */
async function openProfile(context: TestContext) {
  const { desktop, runtime } = loadProfile(context);
  await claimProfile(desktop);
  for (const step of PROFILE_STEPS) await step(desktop);
  await startDesktopUpdates(desktop);
  desktop.rendererOrigin = "http://127.0.0.1:4000";
  const page = await runtime.openPage(`${desktop.rendererOrigin}/`);
  desktop.mainPage = page;
  const caller: Caller = { page, mainFrame: true, frameUrl: page.url() };
  return { runtime, caller };
}

function strangeValues(): Record<string, unknown> {
  const cycle: unknown[] = [];
  cycle.push(cycle);
  let [nested, doubled]: unknown[][] = [[], []];
  for (let level = 0; level < 1500; level++) nested = [nested];
  for (let level = 0; level < 40; level++) doubled = [doubled, doubled];
  return {
    nothing: undefined,
    null: null,
    "an empty text": "",
    "a long text": "x".repeat(2 ** 20),
    "the name of a prototype": "__proto__",
    "no number": Number.NaN,
    "a large number": Number.MAX_VALUE,
    "a big integer": 1n,
    "an empty record": {},
    "a record with a prototype's name": JSON.parse('{ "__proto__": { "polluted": 1 }, "constructor": 1 }'),
    "a map": new Map([["type", "install"]]),
    "a cycle": cycle,
    "lists in lists": nested,
    "lists that hold one another twice": doubled,
  };
}

/** What goes before a strange value, so that it gets past the first checks. */
const KNOWN_ARGUMENTS: Partial<Record<string, unknown[]>> = {
  "quillmoor:ui-preference-compare-and-set": ["locale.override", 0],
  "quillmoor:extension-data-commit": ["scope", 0, 1],
  "quillmoor:connector-configuration-save": [0],
  "quillmoor:client-resource-commit": [{ namespace: "a", name: "composer-draft", id: "b", authority: "local" }, 0],
  "quillmoor:client-resource-list-local": ["a"],
  "quillmoor:sqlite-debug-rows": ["thread-catalog"],
  "quillmoor:relay-invoke": ["open-hub-origin"],
  "quillmoor:speech-start": ["capture"],
  "quillmoor:browser-state-write": ["quillmoor.browser-tabs.v1"],
};

const strangeCalls = REQUESTS.flatMap(({ channel, parameters }) =>
  [[], KNOWN_ARGUMENTS[channel] ?? []].flatMap((known) =>
    Object.entries(strangeValues()).map(([what, value]) => ({
      channel,
      what,
      args: parameters.map((_, index) => (index < known.length ? known[index] : value)),
    })),
  ),
);

test("a request with strange arguments fails as one that was foreseen", async (context) => {
  const { runtime, caller } = await openProfile(context);
  for (const { channel, what, args } of strangeCalls) {
    const failure = await runtime.bridge.invoke(caller, channel, args).then(
      () => "",
      (error: Error) => error.message,
    );
    // As the engine speaks of a mistake in the program.
    assert.doesNotMatch(failure, /propert|function|undefined|iterable|stack|convert/, `${channel} with ${what}`);
  }
  assert.equal("polluted" in {}, false);
});

test("a strange message is passed over", async (context) => {
  const { runtime, caller } = await openProfile(context);
  // What a receiver throws would end the desktop.
  for (const { channel } of [DESKTOP_BRIDGE.setWindowAppearance, ...PORT_HAND_OFFS]) {
    for (const value of Object.values(strangeValues())) runtime.bridge.post(caller, channel, value, []);
  }
  assert.equal(runtime.themeSource, "system");
});
