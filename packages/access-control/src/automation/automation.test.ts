/*
 * Feeds the parsers good and bad input and compares the parsed value or the code of the error.
 * Some bad samples have two faults, or one that a later check would also meet, so the order of
 * checks in the parsers is part of what these tests hold fast.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  automationRunKey,
  automationText,
  cronFields,
  parseAutomationSchedule,
  parseAutomationTarget,
} from "./automation.ts";

test("a cron expression selects the union of its items", () => {
  // "5/20" goes on to the end of the range and gives 5, 25, 45; "05" is the same 5 and adds
  // nothing. Values stand in the order of the items, not of size, because a set keeps insertion
  // order.
  const fields = cronFields("5/20,05,7-9 */12 1-31/15 * 0,6").map((values) => [...values]);
  const months = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12];
  assert.deepEqual(fields, [[5, 25, 45, 7, 8, 9], [0, 12], [1, 16, 31], months, [0, 6]]);
  // A step of 60 is the largest that minutes allow, and it leaves only the lowest value.
  assert.deepEqual([...cronFields(" */60  * * * * ")[0]!], [0]);
});

test("an expression outside the grammar or the ranges is refused", () => {
  // The empty minute fails by count: trimming the expression leaves four fields instead of five.
  const minutes = ["60", "*/0", "*/61", "30-10", "1,,2", "1-2-3", "-1", "1.5", "*5", "5/", "MON", ""];
  const others = ["* * * *", "* * * * * *", "* 24 * * *", "* * 0 * *", "* * * 13 *", "* * * * 7", "@daily"];
  for (const expression of [...minutes.map((minute) => `${minute} * * * *`), ...others]) {
    assert.throws(() => cronFields(expression), { code: "invalid_cron", status: 400 }, expression);
  }
});

const cron = { kind: "cron", expression: "0 9 * * 1-5", timezone: "Europe/Berlin" };
const script = { kind: "script", hostId: "h", environment: "e", cwd: "/work", argv: ["make", "all"] };
const prompt = { kind: "cron", threadId: "t", environment: "e", prompt: "Go on" };
const thread = { kind: "once", sourceThreadId: "t", driver: "d", model: "m", environment: "e", prompt: "Begin" };

test("valid schedules and targets come back as they were given", () => {
  for (const schedule of [cron, { kind: "once", at: 0 }]) {
    assert.deepEqual(parseAutomationSchedule(schedule), schedule);
  }
  // Strict equality tells a missing key from an undefined one, so a reasoning that wasn't given
  // must not appear in the result.
  for (const target of [script, prompt, thread, { ...thread, reasoning: "high" }]) {
    assert.deepEqual(parseAutomationTarget(target), target);
  }
});

test("a schedule is refused for the first thing that is wrong with it", () => {
  // Fields are checked before the kind, so "daily" with a time fails for the time. The 121 zeros
  // would read as minute 0, but the expression has 129 characters and may have 128.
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
  // Five arguments of 4000 characters each keep within 4096, but the target as JSON exceeds
  // 16,384. A null reasoning is refused, as only undefined counts as left out.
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
  // The last key would have 125 + 3 + 2 = 130 characters, over the limit of 128, though each part
  // keeps within its own.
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
