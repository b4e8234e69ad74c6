import assert from "node:assert/strict";
import { test } from "node:test";
import { parseKey, press } from "./keys.ts";

for (const [chord, platform, expected] of [
  ["Enter", "linux", { held: [], mask: 0, key: "Enter", code: "Enter", windowsVirtualKeyCode: 13, text: "\r" }],
  ["Space", "linux", { held: [], mask: 0, key: " ", code: "Space", windowsVirtualKeyCode: 32, text: " " }],
  ["Shift+a", "linux", { held: ["Shift"], mask: 8, key: "A", code: "KeyA", windowsVirtualKeyCode: 65, text: "A" }],
  ["Shift+1", "linux", { held: ["Shift"], mask: 8, key: "1", code: "Digit1", windowsVirtualKeyCode: 49, text: "1" }],
  ["Mod+a", "darwin", { held: ["Meta"], mask: 4, key: "a", code: "KeyA", windowsVirtualKeyCode: 65 }],
  ["Mod+a", "linux", { held: ["Control"], mask: 2, key: "a", code: "KeyA", windowsVirtualKeyCode: 65 }],
  ["Mod+Meta+a", "linux", { held: ["Control", "Meta"], mask: 6, key: "a", code: "KeyA", windowsVirtualKeyCode: 65 }],
] as const) {
  test(`${chord} on ${platform} is ${JSON.stringify(expected)}`, () => {
    assert.deepEqual(parseKey(chord, platform), expected);
  });
}

for (const [chord, message] of [
  [undefined, "Invalid browser key"],
  ["a".repeat(101), "Invalid browser key"],
  ["Mod+Meta+a", "Unsupported key modifier"],
  ["constructor+a", "Unsupported key modifier"],
  ["+", "Unsupported key modifier"],
  ["Alt+", "Unsupported browser key"],
  ["enter", "Unsupported browser key"],
  ["constructor", "Unsupported browser key"],
  ["é", "Unsupported browser key"],
] as const) {
  test(`${chord?.slice(0, 20)} is no key chord on a Mac`, () => {
    assert.throws(() => parseKey(chord, "darwin"), { code: "INVALID_ARGUMENT", message });
  });
}

/** Presses a chord where events of the given kinds fail, and gives all that were sent, as text. */
async function strokes(chord: string, ...failing: string[]): Promise<{ sent: string[]; failed: unknown }> {
  const sent: string[] = [];
  const send = async ({ type, key, modifiers }: { type: string; key?: string; modifiers?: number }) => {
    const event = `${type} ${key} ${modifiers}`;
    sent.push(event);
    if (failing.includes(event)) throw new Error(event);
  };
  const failed = await press(send, send, chord, "linux").then(
    () => null,
    (error: Error) => error.message,
  );
  return { sent, failed };
}

test("a chord goes down in its order and up again in reverse", async () => {
  assert.deepEqual(await strokes("Control+Shift+k"), {
    sent: [
      "rawKeyDown Control 2",
      "rawKeyDown Shift 10",
      "rawKeyDown K 10",
      "keyUp K 10",
      "keyUp Shift 2",
      "keyUp Control 0",
    ],
    failed: null,
  });
});

test("every key that may be down is let go, whatever fails", async () => {
  assert.deepEqual(await strokes("Control+Shift+Enter", "rawKeyDown Shift 10", "keyUp Shift 2"), {
    sent: ["rawKeyDown Control 2", "rawKeyDown Shift 10", "keyUp Shift 2", "keyUp Control 0"],
    failed: "rawKeyDown Shift 10",
  });
});
