/*
 * Reads how a thread's move is going out of what a tool call answered. The call must be of one of
 * the two handoff tools, its output must yield an object, and that object must have a known
 * status; failing any of these, the result is null. After that, members that are missing or of the
 * wrong kind become null or false, and unusable steps are left out. The input isn't looked at, so
 * whether the call's arguments are valid is for the caller to decide.
 */
import { isRecord } from "@quillmoor/encoding/value-rules";
import type { ToolActivityBlock } from "./tool-activity-presenters.ts";
import { firstNonBlank } from "./tool-presentation.ts";

/**
 * A status outside this list voids the whole result, while an unknown direction just becomes null.
 */
const STATUSES = ["queued", "running", "success", "warning", "error"] as const;
const DIRECTIONS = ["to-local", "to-worktree", "to-host-worktree"] as const;

/** What a tool tells of a thread's move to another host or worktree. No text in it is blank. */
export interface ThreadHandoffToolResult {
  readonly operationId: string | null;
  readonly status: (typeof STATUSES)[number];
  readonly threadTitle: string | null;
  readonly destinationHostDisplayName: string | null;
  readonly destinationHostId: string | null;
  readonly destinationThreadId: string | null;
  readonly destinationCwd: string | null;
  readonly revision: number | null;
  readonly steps: readonly ThreadHandoffStep[];
  readonly errorCode: string | null;
  readonly errorMessage: string | null;
  /**
   * Takes a literal true; 1 or "true" becomes false.
   */
  readonly retryable: boolean;
  readonly warningMessage: string | null;
  readonly direction: (typeof DIRECTIONS)[number] | null;
  readonly sourceBranch: string | null;
  readonly localBranch: string | null;
  readonly worktreeBranch: string | null;
}

export interface ThreadHandoffStep {
  readonly id: string;
  readonly status: "pending" | "running" | "done" | "failed";
}

/**
 * Four words for a finished step come down to "done". Keys are unknown so that unchecked values
 * can be looked up as they are.
 */
const STEP_STATUSES: ReadonlyMap<unknown, ThreadHandoffStep["status"]> = new Map([
  ["pending", "pending"],
  ["running", "running"],
  ["done", "done"],
  ["failed", "failed"],
  ["complete", "done"],
  ["completed", "done"],
  ["success", "done"],
]);

/** The result of a call that hands a thread over or asks how that goes; null for every other call. */
export function threadHandoffToolResult(block: ToolActivityBlock): ThreadHandoffToolResult | null {
  if (block.kind !== "dynamic" || block.namespace !== "codex_app") return null;
  if (block.name !== "handoff_thread" && block.name !== "get_handoff_status") return null;
  const result = dynamicResult(block);
  // Searching the list gives the value its narrow type without a cast.
  const status = STATUSES.find((known) => known === result?.status);
  if (result === null || status === undefined) return null;

  // Turns what is blank or missing into null, which keeps the promise that no text here is blank.
  const text = (name: string) => firstNonBlank(result, name) ?? null;
  return {
    operationId: text("operationId"),
    status,
    threadTitle: text("threadTitle"),
    destinationHostDisplayName: text("destinationHostDisplayName"),
    destinationHostId: text("destinationHostId"),
    destinationThreadId: text("destinationThreadId"),
    destinationCwd: text("destinationCwd"),
    revision: Number.isFinite(result.revision) ? (result.revision as number) : null,
    steps: handoffSteps(result.steps),
    errorCode: text("errorCode"),
    errorMessage: text("errorMessage"),
    retryable: result.retryable === true,
    warningMessage: text("warningMessage"),
    direction: DIRECTIONS.find((known) => known === result.direction) ?? null,
    sourceBranch: text("sourceBranch"),
    localBranch: text("localBranch"),
    worktreeBranch: text("worktreeBranch"),
  };
}

/** The object that a call answered, by itself or as the text of a content item. */
export function dynamicResult({ output }: ToolActivityBlock): Record<string, unknown> | null {
  // Output that is no list is the answer itself, as an object or as JSON text.
  if (!Array.isArray(output)) return decodeObject(output);
  // The first item that decodes to an object wins, even if it has no status; plain words such as
  // "Working on it" are passed over.
  for (const item of output) {
    const result = isRecord(item) && item.type === "inputText" ? decodeObject(item.text) : null;
    if (result !== null) return result;
  }
  return null;
}

function decodeObject(value: unknown): Record<string, unknown> | null {
  if (typeof value !== "string") return isRecord(value) ? value : null;
  try {
    const decoded: unknown = JSON.parse(value);
    // Text such as 12 or null is valid JSON but no object, and ends as null too.
    return isRecord(decoded) ? decoded : null;
  } catch {
    // Tools may answer in plain words.
    return null;
  }
}

export function handoffSteps(value: unknown): ThreadHandoffStep[] {
  if (!Array.isArray(value)) return [];
  // An empty list drops a step without leaving a gap, so the steps kept stay in order but may have
  // other indexes than in the answer.
  return value.flatMap((step) => {
    const id = firstNonBlank(step, "id");
    const status = handoffStepStatus(step?.status);
    return id !== undefined && status !== null ? [{ id, status }] : [];
  });
}

export function handoffStepStatus(value: unknown): ThreadHandoffStep["status"] | null {
  return STEP_STATUSES.get(value) ?? null;
}
