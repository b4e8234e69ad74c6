import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { KeptText } from "./kept-text.ts";

class Desktop {
  kept = { revision: 1, value: "Good" };
  isFull = false;
  /** How many texts it has been sent. */
  sent = 0;

  read = async () => ({ ...this.kept });
  compareAndSet = async (_key: unknown, revision: number, { value }: { readonly value: string }) => {
    this.sent++;
    if (revision !== this.kept.revision) return false;
    if (this.isFull) throw new Error("disk is full");
    this.kept = { revision: revision + 1, value };
    return true;
  };
}

test("a text that the desktop can't keep is told, and kept as soon as there is room", async (context) => {
  context.mock.timers.enable({ apis: ["setTimeout"] });
  const desktop = new Desktop();
  const told: (string | null)[] = [];
  const text = await KeptText.read(desktop, "conversation-draft", () => told.push(text.failure));
  desktop.isFull = true;
  for (const draft of ["Good m", "Good mo"]) text.keep(draft);
  await setImmediate();
  assert.deepEqual(told, ["disk is full"]);

  desktop.isFull = false;
  context.mock.timers.runAll();
  await setImmediate();
  assert.deepEqual([told, desktop.kept.value], [["disk is full", null], "Good mo"]);
});

test("a text is kept although another page has written meanwhile", async () => {
  const desktop = new Desktop();
  const text = await KeptText.read(desktop, "conversation-draft", () => {});
  desktop.kept = { revision: 5, value: "Bad" };
  for (const draft of ["Good m", "Good mo"]) text.keep(draft);
  await setImmediate();
  assert.equal(desktop.kept.value, "Good mo");
});

test("what is written has left the page at once, unless the desktop is far behind", async () => {
  const desktop = new Desktop();
  const text = await KeptText.read(desktop, "conversation-draft", () => {});
  const letters = "Good morning".split("");
  for (const count of letters.keys()) text.keep(letters.slice(0, count + 1).join(""));
  assert.equal(desktop.kept.value, "Good morning");

  desktop.sent = 0;
  for (let count = 0; count < 1000; count++) text.keep(`Good morning ${count}`);
  assert.ok(desktop.sent < 50);
  await setImmediate();
  assert.equal(desktop.kept.value, "Good morning 999");
});
