/*
 * Checks which engine choices and Codex settings are accepted, and the message for each refusal.
 * Three base settings are varied one member at a time: a loopback endpoint, a remote endpoint and
 * a model that the host manages.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveHarnesses, validateCodexConfig } from "./harnesses.ts";

/**
 * Its loopback address lets it do without a credentialFile.
 */
const CODEX = { binary: "/usr/bin/codex", modelId: "vendor/model-1.5:latest", baseUrl: "http://127.0.0.1:8080/v1" };
/**
 * Refused as it stands, because a remote endpoint needs a credentialFile; the tests add one or
 * expect that error.
 */
const REMOTE = { ...CODEX, baseUrl: "https://models.example/v1" };
const MANAGED = { binary: "/usr/bin/codex", modelId: "model", managed: true, providerId: "vendor" };

test("an assistant runs on pi unless its profile names another harness", () => {
  for (const harnesses of [undefined, null, {}]) {
    assert.deepEqual(resolveHarnesses({ harnesses }), { assistant: "pi", execution: "pi" });
  }
  // backgroundCodex is given here though no engine choice refers to it, and it is kept.
  const harnesses = { execution: "codex", codex: CODEX, backgroundCodex: MANAGED };
  assert.deepEqual(resolveHarnesses({ harnesses }), { assistant: "pi", ...harnesses });
});

// A null execution is refused and not replaced by the default. Choosing codex without its settings
// fails in the check of those settings, hence the same message as for an unknown member.
for (const [harnesses, message] of [
  [{ engine: "pi" }, "Unknown harnesses configuration"],
  [{ assistant: "other" }, "assistant harness must be pi or codex"],
  [{ execution: null }, /^Execution harness must be pi or codex/],
  [{ assistant: "codex" }, "Explicit Codex binary, baseUrl and modelId are required"],
  [{ codex: { ...CODEX, token: "x" } }, "Explicit Codex binary, baseUrl and modelId are required"],
] as const) {
  test(`the harnesses ${JSON.stringify(harnesses)} are refused`, () => {
    assert.throws(() => resolveHarnesses({ harnesses }), { message });
  });
}

test("a model may be reached by any safe road", () => {
  for (const config of [
    CODEX,
    { ...CODEX, baseUrl: "http://[::1]/", structuredProtocol: "flat-v1", reasoningEffort: "xhigh" },
    { ...REMOTE, credentialFile: "/etc/key" },
    MANAGED,
  ]) {
    // Strict equality on objects: the very object passed in comes back, not a copy.
    assert.equal(validateCodexConfig(config), config);
  }
});

const UNSAFE_URL = "Codex requires HTTPS or explicit loopback HTTP without URL credentials";
const NO_CREDENTIAL = "A private absolute Codex credentialFile is required";
// Rows that change REMOTE's baseUrl also lack a credentialFile, yet expect the URL error, which
// fixes the order of the two checks. The row with an array holds a valid address that would pass
// if it were merely turned into text. In the last row the endpoint is loopback, so a
// credentialFile is optional there, but a relative one is still refused.
for (const [config, message] of [
  [{ ...CODEX, binary: "codex" }, "Invalid Codex binary or modelId"],
  [{ ...CODEX, modelId: "a b" }, "Invalid Codex binary or modelId"],
  [{ ...CODEX, structuredProtocol: "v3" }, "Invalid Codex structuredProtocol"],
  [{ ...CODEX, reasoningEffort: "most" }, "Invalid Codex reasoningEffort"],
  [{ ...MANAGED, baseUrl: CODEX.baseUrl }, "Managed Codex requires only a model reference"],
  [{ ...MANAGED, providerId: "" }, "Managed Codex requires only a model reference"],
  [{ ...CODEX, managed: false }, "Invalid managed model reference"],
  [{ ...CODEX, providerId: "vendor" }, "Invalid managed model reference"],
  [{ ...CODEX, baseUrl: undefined }, /Invalid URL/],
  [{ ...CODEX, baseUrl: [CODEX.baseUrl] }, /Invalid URL/],
  [{ ...REMOTE, baseUrl: "http://models.example/v1" }, UNSAFE_URL],
  [{ ...REMOTE, baseUrl: "https://ann:x@models.example/v1" }, UNSAFE_URL],
  [{ ...REMOTE, baseUrl: "https://models.example/v1?key=x" }, UNSAFE_URL],
  [REMOTE, NO_CREDENTIAL],
  [{ ...CODEX, credentialFile: "key" }, NO_CREDENTIAL],
] as const) {
  test(`the model ${JSON.stringify(config)} is refused`, () => {
    // The message may be a string, which must match whole, or a pattern.
    assert.throws(() => validateCodexConfig(config), { message });
  });
}
