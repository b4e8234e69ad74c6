// Projects a catalog of models of contributed providers, held against one open of each file, one lookup for each model
// and the plain filtering.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { openModelGatewayStore } from "@quillmoor/account-pool-host/open";
import { reportComparedTimes } from "@quillmoor/encoding/testing/compared-times";
import { projectModelCatalog } from "./project-models.ts";

const MODELS = 300;
const PROVIDERS = 20;
/**
 * In the plain projection the first rule hides model 7 through its template, and the second takes
 * "highest" from the others, which keep four of five efforts. The last belongs to another engine
 * and only adds a rule to pass over.
 */
const RULES = [
  { engine: "codex", model: "configured/template/model 7" },
  { engine: "codex", effort: "highest" },
  { engine: "pi", model: "pi:m" },
];

const directory = mkdtempSync(join(tmpdir(), "quillmoor-catalog-bench-"));
const [policyPath, gatewayPath] = [join(directory, "policy.sqlite"), join(directory, "gateway.sqlite")];
const gateway = openModelGatewayStore(gatewayPath);
try {
  storePolicy();
  for (let provider = 0; provider < PROVIDERS; provider += 1) {
    gateway.prepareContribution(`provider ${provider}`, "ann", "template", "team");
    // A contribution in any other state makes the projection throw, so each provider must be
    // shared before the timing starts.
    gateway.contributionState(`provider ${provider}`, "ann", "shared");
  }
  // The projection looks the variable up at each call, so it must be set before the first one.
  process.env.QUILLMOOR_MODEL_GATEWAY_DATABASE = gatewayPath;
  const efforts = ["low", "medium", "high", "higher", "highest"].map((reasoningEffort) => ({ reasoningEffort }));
  // Each provider gets 300 / 20 = 15 models. Number 27 becomes "configured/provider%207/model 27",
  // where %20 is the encoded space of "provider 7".
  const models = Array.from({ length: MODELS }, (_, number) => ({
    model: `configured/provider%20${number % PROVIDERS}/model ${number}`,
    supportedReasoningEfforts: efforts,
  }));
  // Both sides get the same models and open the same two databases anew in each call. The engine
  // "codex" lets the catalog go through as one list; another host would have its models projected
  // one by one, with a gateway lookup of its own for each.
  await reportComparedTimes(
    `a catalog of ${MODELS} models of contributed providers`,
    () => projectModelCatalog(policyPath, "codex", models),
    () => plainProjection(models),
    "one open of each file, one lookup per model and the plain filtering",
    1.25,
  );
} finally {
  // The store is closed before its directory is removed, also when the measurement fails.
  gateway.close();
  rmSync(directory, { recursive: true, force: true });
}

function storePolicy(): void {
  const database = new DatabaseSync(policyPath);
  database.exec("CREATE TABLE model_usage_policy (singleton INTEGER PRIMARY KEY, revision INTEGER, rules TEXT) STRICT");
  // The reader selects the row whose singleton is 1 and needs an integer revision.
  database.prepare("INSERT INTO model_usage_policy VALUES (1, 1, ?)").run(JSON.stringify(RULES));
  database.close();
}

/**
 * The least work that gives the hidden flag and the remaining efforts: it trusts the stored rules
 * and checks neither their form nor the state of a contribution.
 */
function plainProjection(models: { model: string; supportedReasoningEfforts: { reasoningEffort: string }[] }[]) {
  const policy = new DatabaseSync(policyPath, { readOnly: true });
  const row = policy.prepare("SELECT revision, rules FROM model_usage_policy WHERE singleton = 1").get();
  policy.close();
  const rules = JSON.parse(String(row?.rules)) as { engine: string; model?: string; effort?: string }[];
  const database = new DatabaseSync(gatewayPath, { readOnly: true });
  const find = database.prepare("SELECT template_provider, state FROM gateway_contributions WHERE provider = ?");
  const projected = models.map((entry) => {
    // The split is enough because neither the encoded provider nor the generated names contain a
    // slash.
    const [, provider, name] = entry.model.split("/");
    // The table holds the provider decoded, so "provider%207" is looked up as "provider 7".
    const template = `configured/${find.get(decodeURIComponent(provider!))?.template_provider}/${name}`;
    // Called without an effort, it matches only rules that have none, so the rule for "highest"
    // doesn't hide a model.
    const forbids = (effort?: string) =>
      rules.some(
        (rule) =>
          rule.engine === "codex" &&
          (!rule.model || rule.model === entry.model || rule.model === template) &&
          (!rule.effort || rule.effort === effort),
      );
    return {
      ...entry,
      hidden: forbids(),
      supportedReasoningEfforts: entry.supportedReasoningEfforts.filter((effort) => !forbids(effort.reasoningEffort)),
    };
  });
  database.close();
  return projected;
}
