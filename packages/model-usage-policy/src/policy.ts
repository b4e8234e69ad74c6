/*
 * Loads the model policy from its database and checks it before anyone judges a model by it.
 * Reading goes from the single row through parseRules to one parseRule for each entry, and a
 * single bad rule refuses the whole policy. A failure is thrown and not turned into an empty
 * policy, which would forbid nothing.
 */
import { isAbsolute } from "node:path";
import { isText } from "@quillmoor/encoding/value-rules";
import { withReadOnlyDatabase } from "@quillmoor/sqlite-node/connection";

/** The engines whose models a rule may forbid. */
export const engines = ["codex", "pi", "ziv", "acp", "ziv-acp", "claude-code"] as const;

/** Forbids a model, a reasoning effort, or the effort of one model. */
export interface PolicyRule {
  readonly engine: (typeof engines)[number];
  /**
   * Without a model the rule covers all models of its engine.
   */
  readonly model?: string;
  /**
   * Without an effort the rule forbids the model altogether.
   */
  readonly effort?: string;
}

export interface ModelPolicy {
  readonly revision: number;
  readonly rules: readonly PolicyRule[];
}

const MAX_RULES = 1000;

/** Reads the stored policy afresh; without a path there is none. */
export function readPolicy(path: string | null | undefined): ModelPolicy {
  if (!path) return { revision: 0, rules: [] };
  if (!isAbsolute(path)) throw new Error("model_policy_unavailable");
  try {
    const row = withReadOnlyDatabase(path, (database) =>
      database.prepare("SELECT revision, rules FROM model_usage_policy WHERE singleton = 1").get(),
    );
    const revision = row?.revision;
    // A missing row ends here too, because its revision is undefined.
    if (typeof revision !== "number" || !Number.isSafeInteger(revision)) throw new Error("No policy revision");
    return { revision, rules: parseRules(JSON.parse(String(row?.rules))) };
  } catch (cause) {
    // Callers see one message for an unreadable database, broken JSON and invalid rules; the cause
    // tells them apart.
    throw new Error("model_policy_unavailable", { cause });
  }
}

export function parseRules(value: unknown): PolicyRule[] {
  if (!Array.isArray(value) || value.length > MAX_RULES) throw invalidPolicy();
  const rules = value.map(parseRule);
  // Only exact repeats are refused. A rule for "m" and another for "m" with the effort "low" may
  // stand together, though the first covers the second.
  if (new Set(rules.map((rule) => JSON.stringify(rule))).size < rules.length) throw invalidPolicy();
  return rules;
}

/** Keeps the keys in one order, by which equal rules are recognised. */
function parseRule(value: unknown): PolicyRule {
  if (typeof value !== "object" || value === null || Array.isArray(value)) throw invalidPolicy();
  const { engine, model, effort, ...unknown } = value as Record<string, unknown>;
  const known = engines.find((name) => name === engine);
  // An unknown key is refused and not dropped: a rule with a condition that nobody applies would
  // forbid more than it says.
  if (!known || Object.keys(unknown).length > 0 || (model === undefined && effort === undefined)) throw invalidPolicy();
  return {
    engine: known,
    ...(model !== undefined && { model: ruleText(model) }),
    ...(effort !== undefined && { effort: ruleText(effort) }),
  };
}

function ruleText(value: unknown): string {
  if (!isText(value, { max: 512, controls: "no C0" })) throw invalidPolicy();
  return value;
}

function invalidPolicy(): Error {
  return new Error("invalid_model_policy");
}
