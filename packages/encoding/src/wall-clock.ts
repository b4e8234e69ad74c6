interface LocalMinute {
  /** Such as "2026-03-05T07:04". */
  readonly key: string;
  /** Minute, hour, day of month, month and day of week, in the order of a cron expression. */
  readonly fields: readonly number[];
}

/** What clocks and calendars in the zone show at an instant. Fails with the platform's error for an unknown zone. */
export function localMinute(at: number, timezone: string): LocalMinute {
  return readWallClock(wallClock(timezone), at);
}

const MAX_CLOCKS = 128;
/** By zone, because making one takes far longer than using it. */
const clocks = new Map<string, Intl.DateTimeFormat>();

/** For whoever reads many instants of one zone. */
export function wallClock(timezone: string): Intl.DateTimeFormat {
  let clock = clocks.get(timezone);
  if (!clock) {
    clock = new Intl.DateTimeFormat("en-US", {
      calendar: "gregory",
      numberingSystem: "latn",
      timeZone: timezone,
      year: "numeric",
      month: "2-digit",
      day: "2-digit",
      hour: "2-digit",
      minute: "2-digit",
      hourCycle: "h23",
      weekday: "short",
    });
    if (clocks.size >= MAX_CLOCKS) clocks.clear();
    clocks.set(timezone, clock);
  }
  return clock;
}

const WEEKDAYS = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];

export function readWallClock(clock: Intl.DateTimeFormat, at: number): LocalMinute {
  const parts: Partial<Record<Intl.DateTimeFormatPartTypes, string>> = {};
  for (const { type, value } of clock.formatToParts(at)) parts[type] = value;
  const { year, month, day, hour, minute, weekday } = parts;
  return {
    key: `${year}-${month}-${day}T${hour}:${minute}`,
    fields: [Number(minute), Number(hour), Number(day), Number(month), WEEKDAYS.indexOf(weekday!)],
  };
}
