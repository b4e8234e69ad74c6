/*
 * Runs whole catalogs through the projection against real SQLite files, from the stored policy to
 * the hidden flags and remaining efforts. Each test writes its own policy into a temporary
 * directory. The gateway is found through an environment variable that the whole process shares,
 * so the test that opens one also has it removed at its end. Where a policy or a needed gateway
 * can't be used, the projection must throw and not return a catalog without restrictions.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import test, { type TestContext } from "node:test";
import { openModelGatewayStore } from "@quillmoor/account-pool-host/open";
import { temporaryDirectory } from "@quillmoor/encoding/testing/temporary-directory";
import { projectModelCatalog } from "./project-models.ts";

const EFFORTS = [{ reasoningEffort: "low" }, { reasoningEffort: "high" }];

test("without a policy every model stays as it is", () => {
  const models = [
    { model: "m", name: "M", supportedReasoningEfforts: EFFORTS },
    { id: "n", hidden: true },
  ];
  // An empty path means no policy. The fields of the projection are still added: missing efforts
  // become an empty list, and a model that was hidden before stays hidden.
  assert.deepEqual(projectModelCatalog("", "codex", models), [
    { ...models[0], policyRestricted: false, policyRestrictedEfforts: [], hidden: false },
    { ...models[1], policyRestricted: false, policyRestrictedEfforts: [], supportedReasoningEfforts: [] },
  ]);
});

test("a forbidden model is hidden with all its efforts, a forbidden effort leaves the others", (t) => {
  const path = storePolicy(t, [
    { engine: "codex", model: "m" },
    { engine: "codex", effort: "high" },
  ]);
  // The id counts only where the model is null or missing, so the first entry is judged as "m" and
  // the second as "n".
  const [forbidden, limited] = projectModelCatalog(path, "codex", [
    { model: "m", id: "ignored", supportedReasoningEfforts: EFFORTS },
    { model: null, id: "n", supportedReasoningEfforts: EFFORTS },
  ]);
  // A rule without an effort matches every effort, so both are listed as restricted and none is
  // left.
  assert.deepEqual(
    [forbidden?.hidden, forbidden?.policyRestrictedEfforts, forbidden?.supportedReasoningEfforts],
    [true, ["low", "high"], []],
  );
  assert.deepEqual(
    [limited?.hidden, limited?.policyRestrictedEfforts, limited?.supportedReasoningEfforts],
    [false, ["high"], [{ reasoningEffort: "low" }]],
  );
});

test("a model is judged under the engine that its id names, except where all are codex models", (t) => {
  const path = storePolicy(t, [
    { engine: "codex", model: "pi:m" },
    { engine: "claude-code", model: "claude-code:m" },
  ]);
  const models = [{ model: "pi:m" }, { model: "claude-code:m" }, { model: "gemini:m" }];
  const hidden = (fallback: string) => projectModelCatalog(path, fallback, models).map((model) => model.hidden);
  // Under "codex" the prefix is not read: "pi:m" is judged as a codex model and meets the first
  // rule, while the rule for claude-code applies to nothing.
  assert.deepEqual(hidden("codex"), [true, false, false]);
  // Under another host the prefix decides: "pi:m" now belongs to pi, which has no rule, and
  // "claude-code:m" meets its own. The fallback would serve only ids without a known prefix.
  assert.deepEqual(hidden("pi"), [false, true, false]);
});

// The equal rules differ in the order of their keys, which the parser evens out before it compares
// them. The 1001 rules are all different, so only their number can be the reason for the refusal.
for (const [why, rules] of [
  ["more than 1000 rules", Array.from({ length: 1001 }, (_, number) => ({ engine: "pi", model: `${number}` }))],
  ["an engine that it can't name", [{ engine: "gemini", model: "m" }]],
  ["a rule that forbids nothing", [{ engine: "codex" }]],
  ["a rule with an unknown key", [{ engine: "codex", model: "m", until: 1 }]],
  ["an empty model", [{ engine: "codex", model: "" }]],
  [
    "two equal rules",
    [
      { engine: "codex", model: "m", effort: "low" },
      { effort: "low", model: "m", engine: "codex" },
    ],
  ],
] as const) {
  test(`no catalog is given out under a policy with ${why}`, (t) => {
    const path = storePolicy(t, rules);
    // Even an empty catalog is refused, because the policy is read before any model is looked at.
    assert.throws(() => projectModelCatalog(path, "codex", []), { message: "model_policy_unavailable" });
  });
}

test("no catalog is given out when the policy can't be read", (t) => {
  const missing = join(temporaryDirectory(t), "missing.sqlite");
  // In turn: a relative path, a file that doesn't exist, and a database whose only row has the
  // singleton 2 and so isn't found.
  for (const path of ["policy.sqlite", missing, storePolicy(t, [], 2)]) {
    assert.throws(() => projectModelCatalog(path, "codex", []), { message: "model_policy_unavailable" });
  }
});

test("a model of a contributed provider is also judged as one of its template", (t) => {
  const gateway = openGateway(t);
  gateway.prepareContribution("a/b", "ann", "template/x", "team");
  // The slash of "template/x" is encoded in the id, which keeps provider and name apart.
  const policy = storePolicy(t, [{ engine: "codex", model: "configured/template%2Fx/m" }]);
  const project = (...ids: string[]) =>
    projectModelCatalog(
      policy,
      "codex",
      ids.map((model) => ({ model })),
    ).map((model) => model.hidden);

  const unavailable = { message: "model_gateway_connection_unavailable" };
  // One model of an unshared provider fails the whole list, including "m", which needs no gateway.
  assert.throws(() => project("m", "configured/a%2Fb/m"), unavailable, "it isn't shared yet");
  gateway.contributionState("a/b", "ann", "shared");
  // The first id becomes "configured/template%2Fx/m" through its template and meets the rule; the
  // second becomes the same with "n" and doesn't. An unknown provider has no template, so its
  // model is judged by its own id alone.
  assert.deepEqual(project("configured/a%2Fb/m", "configured/a%2Fb/n", "configured/unknown/m", "m"), [
    true,
    false,
    false,
    false,
  ]);
  // These count as configured models but don't yield a provider and a name, so they are refused
  // and not judged by the raw id.
  for (const id of ["configured/a%2Fb/m/n", "configured/a", "configured/%/m"]) {
    assert.throws(() => project(id), unavailable, id);
  }

  // An empty variable is set but is no absolute path. It matters only once a configured model is
  // in the list, so "m" still passes.
  process.env.QUILLMOOR_MODEL_GATEWAY_DATABASE = "";
  assert.deepEqual(project("m"), [false]);
  assert.throws(() => project("configured/a%2Fb/m"), { message: "model_gateway_unavailable" });
  // Deleted, since assigning undefined would store the text "undefined". With no gateway named,
  // the template is unknown and the rule for it no longer applies.
  delete process.env.QUILLMOOR_MODEL_GATEWAY_DATABASE;
  assert.deepEqual(project("configured/a%2Fb/m"), [false]);
});

/**
 * Stores the rules unchecked, so that tests can plant a broken policy. A singleton other than 1
 * gives a policy that the reader doesn't find.
 */
function storePolicy(t: TestContext, rules: unknown, singleton = 1): string {
  const path = join(temporaryDirectory(t), "policy.sqlite");
  const database = new DatabaseSync(path);
  database.exec("CREATE TABLE model_usage_policy (singleton INTEGER PRIMARY KEY, revision INTEGER, rules TEXT) STRICT");
  database.prepare("INSERT INTO model_usage_policy VALUES (?, 1, ?)").run(singleton, JSON.stringify(rules));
  database.close();
  return path;
}

function openGateway(t: TestContext) {
  const path = join(temporaryDirectory(t), "gateway.sqlite");
  const gateway = openModelGatewayStore(path);
  // Set here because the projection takes the path from the environment and not as an argument.
  process.env.QUILLMOOR_MODEL_GATEWAY_DATABASE = path;
  t.after(() => {
    delete process.env.QUILLMOOR_MODEL_GATEWAY_DATABASE;
    gateway.close();
  });
  return gateway;
}
