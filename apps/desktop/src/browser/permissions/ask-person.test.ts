import assert from "node:assert/strict";
import { test } from "node:test";
import { openBrowser, SITE } from "../browser.fixture.ts";

test("two requests for the same thing are one question, and a remembered answer asks no more", async (context) => {
  const { runtime, openTab } = await openBrowser(context);
  const tab = await openTab();
  const answers = [tab.requestPermission("geolocation"), tab.requestPermission("geolocation")];
  const asked = await runtime.questions.next();
  assert.equal(asked.question.message, "https://shop.example 请求使用位置");
  assert.equal(tab.checkPermission("geolocation"), false);
  asked.press("允许", true);
  assert.deepEqual(await Promise.all(answers), [true, true]);
  assert.equal(await tab.requestPermission("geolocation"), true);
  assert.equal(tab.checkPermission("geolocation"), true);

  const refused = tab.requestPermission("notifications");
  (await runtime.questions.next()).press("不允许", true);
  assert.equal(await refused, false);
  assert.equal(await tab.requestPermission("notifications"), false);
  assert.equal(runtime.questions.all.length, 2);

  await tab.follow("https://other.example/");
  assert.equal(tab.checkPermission("geolocation"), false);
  assert.equal((await openTab("browser-2")).checkPermission("geolocation"), false);
});

test("a call needs camera and microphone, each allowed for itself", async (context) => {
  const { runtime, openTab } = await openBrowser(context);
  const tab = await openTab();
  for (const [last, allowed] of [
    ["不允许", false],
    ["允许", true],
  ] as const) {
    const answer = tab.requestPermission("media", { mediaTypes: ["audio", "video"] });
    const [microphone, camera] = [await runtime.questions.next(), await runtime.questions.next()];
    assert.match(microphone.question.message, /麦克风$/);
    assert.match(camera.question.message, /摄像头$/);
    microphone.press("允许");
    camera.press(last);
    assert.equal(await answer, allowed);
    tab.emit("press");
  }
});

test("whoever says no isn't asked again before they use the tab", async (context) => {
  const { runtime, openTab } = await openBrowser(context);
  const tab = await openTab();
  for (const use of [() => tab.emit("press"), () => tab.load(SITE)]) {
    const answer = tab.requestPermission("geolocation");
    (await runtime.questions.next()).press("不允许");
    assert.equal(await answer, false);
    for (const kind of ["geolocation", "notifications"]) assert.equal(await tab.requestPermission(kind), false);
    await use();
  }
  assert.equal(runtime.questions.all.length, 2);
});

test("nobody is asked for what no site may do, for a frame of another site, or for a page without a site", async (context) => {
  const { runtime, page, openTab } = await openBrowser(context);
  const tab = await openTab();
  assert.equal(await tab.requestPermission("midi"), false);
  assert.equal(await tab.requestPermission("constructor"), false);
  assert.equal(await tab.requestPermission("media", { mediaTypes: [] }), false);
  assert.equal(await tab.requestPermission("geolocation", { url: "https://ads.example/" }), false);
  const { permissions } = tab.partition;
  assert.equal(await permissions?.request({ page, permission: "geolocation", url: page.url() }), false);
  await tab.follow("about:blank");
  assert.equal(await tab.requestPermission("geolocation"), false);
  assert.equal(runtime.questions.all.length, 0);
});

test("an allow that comes after a reload, or after the tab has closed, grants and stores nothing", async (context) => {
  const { runtime, storage, openTab } = await openBrowser(context);
  const tab = await openTab();
  for (const leave of [() => tab.load(SITE), () => tab.close()]) {
    const answer = tab.requestPermission("geolocation");
    const asked = await runtime.questions.next();
    await leave();
    asked.press("允许", true);
    assert.equal(await answer, false);
  }
  assert.equal(storage.read("permissions"), null);
});

test("a page that asks and goes on to its next site has one question, until somebody uses the tab", async (context) => {
  const { runtime, openTab } = await openBrowser(context);
  const tab = await openTab();
  const asked = tab.requestPermission("geolocation");
  await runtime.questions.next();
  await tab.follow("https://next.example/");
  assert.equal(await asked, false, "the question goes with its page");
  assert.equal(await tab.requestPermission("geolocation"), false);

  for (const use of [() => tab.emit("press"), () => tab.load("https://other.example/")]) {
    await use();
    const answer = tab.requestPermission("geolocation");
    (await runtime.questions.next()).press("允许");
    assert.equal(await answer, true);
    await tab.follow("https://next.example/");
  }
  assert.equal(runtime.questions.all.length, 3);
});

test("a tab's request is judged by its own page, also when a newer tab shares its storage", async (context) => {
  const { runtime, openTab } = await openBrowser(context);
  const first = await openTab();
  const second = await openTab("browser-1", "https://other.example/");
  const answer = first.requestPermission("geolocation");
  const asked = await runtime.questions.next();
  assert.match(asked.question.message, /^https:\/\/shop\.example /);
  await second.follow(SITE);
  asked.press("允许");
  assert.equal(await answer, true);
});

test("decisions whose file can't be read are asked for anew, and broken ones allow nothing", async (context) => {
  const { desktop, runtime, storage, openTab } = await openBrowser(context);
  const tab = await openTab();
  const read = context.mock.method(desktop.browserMetadata!, "read", () => {
    throw new Error("Invalid private storage file");
  });
  const answer = tab.requestPermission("geolocation");
  (await runtime.questions.next()).press("允许", true);
  assert.equal(await answer, true);
  read.mock.restore();
  assert.equal(tab.checkPermission("geolocation"), true);

  context.mock.method(console, "error", () => {});
  storage.write("permissions", "[]");
  assert.equal(await tab.requestPermission("geolocation"), false);
  assert.equal(tab.checkPermission("geolocation"), false);
});
