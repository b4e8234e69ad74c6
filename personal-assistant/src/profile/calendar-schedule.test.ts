/*
 * Checks how schedules are normalized, which ones are refused, and when the next occurrence falls.
 * The expected times are written in UTC, so the Berlin cases show the clock offset as a difference
 * in hours.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CalendarSchedule } from "./calendar-schedule.ts";

/**
 * Has no weekdays, which stands for every day.
 */
const NINE = { kind: "calendar", timeZone: "UTC", hours: [9], minutes: [0] };

test("a schedule is kept in order, without what it says twice", () => {
  const schedule = { ...NINE, weekdays: [5, 1, 5], minutes: [30, 5, 30] };
  assert.deepEqual(CalendarSchedule.normalize(schedule), { ...schedule, weekdays: [1, 5], minutes: [5, 30] });
  assert.deepEqual(CalendarSchedule.normalize({ ...NINE, weekdays: null }), {
    ...NINE,
    weekdays: [0, 1, 2, 3, 4, 5, 6],
  });
});

// The row with eight weekdays would shrink to [1] once repeats are dropped; it fails because the
// length is checked first.
for (const [raw, message] of [
  [[], "Invalid schedule"],
  [{ kind: "once", at: 5, hours: [1] }, "Unknown one-shot schedule field"],
  [{ kind: "once", at: -5 }, "schedule.at must be an epoch millisecond integer"],
  [{ ...NINE, kind: "cron" }, "Use an explicit calendar or once schedule"],
  [{ ...NINE, at: 5 }, "Use an explicit calendar or once schedule"],
  [{ ...NINE, timeZone: "x".repeat(101) }, "Calendar timezone is required"],
  [{ ...NINE, timeZone: "" }, "Unknown calendar timezone"],
  [{ ...NINE, weekdays: [1, 1, 1, 1, 1, 1, 1, 1] }, "Invalid calendar weekdays"],
  [{ ...NINE, hours: [] }, "Invalid calendar hours"],
  [{ ...NINE, hours: [24] }, "Invalid calendar hours"],
  [{ ...NINE, minutes: undefined }, "Invalid calendar minutes"],
] as const) {
  test(`the schedule ${JSON.stringify(raw).slice(0, 90)} is refused with "${message}"`, () => {
    assert.throws(() => CalendarSchedule.normalize(raw), { message });
  });
}

/**
 * The added Z makes the text UTC, whatever zone the test machine is in.
 */
const at = (text: string) => Date.parse(`${text}Z`);

test("a schedule comes up strictly after the time that is asked about", () => {
  const once = { kind: "once", at: 5 };
  assert.deepEqual([CalendarSchedule.next(once, 4), CalendarSchedule.next(once, 5)], [5, null]);
  // Asked at exactly 09:00, the answer is the next day; one millisecond earlier, it is the same
  // day.
  assert.equal(CalendarSchedule.next(NINE, at("2026-03-05T09:00:00.000")), at("2026-03-06T09:00"));
  assert.equal(CalendarSchedule.next(NINE, at("2026-03-05T08:59:59.999")), at("2026-03-05T09:00"));
  assert.throws(() => CalendarSchedule.next(NINE, -1), {
    message: "schedule anchor must be an epoch millisecond integer",
  });
});

// In a year that has passed, since laws may yet change when clocks do.
const berlin = { kind: "calendar", timeZone: "Europe/Berlin", weekdays: [0], hours: [2], minutes: [30] };

test("a minute that clocks show twice counts once", () => {
  // Berlin goes from UTC+2 to UTC+1 this night, so 00:30Z and 01:30Z both read 02:30.
  const first = at("2025-10-26T00:30");
  assert.equal(CalendarSchedule.next(berlin, first - 1), first);
  // Without a last time, the second 02:30 is found as well.
  assert.equal(CalendarSchedule.next(berlin, first), at("2025-10-26T01:30"));
  // With the first 02:30 as last time, the second is passed over and the following Sunday comes
  // up, now at UTC+1.
  assert.equal(CalendarSchedule.next(berlin, first, first), at("2025-11-02T01:30"));
});

test("a minute that clocks skip never comes, and the next one only within eight days", () => {
  // On 30 March clocks jump from 02:00 to 03:00, so the first 02:30 on a Sunday is on 6 April. The
  // search reaches until 6 April 12:00Z here, but only until 5 April 12:00Z when it starts a day
  // earlier.
  assert.equal(CalendarSchedule.next(berlin, at("2025-03-29T12:00")), at("2025-04-06T00:30"));
  assert.throws(() => CalendarSchedule.next(berlin, at("2025-03-28T12:00")), {
    message: "Calendar has no occurrence within eight days",
  });
});
