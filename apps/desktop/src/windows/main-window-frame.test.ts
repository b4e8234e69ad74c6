import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { FakeRuntime } from "@quillmoor/desktop-runtime/testing/fake-runtime";
import type { PrivateStorage } from "../storage/private-storage.ts";
import {
  bindMainWindowFramePersistence,
  collectDisplayWorkAreas,
  readStoredMainWindowFrame,
  resolveInitialWindowPlacement,
  windowConstructorBounds,
} from "./main-window-frame.ts";

const laptop = { x: 0, y: 25, width: 1440, height: 875 };
const monitor = { x: 1440, y: 0, width: 2560, height: 1400 };

/** Holds one text, and counts its writes. */
class FrameStorage implements PrivateStorage {
  text: string | null;
  writes = 0;

  constructor(text: string | null) {
    this.text = text;
  }

  read(): string | null {
    return this.text;
  }

  write(_key: string, value: string): void {
    this.text = value;
    this.writes += 1;
  }

  remove(): void {}

  async flush(): Promise<void> {}
}

test("a stored frame is taken as far as it makes sense", () => {
  for (const [stored, frame] of [
    [
      '{"x":10.4,"y":-20,"width":800,"height":700,"maximized":true}',
      { x: 10, y: -20, width: 800, height: 700, maximized: true },
    ],
    ['{"width":100,"height":100}', { width: 352, height: 560, maximized: false }],
    ['{"x":1,"width":800,"height":700,"maximized":1}', { width: 800, height: 700, maximized: false }],
    ['{"width":0.4,"height":700}', null],
    ['{"width":"800","height":700}', null],
    ["[]", null],
    ["{", null],
    ["", null],
    [null, null],
  ] as const) {
    assert.deepEqual(readStoredMainWindowFrame(new FrameStorage(stored)), frame, String(stored));
  }
  const unreadable = new FrameStorage(null);
  unreadable.read = () => assert.fail("unreadable");
  assert.equal(readStoredMainWindowFrame(unreadable), null);
});

const frame = { x: 100, y: 100, width: 1000, height: 700, maximized: false };

for (const [where, stored, workAreas, placement] of [
  ["in the middle at first", null, [laptop], { width: 1200, height: 800 }],
  ["where it was", frame, [laptop, monitor], frame],
  ["where it was, maximised", { ...frame, maximized: true }, [laptop], { ...frame, maximized: true }],
  ["on the display that shows more of it", { ...frame, x: 1000 }, [laptop, monitor], { ...frame, x: 1440 }],
  ["on the first of two that show as much", { ...frame, x: 940 }, [laptop, monitor], { ...frame, x: 440 }],
  ["whole, where 120 pixels of it were to be seen", { ...frame, x: 1320 }, [laptop], { ...frame, x: 440 }],
  [
    "in the middle, where only 119 were",
    { ...frame, x: 1321 },
    [laptop],
    { width: 1000, height: 700, usedDisplayFallback: true },
  ],
  [
    "as large as the display that is left",
    { ...frame, x: 2000, width: 2000, height: 1200 },
    [laptop],
    { width: 1440, height: 875, usedDisplayFallback: true },
  ],
  [
    "in the corner of a display that is too small",
    frame,
    [{ x: 50, y: 60, width: 300, height: 400 }],
    { x: 50, y: 60, width: 352, height: 560 },
  ],
  ["in its size, when the displays are unknown", frame, [], { width: 1000, height: 700 }],
] as const) {
  test(`the window opens ${where}`, () => {
    assert.deepEqual(resolveInitialWindowPlacement(stored, workAreas), {
      maximized: false,
      usedDisplayFallback: false,
      ...placement,
    });
  });
}

/** A window as the desktop opens it with what is stored, and the clock in the test's hand. */
async function openWindow(context: TestContext, stored: string | null, screens = [laptop]) {
  context.mock.timers.enable({ apis: ["setTimeout"] });
  const runtime = new FakeRuntime();
  runtime.screens = screens;
  const storage = new FrameStorage(stored);
  const placement = resolveInitialWindowPlacement(
    readStoredMainWindowFrame(storage),
    await collectDisplayWorkAreas(runtime),
  );
  const window = runtime.createWindow({
    title: "Quillmoor",
    bounds: windowConstructorBounds(placement),
    partition: runtime.partition(),
  });
  const { usedDisplayFallback: preserveUntilUserChange, maximized } = placement;
  const binding = bindMainWindowFramePersistence(window, storage, { preserveUntilUserChange, maximized });
  context.after(() => binding.dispose());
  if (placement.maximized) window.maximize();
  return { window, storage, binding, pass: (ms: number) => context.mock.timers.tick(ms) };
}

const stored = (changes = {}) => JSON.stringify({ ...frame, ...changes });

test("a window that is dragged is stored once, when it has come to rest", async (t) => {
  const { window, storage, binding, pass } = await openWindow(t, stored());
  for (const x of [110, 120, 130]) {
    window.move({ x });
    pass(399);
  }
  assert.equal(storage.writes, 0);
  pass(1);
  assert.deepEqual([storage.writes, storage.text], [1, stored({ x: 130 })]);
  binding.flush();
  window.close();
  assert.equal(storage.writes, 1);
});

test("a maximised window keeps the frame to which it will return, also when it was hidden", async (t) => {
  const { window, storage, binding } = await openWindow(t, stored());
  window.maximize();
  await null;
  assert.equal(storage.text, stored({ maximized: true }));
  window.hide();
  window.maximized = false;
  binding.flush();
  window.show();
  window.maximized = true;
  window.setFullScreen(true);
  window.move({ x: 0, width: 1440 });
  binding.flush();
  assert.equal(storage.text, stored({ maximized: true }));
});

test("a change that still waits is written before the window closes", async (t) => {
  const { window, storage } = await openWindow(t, stored());
  window.move({ x: 110 });
  window.close();
  assert.equal(storage.text, stored({ x: 110 }));
});

test("the place on an unplugged display is kept until the person moves the window", async (t) => {
  const elsewhere = stored({ x: 2000, maximized: true });
  const { window, storage, binding, pass } = await openWindow(t, elsewhere);
  await null;
  // The system puts the window somewhere, and tells it late.
  window.move({ x: 220, y: 90 });
  binding.settled();
  pass(999);
  window.move({ x: 230 });
  pass(1);
  window.hide();
  window.show();
  binding.flush();
  assert.equal(storage.text, elsewhere);
  window.setMaximized(false);
  await null;
  assert.equal(storage.text, stored({ x: 230, y: 90 }));
});

for (const [delay, why] of [
  [9000, "maximises the window late"],
  [11_000, "never maximises it"],
] as const) {
  test(`the place on an unplugged display is kept when the system ${why}`, async (t) => {
    const elsewhere = stored({ x: 2000, maximized: true });
    const { window, storage, binding, pass } = await openWindow(t, elsewhere);
    window.maximized = false;
    window.move({ x: 220, y: 90 });
    binding.settled();
    pass(delay);
    if (delay < 10_000) {
      window.setMaximized(true);
      await null;
      window.move({ x: 230 });
      pass(1000);
    }
    binding.flush();
    assert.equal(storage.text, elsewhere);
    window.move({ x: 300 });
    binding.flush();
    assert.equal(storage.text, stored({ x: 300, y: 90, maximized: window.maximized }));
  });
}

test("a storage that refuses the frame is reported once", async (t) => {
  const log = t.mock.method(console, "warn", () => {}).mock;
  const { window, storage, binding } = await openWindow(t, null);
  storage.write = () => assert.fail("Private storage is unavailable");
  for (const x of [1, 2, 3]) {
    window.move({ x });
    binding.flush();
  }
  assert.equal(log.callCount(), 1);
});
