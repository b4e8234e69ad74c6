import assert from "node:assert/strict";
import { test } from "node:test";
import { localMinute } from "./wall-clock.ts";

test("the minute of an instant is what the wall clock and the calendar show", () => {
  const at = Date.UTC(2024, 2, 5, 7, 4, 59);
  assert.deepEqual(localMinute(at, "UTC"), { key: "2024-03-05T07:04", fields: [4, 7, 5, 3, 2] });
  for (const [zone, key] of [
    ["Asia/Kolkata", "2024-03-05T12:34"],
    ["Asia/Kathmandu", "2024-03-05T12:49"],
    ["America/St_Johns", "2024-03-05T03:34"],
    ["Pacific/Kiritimati", "2024-03-05T21:04"],
    ["Pacific/Marquesas", "2024-03-04T21:34"],
  ] as const) {
    assert.equal(localMinute(at, zone).key, key, zone);
  }
  assert.deepEqual(localMinute(Date.UTC(2028, 1, 29), "UTC"), { key: "2028-02-29T00:00", fields: [0, 0, 29, 2, 2] });
});

/**
 * When clocks were put forward and back from 2012 to 2024: the month, which Sunday of it (the last is -1), and the
 * minute of that day in UTC, which may lie on the day before. Offsets are in minutes. Of later years each release of
 * Node.js may know something else, since laws change.
 */
const DAYLIGHT_SAVING = [
  { zone: "America/New_York", standard: -300, saved: 60, forward: [3, 2, 7 * 60], back: [11, 1, 6 * 60] },
  { zone: "Europe/Berlin", standard: 60, saved: 60, forward: [3, -1, 60], back: [10, -1, 60] },
  { zone: "America/St_Johns", standard: -210, saved: 60, forward: [3, 2, 330], back: [11, 1, 270] },
  { zone: "Australia/Adelaide", standard: 570, saved: 60, forward: [10, 1, -450], back: [4, 1, -450] },
  { zone: "Australia/Lord_Howe", standard: 630, saved: 30, forward: [10, 1, -510], back: [4, 1, -540] },
  { zone: "Pacific/Auckland", standard: 720, saved: 60, forward: [9, -1, -600], back: [4, 1, -600] },
] as const;

const MINUTE = 60_000;

for (const { zone, standard, saved, forward, back } of DAYLIGHT_SAVING) {
  test(`the clocks of ${zone} are right around every change of thirteen years`, () => {
    for (let year = 2012; year <= 2024; year += 1) {
      const [onwards, backwards] = [instantOf(year, forward), instantOf(year, back)];
      assertOffset(onwards - MINUTE, standard);
      assertOffset(onwards, standard + saved);
      assertOffset(backwards - MINUTE, standard + saved);
      assertOffset(backwards, standard);
    }
  });

  function assertOffset(at: number, offset: number) {
    const shown = new Date(at + offset * MINUTE);
    const [month, day, hour, minute] = [
      shown.getUTCMonth() + 1,
      shown.getUTCDate(),
      shown.getUTCHours(),
      shown.getUTCMinutes(),
    ];
    const key = shown.toISOString().slice(0, 16);
    assert.deepEqual(localMinute(at, zone), { key, fields: [minute, hour, day, month, shown.getUTCDay()] });
  }
}

function instantOf(year: number, [month, sunday, minute]: readonly [number, number, number]): number {
  // Day 0 of the next month is the last one of this.
  const first = sunday > 0 ? Date.UTC(year, month - 1, 1) : Date.UTC(year, month, 0 - 6);
  const daysToSunday = (7 - new Date(first).getUTCDay()) % 7;
  const weeks = Math.max(sunday - 1, 0);
  return first + (daysToSunday + weeks * 7) * 1440 * MINUTE + minute * MINUTE;
}

test("more zones than are remembered change no answer", () => {
  const zones = Intl.supportedValuesOf("timeZone");
  assert.ok(zones.length > 129);
  const read = () => zones.map((zone) => localMinute(0, zone).key);
  assert.deepEqual(read(), read());
});
