/*
 * Checks a one-shot or calendar schedule and finds when it next comes up. Both the exported
 * normalize and next accept raw input, and next normalizes it again before using it. A calendar is
 * searched by stepping through real minutes and reading what a clock in its zone shows at each, so
 * shifts of the clock need no arithmetic of their own.
 */
import { isRecord, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { readWallClock, wallClock } from "@quillmoor/encoding/wall-clock";
import { epochTime, membersOf } from "../values.ts";

export type Schedule =
  | { readonly kind: "once" /** In ms since 1970. */; readonly at: number }
  | {
      readonly kind: "calendar";
      readonly timeZone: string;
      /** 0 is Sunday. */
      readonly weekdays: readonly number[];
      readonly hours: readonly number[];
      readonly minutes: readonly number[];
    };

const MINUTE_MS = 60_000;
/**
 * Eight days hold every weekday at least once, but not always a second time if the first is lost
 * to a clock change.
 */
const SEARCHED_MS = 691_200_000;
const EVERY_DAY = [0, 1, 2, 3, 4, 5, 6];

/** When an assistant does what it was told to do later, or again and again. */
export const CalendarSchedule = {
  normalize,
  formatter: wallClock,
  wall: readWallClock,

  /** The first time after `after`; null when there is none. At `lastAt` the schedule has come up already. */
  next(raw: unknown, after: unknown, lastAt?: number): number | null {
    // Callers may pass a stored schedule as it is; a malformed one throws here.
    const schedule = normalize(raw);
    const anchor = epochTime(after, "schedule anchor");
    // An anchor equal to the time itself gives null, so a one-shot does not come up again.
    if (schedule.kind === "once") return schedule.at > anchor ? schedule.at : null;
    const clock = wallClock(schedule.timeZone);
    // Clocks that are put back show a minute twice, and it counts once.
    const skipped = lastAt === undefined ? null : readWallClock(clock, lastAt).key;
    // Rounds down to the minute and adds one, so the result is later than the anchor: 08:59:59.999
    // gives 09:00, and 09:00:00.000 gives 09:01.
    const start = anchor - (anchor % MINUTE_MS) + MINUTE_MS;
    // Steps in epoch time, so a local minute that clocks skip is simply not met.
    for (let at = start; at <= anchor + SEARCHED_MS; at += MINUTE_MS) {
      const { key, fields } = readWallClock(clock, at);
      // The two fields left out lie between hour and weekday.
      const [minute, hour, , , weekday] = fields as [number, number, number, number, number];
      const isDue =
        schedule.weekdays.includes(weekday) && schedule.hours.includes(hour) && schedule.minutes.includes(minute);
      // The key is equal for both showings of a repeated minute but differs between dates, so next
      // week's 02:30 still counts.
      if (isDue && key !== skipped) return at;
    }
    throw new Error("Calendar has no occurrence within eight days");
  },
};

function normalize(raw: unknown): Schedule {
  if (!isRecord(raw)) throw new Error("Invalid schedule");
  if (raw.kind === "once") {
    if (!membersOf(raw, ["kind", "at"])) throw new Error("Unknown one-shot schedule field");
    return { kind: "once", at: epochTime(raw.at, "schedule.at") };
  }
  if (raw.kind !== "calendar" || !membersOf(raw, ["kind", "timeZone", "weekdays", "hours", "minutes"])) {
    throw new Error("Use an explicit calendar or once schedule");
  }
  return {
    kind: "calendar",
    timeZone: calendarTimeZone(raw.timeZone),
    weekdays: calendarNumbers("weekdays", raw.weekdays ?? EVERY_DAY, 6),
    hours: calendarNumbers("hours", raw.hours, 23),
    minutes: calendarNumbers("minutes", raw.minutes, 59),
  };
}

function calendarTimeZone(value: unknown): string {
  if (typeof value !== "string" || value.length > 100) throw new Error("Calendar timezone is required");
  try {
    // Called only because it throws for a zone it does not know.
    wallClock(value);
    return value;
  } catch {
    throw new Error("Unknown calendar timezone");
  }
}

function calendarNumbers(name: string, value: unknown, highest: number): number[] {
  // The length is limited before repeats are removed, so a list longer than its range is refused
  // even if its values are fine.
  const isList = Array.isArray(value) && value.length >= 1 && value.length <= highest + 1;
  if (!isList || !value.every((number) => isWholeNumber(number, 0, highest))) {
    throw new Error(`Invalid calendar ${name}`);
  }
  // The comparison is needed because a plain sort orders numbers as text, with 10 before 9.
  return [...new Set<number>(value)].sort((left, right) => left - right);
}
