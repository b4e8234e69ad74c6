/*
 * Resolves the limits for a run: given settings replace the defaults, and each result is checked
 * against one table of bounds.
 */
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { membersOf } from "../values.ts";

export interface RunSettings {
  readonly maxSteps: number;
  readonly workTimeoutMs: number;
  readonly modelTimeoutMs: number;
  readonly maxRetries: number;
}

const defaults: RunSettings = Object.freeze({
  maxSteps: 128,
  workTimeoutMs: 600_000,
  modelTimeoutMs: 120_000,
  maxRetries: 2,
});

/**
 * Both ends are allowed, and the order decides which of several faults is reported. Error messages
 * are built from these numbers, so a changed bound changes its message too.
 */
const BOUNDS = [
  ["maxSteps", 1, 5000],
  ["workTimeoutMs", 1, 86_400_000],
  ["modelTimeoutMs", 1, 3_600_000],
  ["maxRetries", 0, 5],
] as const;

/** How long and how often an assistant may try. */
export const RunPolicy = {
  defaults,

  // Null does not count as missing and is refused.
  resolve(raw: unknown = {}): RunSettings {
    const given = membersOf(raw, Object.keys(defaults));
    if (given === null) throw new Error("Unknown run policy setting");
    const settings = { ...defaults, ...given };
    for (const [name, low, high] of BOUNDS) {
      if (!isWholeNumber(settings[name], low, high)) throw new Error(`runPolicy.${name} must be ${low}..${high}`);
    }
    return settings;
  },
};
