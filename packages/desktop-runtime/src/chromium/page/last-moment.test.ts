import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { Emitter } from "../../emitter.ts";
import type { Session } from "../engine/pipe-client.ts";
import type { PageDocuments } from "./page-document.ts";
import { type NavigationEvents, PageNavigation } from "./page-navigation.ts";

const FRAME = "main";

/** An engine that does nothing by itself: a real one takes a moment for this that no test can choose. */
class ScriptedSession extends Emitter<Record<string, (params: object) => void>> {
  readonly targetId = FRAME;
  readonly asked: string[] = [];

  request(method: string, _params: unknown, answer: (error: Error | null, result?: object) => void): void {
    this.asked.push(method);
    if (method !== "Page.navigate") answer(null, {});
  }

  send(method: string): Promise<object> {
    return new Promise((resolve) => this.request(method, [], (_error, result) => resolve(result!)));
  }

  allBelow(): Session[] {
    return [];
  }

  begins(loaderId: string, url: string): void {
    this.emit("Page.frameStartedNavigating", { frameId: FRAME, loaderId, url, navigationType: "differentDocument" });
  }

  hasLoaded(): void {
    this.emit("Page.lifecycleEvent", { frameId: FRAME, name: "load" });
  }

  shows(loaderId: string, url: string): void {
    this.emit("Page.frameNavigated", { frame: { id: FRAME, loaderId, url } });
  }
}

const WANTED = "http://a.localhost/wanted";
const OTHER = "http://a.localhost/other";

for (const [when, isOld] of [
  ["just before the page shows it", true],
  ["while nothing runs there yet", true],
  ["once it runs", false],
] as const) {
  test(`who goes elsewhere ${when} is ${isOld ? "the old page: the address is still wanted" : "the new page"}`, async () => {
    const session = new ScriptedSession();
    const documents = new Emitter<{ document(): void }>();
    const navigation = new PageNavigation(new Emitter<NavigationEvents>(), documents as unknown as PageDocuments);
    navigation.watch(session as unknown as Session);
    navigation.want(session as unknown as Session, WANTED).catch(() => {}); // Nothing ends it here.
    await setImmediate();
    session.begins("1", WANTED);
    navigation.place(navigation.next!);
    if (when === "just before the page shows it") session.begins("2", OTHER);
    session.shows("1", WANTED);
    if (when === "once it runs") documents.emit("document");
    if (when !== "just before the page shows it") session.begins("2", OTHER);
    await setImmediate();
    assert.equal(session.asked.filter((method) => method === "Page.navigate").length, isOld ? 2 : 1);
  });
}

test("a new page has loaded once it shows what is wanted, and not when the engine's own empty one is done", async () => {
  const session = new ScriptedSession();
  const documents = new Emitter<{ document(): void }>();
  const page = new Emitter<NavigationEvents>();
  const loaded: string[] = [];
  const navigation = new PageNavigation(page, documents as unknown as PageDocuments);
  page.on("loaded", () => loaded.push(navigation.url));
  navigation.watch(session as unknown as Session);
  navigation.want(session as unknown as Session, WANTED).catch(() => {}); // Nothing ends it here.
  await setImmediate();
  session.hasLoaded();
  session.begins("1", WANTED);
  session.shows("1", WANTED);
  session.hasLoaded();
  assert.deepEqual(new Set(loaded), new Set([WANTED]));
});
