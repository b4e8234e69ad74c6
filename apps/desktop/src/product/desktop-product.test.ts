import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import {
  activateDesktopProduct,
  type DesktopProductFactory,
  type DesktopProductPorts,
  type DesktopProductSession,
} from "./desktop-product.ts";

const session: DesktopProductSession = {
  receiveUrl: async (url) => url.endsWith("done"),
  cancelInteractions: () => {},
  dispose: () => {},
};

/** Two pages of a desktop that trusts the first. */
async function openPages() {
  const runtime = new FakeRuntime();
  const [page, stranger] = [await runtime.openPage(), await runtime.openPage()];
  const activate = (factory: DesktopProductFactory | null) =>
    activateDesktopProduct(factory, {} as DesktopProductPorts, runtime.bridge, (caller) => caller.page === page);
  return { page: page.side, stranger: stranger.side, activate };
}

const untrusted = { message: "Untrusted desktop product caller" };
const unanswered = { message: /^Nothing answers/ };

test("a product answers the workbench page alone, and nobody once it is disposed of", async () => {
  const { page, stranger, activate } = await openPages();
  let register: Parameters<DesktopProductFactory>[0]["handle"] | undefined;
  const ended = Promise.withResolvers<void>();
  const product = await activate(({ handle }) => {
    register = handle;
    handle("greet", (name) => `Good morning, ${name}`);
    return { ...session, dispose: () => ended.promise };
  });
  assert.equal(await page.invoke("greet", "Ada"), "Good morning, Ada");
  await assert.rejects(stranger.invoke("greet", "Ada"), untrusted);
  assert.equal(await product?.receiveUrl("quillmoor://login/done"), true);

  const disposed = product?.dispose();
  await assert.rejects(page.invoke("greet", "Ada"), untrusted);
  ended.resolve();
  await disposed;
  await assert.rejects(page.invoke("greet", "Ada"), unanswered);
  assert.equal(product?.receiveUrl("quillmoor://login/done"), null);
  assert.throws(() => register?.("late", () => {}), { message: "Desktop product is disposed" });
});

test("a product that fails to end still loses its channels, and tells of it once", async () => {
  const { page, activate } = await openPages();
  const failure = new Error("busy");
  const product = await activate(({ handle }) => {
    handle("greet", () => "");
    return { ...session, dispose: () => Promise.reject(failure) };
  });
  await assert.rejects(
    async () => product?.dispose(),
    (error: AggregateError) => {
      assert.equal(error.message, "Desktop product disposal failed");
      assert.deepEqual(error.errors, [failure]);
      return true;
    },
  );
  await assert.rejects(page.invoke("greet"), unanswered);
  await product?.dispose();
});

for (const [message, factory] of [
  [
    "Invalid desktop product session",
    ({ handle }) => {
      handle("greet", () => "");
      return { receiveUrl: session.receiveUrl } as DesktopProductSession;
    },
  ],
  [
    "Invalid or duplicate desktop product handler",
    ({ handle }) => {
      handle("greet", () => "");
      handle("greet", () => "");
      return session;
    },
  ],
  ["Invalid desktop product factory", "a name" as unknown as DesktopProductFactory],
] satisfies [string, DesktopProductFactory][]) {
  test(`a product that fails with "${message}" leaves no channel`, async () => {
    const { page, activate } = await openPages();
    await assert.rejects(activate(factory), { message });
    await assert.rejects(page.invoke("greet"), unanswered);
  });
}
