import assert from "node:assert/strict";
import { test } from "node:test";
import { placeBelowTitleBar } from "./window-place.ts";

const SMALL = { availLeft: 0, availTop: 30, availWidth: 1366, availHeight: 738, isPrimary: true };
const BESIDE = { availLeft: 1366, availTop: 0, availWidth: 1920, availHeight: 1080, isPrimary: false };

for (const [what, wanted, place] of [
  ["without a place is centred", { width: 1000, height: 500 }, { x: 183, y: 169, width: 1000, height: 500 }],
  ["as high as its screen gets lower", { width: 1200, height: 738 }, { x: 83, y: 70, width: 1200, height: 698 }],
  [
    "fitted into a smaller screen goes below the title bar",
    { x: 9, y: 30, width: 1200, height: 738 },
    { x: 9, y: 70, width: 1200, height: 698 },
  ],
  [
    "fitted into one that is just high enough goes there too, and gets lower",
    { x: 9, y: 44, width: 1200, height: 724 },
    { x: 9, y: 70, width: 1200, height: 698 },
  ],
  [
    "at the top of another screen goes there too",
    { x: 1400, y: 0, width: 900, height: 800 },
    { x: 1400, y: 40, width: 900, height: 800 },
  ],
  [
    "that a person has left elsewhere stays there",
    { x: 1400, y: 22, width: 900, height: 1058 },
    { x: 1400, y: 22, width: 900, height: 1058 },
  ],
  ["higher than any screen gets lower", { width: 900, height: 2000 }, { x: 233, y: 70, width: 900, height: 698 }],
] as const) {
  test(`a window ${what}`, () => assert.deepEqual(placeBelowTitleBar(wanted, [BESIDE, SMALL]), place));
}
