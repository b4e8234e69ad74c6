import { gatewayPolicyModel, gatewayPolicyModels } from "./gateway-policy-models.ts";
import { type ModelPolicy, type PolicyRule, readPolicy } from "./policy.ts";

/** A model as an engine lists it; what isn't named here passes unchanged. */
export interface CatalogModel {
  readonly model?: unknown;
  /** Names the model where `model` is missing. */
  readonly id?: unknown;
  readonly hidden?: unknown;
  readonly supportedReasoningEfforts?: readonly ReasoningEffort[] | null;
}

interface ReasoningEffort {
  readonly reasoningEffort: string;
}

type ProjectedModel<Model extends CatalogModel = CatalogModel> = Model & {
  readonly policyRestricted: boolean;
  readonly policyRestrictedEfforts: readonly string[];
  readonly hidden: boolean;
  readonly supportedReasoningEfforts: readonly ReasoningEffort[];
};

/** A catalog as the policy stored at `path` leaves it. An engine host other than "codex" lists several engines. */
export function projectModelCatalog<Model extends CatalogModel>(
  path: string | null | undefined,
  fallback: string,
  models: readonly Model[],
): ProjectedModel<Model>[] {
  const policy = readPolicy(path);
  if (fallback === "codex") return projectModels(path, fallback, models, policy);
  return models.flatMap((model) => projectModels(path, modelEngine(modelId(model), fallback), [model], policy));
}

/** Marks and hides the models that the policy forbids, and takes the forbidden efforts from the others. */
export function projectModels<Model extends CatalogModel>(
  path: string | null | undefined,
  engine: string,
  models: readonly Model[],
  policy: ModelPolicy = readPolicy(path),
): ProjectedModel<Model>[] {
  const templates = gatewayPolicyModels(engine, models.map(modelId));
  return models.map((model) => {
    const id = modelId(model);
    const rules = rulesFor(policy.rules, engine, id, templates.get(id));
    const efforts = model.supportedReasoningEfforts ?? [];
    const isForbidden = ({ reasoningEffort }: ReasoningEffort) => forbid(rules, reasoningEffort);
    const policyRestricted = forbid(rules);
    return {
      ...model,
      policyRestricted,
      policyRestrictedEfforts: efforts.filter(isForbidden).map(({ reasoningEffort }) => reasoningEffort),
      hidden: model.hidden === true || policyRestricted,
      supportedReasoningEfforts: efforts.filter((effort) => !isForbidden(effort)),
    };
  });
}

/** Whether a rule forbids the model altogether, or with this effort. */
export function denied(rules: readonly PolicyRule[], engine: string, model: unknown, effort?: string): boolean {
  return forbid(rulesFor(rules, engine, model, gatewayPolicyModel(engine, model)), effort);
}

function rulesFor(rules: readonly PolicyRule[], engine: string, model: unknown, template: unknown): PolicyRule[] {
  return rules.filter(
    (rule) => rule.engine === engine && (rule.model === undefined || rule.model === model || rule.model === template),
  );
}

function forbid(rulesOfModel: readonly PolicyRule[], effort?: string): boolean {
  return rulesOfModel.some((rule) => rule.effort === undefined || rule.effort === effort);
}

function modelId({ model, id }: CatalogModel): unknown {
  return model ?? id;
}

const ENGINES_BY_PREFIX = [
  ["pi:", "pi"],
  ["ziv-model:", "ziv"],
  ["ziv-acp:", "ziv-acp"],
  ["acp:", "acp"],
  ["claude-code:", "claude-code"],
  ["gemini:", "gemini"],
] as const;

export function modelEngine(model: unknown, fallback = "codex"): string {
  const id = String(model ?? "");
  return ENGINES_BY_PREFIX.find(([prefix]) => id.startsWith(prefix))?.[1] ?? fallback;
}
