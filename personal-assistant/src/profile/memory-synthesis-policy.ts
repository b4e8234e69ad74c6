/*
 * Holds the default timings and limits for memory synthesis and resolves partial settings against
 * them. Given members replace defaults first and the merged result is checked afterwards, so the
 * caller gets complete settings or an error.
 */
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { membersOf } from "../values.ts";

/**
 * Upper bound for each of the four durations: 7 × 24 hours in milliseconds.
 */
const SEVEN_DAYS_MS = 604_800_000;

export interface MemorySynthesisSettings {
  readonly enabled: boolean;
  readonly debounceMs: number;
  readonly deadlineMs: number;
  readonly pollMs: number;
  readonly refreshMs: number;
}

const defaults: MemorySynthesisSettings = Object.freeze({
  enabled: true,
  debounceMs: 15_000,
  deadlineMs: 90_000,
  pollMs: 3_600_000,
  refreshMs: 86_400_000,
});

/** How an assistant works out from its conversations what to remember. */
export const MemorySynthesisPolicy = {
  defaults,

  limits: Object.freeze({
    evidence: 12,
    evidenceCharacters: 8000,
    changes: 64,
    content: 500,
    snapshot: 512,
    pending: 64,
  }),

  // Only undefined falls back to an empty object; null is refused as an unknown setting.
  resolve(raw: unknown = {}): MemorySynthesisSettings {
    const given = membersOf(raw, Object.keys(defaults));
    if (given === null) throw new Error("Unknown memory policy setting");
    const settings = { ...defaults, ...given };
    if (typeof settings.enabled !== "boolean") throw new Error("memoryPolicy.enabled must be boolean");
    for (const name of ["debounceMs", "deadlineMs", "pollMs", "refreshMs"] as const) {
      // A debounce of 0 is allowed, while the other three must be at least 1.
      const lowest = name === "debounceMs" ? 0 : 1;
      if (!isWholeNumber(settings[name], lowest, SEVEN_DAYS_MS)) throw new Error(`Invalid memoryPolicy.${name}`);
    }
    return settings;
  },
};
