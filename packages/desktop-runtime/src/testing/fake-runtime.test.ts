/*
 * Uses the fake runtime the way a test of desktop code would: once with a question that the test
 * answers, once with a bridge script and a port, and last through the shared contract suite. Each
 * case makes its own runtime, so no state passes between them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { contractSuite } from "./contract-suite.ts";
import { FakeRuntime } from "./fake-runtime.ts";

test("a page calls the desktop, and the test answers for the person", async () => {
  const runtime = new FakeRuntime();
  const question = {
    kind: "warning" as const,
    message: "Delete?",
    buttons: ["No", "Yes"],
    defaultButton: 0,
    cancelButton: 0,
  };
  runtime.bridge.handle("delete", async () => (await runtime.ask(question)).response === 1);
  const page = await runtime.openPage();
  // Not awaited yet: the handler waits for the answer, so awaiting here would never end.
  const deleted = page.side.invoke("delete");
  // "Yes" is at index 1 of the buttons, so the response is 1 and the handler gives true.
  (await runtime.questions.next()).press("Yes");
  assert.equal(await deleted, true);
});

test("the bridge script's global is called as the page would call it", async () => {
  const runtime = new FakeRuntime();
  runtime.bridge.handle("double", (_caller, value) => ({ doubled: (value as number) * 2 }));
  runtime.bridge.answer("dark", () => true);
  const bridgeScript = `
    globalThis.bridge = Object.freeze({ double: (n) => desktop.invoke("double", n), dark: () => desktop.ask("dark") });
    addEventListener("message", ({ source, origin, data, ports }) => {
      if (source === window && origin === location.origin) desktop.post("connect", data, ports);
    });`;
  const page = await runtime.openPage("http://127.0.0.1:4000/app", { bridgeScript });
  const bridge = page.global<{ double(n: number): Promise<unknown>; dark(): boolean }>("bridge");
  assert.deepEqual(await bridge.double(2), { doubled: 4 });
  assert.equal(bridge.dark(), true);

  runtime.bridge.receive("connect", (caller, value, [port]) => {
    port!.on("message", (text) => port!.post({ value, text, from: caller.frameUrl }));
    // Started after the listener is there; what arrives earlier waits in the port.
    port!.start();
  });
  // The bridge script hears this message on the window and posts it with its port to `connect`.
  const port = page.sendPort({ hello: 1 });
  port.postMessage("x");
  assert.deepEqual(await port.messages.next(), { value: { hello: 1 }, text: "x", from: "http://127.0.0.1:4000/app" });
});

contractSuite("the fake runtime", () => ({ runtime: new FakeRuntime({ web: fetch }), end() {} }));
