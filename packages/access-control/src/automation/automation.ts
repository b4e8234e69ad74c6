import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { localMinute } from "@quillmoor/encoding/wall-clock";
import { AutomationError } from "../ledger/automation-error.ts";

// When an automation runs

export type AutomationSchedule =
  | { readonly kind: "once" /** In ms since the epoch. */; readonly at: number }
  | { readonly kind: "cron"; readonly expression: string; readonly timezone: string };

export function parseAutomationSchedule(value: unknown): AutomationSchedule {
  const schedule = automationRecord(value);
  if (schedule.kind === "once") {
    automationFields(schedule, ["kind", "at"]);
    if (!isWholeNumber(schedule.at)) throw new AutomationError("invalid_once_time");
    return { kind: "once", at: schedule.at };
  }
  automationFields(schedule, ["kind", "expression", "timezone"]);
  if (schedule.kind !== "cron") throw new AutomationError("invalid_schedule_kind");
  const expression = automationText(schedule.expression, 128);
  const timezone = automationText(schedule.timezone, 128);
  cronFields(expression);
  try {
    localMinute(0, timezone);
  } catch {
    // The platform's word on a zone that it doesn't know.
    throw new AutomationError("invalid_timezone");
  }
  return { kind: "cron", expression, timezone };
}

/** The lowest and the highest value of minute, hour, day of month, month and day of week (0 is Sunday). */
const CRON_RANGES = [
  [0, 59],
  [0, 23],
  [1, 31],
  [1, 12],
  [0, 6],
] as const;

/** The values that each of the five fields of a cron expression selects. */
export function cronFields(expression: string): Set<number>[] {
  const fields = expression.trim().split(/\s+/);
  if (fields.length !== CRON_RANGES.length) throw invalidCron();
  return CRON_RANGES.map(([lowest, highest], position) => {
    const items = fields[position]!.split(",");
    return new Set(items.flatMap((item) => cronItem(item, lowest, highest)));
  });
}

/** Reads "*", "5" or "5-30", each with or without a step such as "/10". */
function cronItem(item: string, lowest: number, highest: number): number[] {
  const match = /^(?:\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/.exec(item);
  if (!match) throw invalidCron();
  const [, first, last, every] = match;
  const step = Number(every ?? 1);
  const start = Number(first ?? lowest);
  // A lone number with a step goes on to the end of the range.
  const end = Number(last ?? (every === undefined ? first : undefined) ?? highest);
  const isValid = step >= 1 && step <= highest - lowest + 1 && start >= lowest && end <= highest && start <= end;
  if (!isValid) throw invalidCron();
  return Array.from({ length: Math.floor((end - start) / step) + 1 }, (_, index) => start + index * step);
}

function invalidCron(): AutomationError {
  return new AutomationError("invalid_cron");
}

// What an automation runs

export type AutomationTarget = ScriptTarget | PromptTarget | NewThreadTarget;

interface ScriptTarget {
  readonly kind: "script";
  readonly hostId: string;
  readonly environment: string;
  readonly cwd: string;
  readonly argv: readonly string[];
}

/** Puts a prompt into a conversation that exists. */
interface PromptTarget {
  readonly kind: "cron";
  readonly threadId: string;
  readonly environment: string;
  readonly prompt: string;
}

/** Opens a thread from another one for its prompt. */
interface NewThreadTarget {
  readonly kind: "once";
  readonly sourceThreadId: string;
  readonly driver: string;
  readonly model: string;
  readonly environment: string;
  readonly prompt: string;
  readonly reasoning?: string;
}

const MAX_PROMPT = 16_384;
const MAX_PATH = 4096;
const MAX_SCRIPT = 16_384;

export function parseAutomationTarget(value: unknown): AutomationTarget {
  const target = automationRecord(value);
  if (target.kind === "script") return scriptTarget(target);
  if (target.kind === "cron") return promptTarget(target);
  return newThreadTarget(target);
}

function scriptTarget(target: Record<string, unknown>): ScriptTarget {
  automationFields(target, ["kind", "hostId", "environment", "cwd", "argv"]);
  const { argv, cwd } = target;
  const isVector = Array.isArray(argv) && argv.length >= 1 && argv.length <= 64;
  if (!isVector || JSON.stringify(target).length > MAX_SCRIPT) throw new AutomationError("invalid_script_argv");
  if (typeof cwd !== "string" || !cwd.startsWith("/")) throw new AutomationError("absolute_script_cwd_required");
  return {
    kind: "script",
    hostId: automationText(target.hostId),
    environment: automationText(target.environment),
    cwd: automationText(cwd, MAX_PATH),
    argv: Array.from(argv, (argument) => automationText(argument, MAX_PATH)),
  };
}

function promptTarget(target: Record<string, unknown>): PromptTarget {
  automationFields(target, ["kind", "threadId", "environment", "prompt"]);
  return {
    kind: "cron",
    threadId: automationText(target.threadId),
    environment: automationText(target.environment),
    prompt: automationText(target.prompt, MAX_PROMPT),
  };
}

function newThreadTarget(target: Record<string, unknown>): NewThreadTarget {
  automationFields(target, ["kind", "sourceThreadId", "driver", "model", "reasoning", "environment", "prompt"]);
  if (target.kind !== "once") throw new AutomationError("invalid_target_kind");
  return {
    kind: "once",
    sourceThreadId: automationText(target.sourceThreadId),
    driver: automationText(target.driver),
    model: automationText(target.model),
    environment: automationText(target.environment),
    prompt: automationText(target.prompt, MAX_PROMPT),
    ...(target.reasoning !== undefined && { reasoning: automationText(target.reasoning) }),
  };
}

// Which run of an automation

/** Names one firing of one revision. No part but the whole may hold a colon, so a key splits without doubt. */
export function automationRunKey(id: unknown, revision: unknown, occurrenceId: unknown): string {
  if (!isKeyPart(id) || !isKeyPart(occurrenceId) || !isWholeNumber(revision, 1)) {
    throw new AutomationError("invalid_run_identity");
  }
  const key = `${automationText(id)}:${revision}:${automationText(occurrenceId, 64)}`;
  if (key.length > 128) throw new AutomationError("automation_run_key_too_long");
  return key;
}

function isKeyPart(value: unknown): value is string {
  return typeof value === "string" && !value.includes(":");
}

// Records and texts from outside

/** A text of one line that says something. It is used as it came, never trimmed. */
export function automationText(value: unknown, max = 256): string {
  if (!isText(value, { max, blank: false, controls: "no C0" })) throw new AutomationError("invalid_automation_field");
  return value;
}

export function automationRecord(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new AutomationError("invalid_automation_object");
  return value;
}

/** Refuses a record that holds any other key. Keys may be missing. */
export function automationFields(record: object, allowed: readonly string[]): void {
  if (!hasMembers(record, [], allowed)) throw new AutomationError("unexpected_automation_field");
}
