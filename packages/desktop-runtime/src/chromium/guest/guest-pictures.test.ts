import assert from "node:assert/strict";
import { test } from "node:test";
import type { Protocol } from "devtools-protocol";
import { Emitter } from "../../emitter.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { EnginePage } from "../page/page.ts";
import { GuestPictures } from "./guest-pictures.ts";

const SCREEN = { width: 1920, height: 1080, devicePixelRatio: 1 };

/** An engine that takes one picture whenever it begins: the next of `pictures`, each with its size, and then the last again. */
function open(...pictures: string[]) {
  const engine = new Emitter<Record<string, (params: object) => void>>();
  const asked: string[] = [];
  let series = 0;
  const send = async (method: string) => {
    asked.push(method);
    if (method === "Emulation.getScreenInfos") return { screenInfos: [] };
    if (method === "Page.startScreencast") {
      if (pictures[0] === "changes process") throw new Error(pictures.shift());
      const [size, data] = (pictures.length > 1 ? pictures.shift() : pictures[0])!.split(" ");
      const [deviceWidth, deviceHeight] = size!.split("x");
      const sessionId = ++series;
      const metadata = { deviceWidth, deviceHeight, monotonicTimestamp: series };
      queueMicrotask(() => engine.emit("Page.screencastFrame", { data, sessionId, metadata }));
    }
    return {};
  };
  const session = Object.assign(engine, { send, parent: { send } }) as unknown as Session;
  const change = (action: (session: Session) => Promise<unknown>) => void action(session);
  const page = Object.assign(new Emitter(), { session, change }) as unknown as EnginePage;
  const shown: string[] = [];
  const guest = new GuestPictures(page, (picture) => shown.push(picture));
  page.emit("opened", session);
  guest.follow({ width: 300, height: 200, screen: SCREEN, visible: true });
  return {
    page,
    session,
    guest,
    shown,
    begun: () => asked.filter((method) => method === "Page.startScreencast").length,
    sized: () => asked.filter((method) => method === "Emulation.setDeviceMetricsOverride").length,
  };
}

async function letPass(mock: { tick(ms: number): void }, ms: number): Promise<void> {
  for (let passed = 0; passed < ms; passed += 20) {
    mock.tick(20);
    await new Promise(setImmediate);
  }
}

for (const [why, pictures, shown] of [
  ["blank at first", ["300x200 blank", "300x200 page"], ["300x200 blank", "300x200 page"]],
  ["still as large as on another screen", ["600x400 page", "300x200 page"], ["600x400 page", "300x200 page"]],
  ["between two processes", ["changes process", "changes process", "300x200 page"], ["300x200 page"]],
] as const) {
  test(`a page that stands still is shown as it is, though it was ${why}, and then left alone`, async (t) => {
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const guest = open(...pictures);
    await letPass(t.mock.timers, 2_000);
    assert.deepEqual(guest.shown, shown);
    const begun = guest.begun();
    await letPass(t.mock.timers, 60_000);
    assert.equal(guest.begun(), begun);
  });
}

test("a page that only moves by itself rests between its pictures, until the person uses it", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const { guest, shown, begun } = open("300x200 a", "300x200 b", "300x200 c", "300x200 d");
  now = 5_000;
  await letPass(t.mock.timers, 220);
  assert.equal(shown.at(-1), "300x200 b");
  // Only then: a window that is busy gets no more than it can draw.
  guest.acknowledge();
  await letPass(t.mock.timers, 20);
  assert.equal(begun(), 2);
  await letPass(t.mock.timers, 60);
  assert.equal(shown.at(-1), "300x200 c");
  guest.quicken();
  await letPass(t.mock.timers, 20);
  assert.equal(shown.at(-1), "300x200 d");
});

test("nothing is drawn for an element that nobody sees", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { guest, begun } = open("300x200 page");
  await letPass(t.mock.timers, 20);
  guest.follow({ width: 300, height: 200, screen: SCREEN, visible: false });
  const before = begun();
  await letPass(t.mock.timers, 2_000);
  assert.equal(begun(), before);
});

test("a page that comes back from its full screen with another size gets that of its element", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { session, sized } = open("300x200 page");
  await letPass(t.mock.timers, 2_000);
  const before = sized();
  const back = { data: "back", sessionId: 9, metadata: { deviceWidth: 780, deviceHeight: 493 } };
  session.emit("Page.screencastFrame", back as Protocol.Page.ScreencastFrameEvent);
  await letPass(t.mock.timers, 20);
  assert.equal(sized(), before + 1);
});

test("a picture that comes when the page has crashed isn't shown, and the same page is after a reload", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { page, session, shown } = open("300x200 page");
  await letPass(t.mock.timers, 20);
  session.crashed = true;
  page.emit("rendererGone");
  const late = { data: "late", sessionId: 1, metadata: { deviceWidth: 300, deviceHeight: 200 } };
  session.emit("Page.screencastFrame", late as Protocol.Page.ScreencastFrameEvent);
  assert.deepEqual(shown, ["300x200 page"]);
  session.crashed = false;
  page.emit("loaded");
  await letPass(t.mock.timers, 20);
  assert.deepEqual(shown, ["300x200 page", "300x200 page"]);
});
