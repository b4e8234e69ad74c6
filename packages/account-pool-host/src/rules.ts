/*
 * Validates values for the ledger: a check hands back its value unchanged but typed, or raises a
 * ModelGatewayError with status 400.
 */
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { ModelGatewayError } from "./gateway-error.ts";
import type { GatewayScope } from "./records.ts";

/**
 * A sum of up to 9007 counts of this size stays below 2 ** 53 and so remains exact.
 */
const MAX_COUNT = 10 ** 12;

export function identifier(value: unknown): string {
  if (!isText(value, { max: 1024, controls: "no C0" })) throw new ModelGatewayError("invalid_gateway_identity", 400);
  return value;
}

/** Token counts, revisions and the like. */
export function count(value: unknown, min: 0 | 1 = 0, max = MAX_COUNT): number {
  if (!isWholeNumber(value, min, max)) throw new ModelGatewayError("invalid_gateway_limit", 400);
  return value;
}

export function scopeOf(value: unknown): GatewayScope {
  if (value !== "personal" && value !== "team") throw new ModelGatewayError("invalid_gateway_scope", 400);
  return value;
}

/** A calendar month in UTC as YYYY-MM. */
export function calendarMonth(value: unknown): string {
  if (typeof value !== "string" || !/^[0-9]{4}-(0[1-9]|1[0-2])$/.test(value)) {
    throw new ModelGatewayError("invalid_gateway_period", 400);
  }
  return value;
}

/**
 * Takes the first seven characters of the UTC form: 2026-01-15T00:00:00.000Z gives 2026-01. An
 * invalid time raises a RangeError.
 */
export function periodOf(time: number): string {
  return new Date(time).toISOString().slice(0, 7);
}
