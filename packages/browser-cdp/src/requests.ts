import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { failure } from "./automation-errors.ts";
import { parseKey } from "./keys.ts";

/** What agents can do with a page, and what each operation takes. */
export interface AutomationInputs {
  inspect: Record<never, never>;
  readContext: { includeSelection?: boolean; maxInlineChars?: number };
  click: { ref: string; expectedRevision: number };
  fill: { ref: string; expectedRevision: number; value: string };
  press: { key: string };
  scroll: { x: number; y: number };
  wait: { text: string; timeoutMs: number };
}

export type AutomationMethod = keyof AutomationInputs;

/** Those that act need the focus, and would go wrong while another button or key is down. */
const KINDS: { readonly [Method in AutomationMethod]: "looks" | "acts" } = {
  inspect: "looks",
  readContext: "looks",
  click: "acts",
  fill: "acts",
  press: "acts",
  scroll: "acts",
  wait: "looks",
};

type Rule = (value: unknown) => boolean;

const isRef: Rule = (value) => isText(value, { max: 256, empty: true });
const isRevision: Rule = (value) => isWholeNumber(value, 1);
const isDelta: Rule = (value) => Number.isFinite(value) && Math.abs(value as number) <= 10_000;
const maybe =
  (rule: Rule): Rule =>
  (value) =>
    value === undefined || rule(value);

const FIELDS: { [Method in AutomationMethod]: { [Field in keyof AutomationInputs[Method]]-?: Rule } } = {
  inspect: {},
  readContext: {
    includeSelection: maybe((value) => typeof value === "boolean"),
    maxInlineChars: maybe((value) => isWholeNumber(value, 1, 200_000)),
  },
  click: { ref: isRef, expectedRevision: isRevision },
  fill: {
    ref: isRef,
    expectedRevision: isRevision,
    value: (value) => isText(value, { max: 100_000, empty: true }),
  },
  press: { key: () => true }, // `parseKey` says what is wrong with it.
  scroll: { x: isDelta, y: isDelta },
  wait: {
    text: (value) => isText(value, { max: 10_000 }),
    timeoutMs: (value) => isWholeNumber(value, 1, 60_000),
  },
};

export function isAutomationMethod(method: unknown): method is AutomationMethod {
  return typeof method === "string" && Object.hasOwn(KINDS, method);
}

export function onlyLooks(method: AutomationMethod): boolean {
  return KINDS[method] === "looks";
}

/** A copy of the input that nobody can change any more. Fails unless it is just what the method takes. */
export function parseRequest<Method extends AutomationMethod>(
  method: Method,
  input: unknown,
  platform: string,
): Readonly<AutomationInputs[Method]> {
  const fields = isAutomationMethod(method) ? Object.entries<Rule>(FIELDS[method]) : null;
  const names = fields?.map(([name]) => name);
  if (fields === null || !isRecord(input) || !hasMembers(input, [], names)) throw invalid();
  if (method === "press") parseKey(input.key, platform);
  if (!fields.every(([name, admits]) => admits(input[name]))) throw invalid();
  const present = fields.filter(([name]) => input[name] !== undefined).map(([name]) => [name, input[name]]);
  return Object.freeze(Object.fromEntries(present));
}

function invalid(): Error {
  return failure("INVALID_ARGUMENT", "Invalid browser automation arguments");
}
