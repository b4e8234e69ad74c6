import assert from "node:assert/strict";
import { test } from "node:test";
import { KeptText } from "./kept-text.ts";

test("a text that the desktop can't keep is told, and kept as soon as there is room", async (context) => {
  context.mock.timers.enable({ apis: ["setTimeout"] });
  let isFull = true;
  let kept = "";
  const resources = {
    read: async () => null,
    compareAndSet: async (_key: unknown, _revision: number, { value }: { readonly value: string }) => {
      if (isFull) throw new Error("disk is full");
      kept = value;
      return true;
    },
  };
  let changed = Promise.withResolvers<void>();
  const text = await KeptText.read(resources, "conversation-draft", () => changed.resolve());
  text.keep("Good morning");
  await changed.promise;
  assert.equal(text.failure, "disk is full");

  changed = Promise.withResolvers();
  isFull = false;
  context.mock.timers.runAll();
  await changed.promise;
  assert.deepEqual([text.failure, kept], [null, "Good morning"]);
});

test("a text is kept although the page before a reload has written last", async () => {
  const kept = { revision: 1, value: "Good" };
  let written = Promise.withResolvers<void>();
  const resources = {
    read: async () => ({ ...kept }),
    compareAndSet: async (_key: unknown, revision: number, { value }: { readonly value: string }) => {
      if (revision !== kept.revision) return false;
      Object.assign(kept, { revision: revision + 1, value });
      written.resolve();
      return true;
    },
  };
  const text = await KeptText.read(resources, "conversation-draft", () => {});
  kept.revision = 2;
  for (const draft of ["Good morning", "Good morning!"]) {
    written = Promise.withResolvers();
    text.keep(draft);
    await written.promise;
    assert.equal(kept.value, draft);
  }
});
