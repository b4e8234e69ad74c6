import assert from "node:assert/strict";
import { test } from "node:test";
import {
  automationRunKey,
  automationText,
  cronFields,
  localMinute,
  parseAutomationSchedule,
  parseAutomationTarget,
} from "./automation.ts";

test("a cron expression selects the union of its items", () => {
  const fields = cronFields("5/20,05,7-9 */12 1-31/15 * 0,6").map((values) => [...values]);
  const months = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12];
  assert.deepEqual(fields, [[5, 25, 45, 7, 8, 9], [0, 12], [1, 16, 31], months, [0, 6]]);
  assert.deepEqual([...cronFields(" */60  * * * * ")[0]!], [0]);
});

test("an expression outside the grammar or the ranges is refused", () => {
  const minutes = ["60", "*/0", "*/61", "30-10", "1,,2", "1-2-3", "-1", "1.5", "*5", "5/", "MON", ""];
  const others = ["* * * *", "* * * * * *", "* 24 * * *", "* * 0 * *", "* * * 13 *", "* * * * 7", "@daily"];
  for (const expression of [...minutes.map((minute) => `${minute} * * * *`), ...others]) {
    assert.throws(() => cronFields(expression), { code: "invalid_cron", status: 400 }, expression);
  }
});

test("the minute of an instant is what the wall clock and the calendar show", () => {
  const at = Date.UTC(2026, 2, 5, 7, 4, 59);
  assert.deepEqual(localMinute(at, "UTC"), { key: "2026-03-05T07:04", fields: [4, 7, 5, 3, 4] });
  for (const [zone, key] of [
    ["Asia/Kolkata", "2026-03-05T12:34"],
    ["Asia/Kathmandu", "2026-03-05T12:49"],
    ["America/St_Johns", "2026-03-05T03:34"],
    ["Pacific/Kiritimati", "2026-03-05T21:04"],
    ["Pacific/Marquesas", "2026-03-04T21:34"],
  ] as const) {
    assert.equal(localMinute(at, zone).key, key, zone);
  }
  assert.deepEqual(localMinute(Date.UTC(2028, 1, 29), "UTC"), { key: "2028-02-29T00:00", fields: [0, 0, 29, 2, 2] });
});

/**
 * When clocks are put forward and back by present law: the month, which Sunday of it (the last is -1), and the minute
 * of that day in UTC, which may lie on the day before. Offsets are in minutes.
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
  test(`the clocks of ${zone} are right around every change for forty years`, () => {
    for (let year = 2026; year < 2066; year += 1) {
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

const cron = { kind: "cron", expression: "0 9 * * 1-5", timezone: "Europe/Berlin" };
const script = { kind: "script", hostId: "h", environment: "e", cwd: "/work", argv: ["make", "all"] };
const prompt = { kind: "cron", threadId: "t", environment: "e", prompt: "Go on" };
const thread = { kind: "once", sourceThreadId: "t", driver: "d", model: "m", environment: "e", prompt: "Begin" };

test("valid schedules and targets come back as they were given", () => {
  for (const schedule of [cron, { kind: "once", at: 0 }]) {
    assert.deepEqual(parseAutomationSchedule(schedule), schedule);
  }
  for (const target of [script, prompt, thread, { ...thread, reasoning: "high" }]) {
    assert.deepEqual(parseAutomationTarget(target), target);
  }
});

test("a schedule is refused for the first thing that is wrong with it", () => {
  for (const [schedule, code] of [
    [null, "invalid_automation_object"],
    [[], "invalid_automation_object"],
    [{ kind: "once", at: "0" }, "invalid_once_time"],
    [{ kind: "once", at: 1.5 }, "invalid_once_time"],
    [{ kind: "once", at: -1 }, "invalid_once_time"],
    [{ kind: "daily" }, "invalid_schedule_kind"],
    [{ kind: "daily", at: 0 }, "unexpected_automation_field"],
    [{ ...cron, expression: `${"0".repeat(121)} * * * *` }, "invalid_automation_field"],
    [{ ...cron, expression: "0 9 * *" }, "invalid_cron"],
    [{ ...cron, timezone: "Mars/Olympus" }, "invalid_timezone"],
  ] as const) {
    assert.throws(() => parseAutomationSchedule(schedule), { code }, JSON.stringify(schedule));
  }
});

test("a target is refused for the first thing that is wrong with it", () => {
  for (const [target, code] of [
    ["script", "invalid_automation_object"],
    [{ ...script, argv: [] }, "invalid_script_argv"],
    [{ ...script, argv: Array(65).fill("x") }, "invalid_script_argv"],
    [{ ...script, argv: Array(5).fill("x".repeat(4000)) }, "invalid_script_argv"],
    [{ ...script, argv: ["make", ""] }, "invalid_automation_field"],
    [{ ...script, cwd: "C:\\work" }, "absolute_script_cwd_required"],
    [{ ...prompt, prompt: "Two\nlines" }, "invalid_automation_field"],
    [{ ...prompt, model: "m" }, "unexpected_automation_field"],
    [{ ...thread, reasoning: null }, "invalid_automation_field"],
    [{ ...thread, kind: "daily" }, "invalid_target_kind"],
  ] as const) {
    assert.throws(() => parseAutomationTarget(target), { code }, JSON.stringify(target));
  }
});

test("a run key names one occurrence of one revision", () => {
  assert.equal(automationRunKey("a", 3, "2026-03-05T0704"), "a:3:2026-03-05T0704");
  for (const [id, revision, occurrenceId, code] of [
    ["a", 0, "o", "invalid_run_identity"],
    ["a", 1, "07:04", "invalid_run_identity"],
    ["a", 1, undefined, "invalid_run_identity"],
    ["a", 1, "o".repeat(65), "invalid_automation_field"],
    ["a".repeat(125), 1, "oo", "automation_run_key_too_long"],
  ] as const) {
    assert.throws(() => automationRunKey(id, revision, occurrenceId), { code });
  }
});

test("a text is one line that says something", () => {
  assert.equal(automationText(" as it came "), " as it came ");
  for (const value of ["", " ", "a\tb", "a\u0000", "x".repeat(257), 5]) {
    assert.throws(() => automationText(value), { code: "invalid_automation_field" });
  }
});
