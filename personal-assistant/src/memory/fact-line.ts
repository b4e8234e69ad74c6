import { hash } from "node:crypto";
import { requireText } from "../values.ts";
import type { MemoryFactChange } from "./memory-rows.ts";

const MAX_RAW = 1_000_000;
const MAX_FACT = 500;
const NO_DAY = "0000-00-00";
const FIRST_DAY = Date.parse("0000-01-01T00:00:00Z");
const AFTER_LAST_DAY = Date.parse("+010000-01-01T00:00:00Z");

/** A line such as "- (2026-03-05) Likes tea". */
export interface FactLine {
  readonly date: string;
  readonly text: string;
  readonly contentId: string;
}

/** Null for headings, prose and whatever else stands between the facts. */
export function parseFactLine(line: string): FactLine | null {
  // The first line of a file may begin with a byte order mark.
  const head = /^\ufeff?-\s+\((\d{4}-\d{2}-\d{2})\)\s/.exec(line);
  const raw = head ? line.slice(head[0].length).trim() : "";
  if (raw === "" || /[\r\n\u2028\u2029]/.test(raw)) return null;
  const text = normalizeMemory(raw);
  return { date: head![1]!, text, contentId: fileContentId(text) };
}

export function writeFactLine({ value, updatedAt }: Pick<MemoryFactChange, "value" | "updatedAt">): string {
  return `- (${day(updatedAt)}) ${normalizeMemory(value)}\n`;
}

/** The text of a fact as its line gives it back. */
export function normalizeMemory(value: unknown): string {
  const text = requireText(value, "memory content", MAX_RAW);
  // The cut may leave a space at the end, and the line would lose it.
  return text.replace(/\s+/g, " ").trim().slice(0, MAX_FACT).trimEnd();
}

/** The same for texts that differ only in case. */
export function fileContentId(normalized: string): string {
  return hash("sha1", normalized.toLowerCase()).slice(0, 16);
}

/** The date in UTC. What has no date of four, two and two digits has none at all. */
export function day(at: number): string {
  if (at === 0 || at < FIRST_DAY || at >= AFTER_LAST_DAY) return NO_DAY;
  return new Date(at).toISOString().slice(0, 10);
}

/** The time that a line's date stands for; 0 for a month or a day that no calendar has. */
export function midnight(date: string): number {
  return Date.parse(`${date}T00:00:00Z`) || 0;
}
