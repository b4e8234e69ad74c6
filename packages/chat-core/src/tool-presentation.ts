import { isRecord } from "@quillmoor/encoding/value-rules";
import type { ToolActivityBlock, ToolActivityPresentation, ToolActivityState } from "./tool-activity-presenters.ts";

/** Between the parts of a summary. */
export const SEPARATOR = " · ";

const PHASE_LABELS = { running: "Running", completed: "Completed", failed: "Failed", interrupted: "Stopped" };

export function activityPhaseLabel(state: ToolActivityState): string {
  return PHASE_LABELS[state];
}

/** A tool's name as a person would write it: "Set thread title" for "set_thread_title". */
export function formatDynamicToolName(value: string): string {
  const words = value
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .replace(/([A-Z]+)([A-Z][a-z])/g, "$1 $2")
    .replace(/[_-]+/g, " ")
    .trim()
    .toLocaleLowerCase();
  return words === "" ? value : words.charAt(0).toLocaleUpperCase() + words.slice(1);
}

export function isNonBlank(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/** The first of the members that holds more than white space; undefined when none does, or `input` has no members. */
export function firstNonBlank(input: unknown, ...names: readonly string[]): string | undefined {
  return isRecord(input) ? names.map((name) => input[name]).find(isNonBlank) : undefined;
}

/** Whether there is something to look at. */
export function hasValue(value: unknown): boolean {
  if (value === null || value === undefined) return false;
  if (typeof value === "string") return isNonBlank(value);
  return typeof value !== "object" || Object.keys(value).length > 0;
}

export function toolPresentationBase(block: ToolActivityBlock, state: ToolActivityState) {
  const canExpand = hasValue(block.input) || hasValue(block.output) || block.errorMessage !== null;
  return { state, canExpand, durationMs: block.durationMs };
}

export function genericFields(id: string) {
  return {
    summaryKey: id,
    continuesLiveActivityBetweenCalls: false,
    summaryOnlyInConversationGroup: false,
  } satisfies Partial<ToolActivityPresentation>;
}
