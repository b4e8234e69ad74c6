/*
 * Checks who may use a contributed provider, both directly and by way of executions. A personal
 * provider reaches others through a conversation bound to it by its owner, so the tests bind
 * threads, delegate from them and then change the contribution. Model ids are tested last, since
 * they carry the provider's name.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { begin, openTestGateway, share } from "../testing/test-gateway.ts";

const MODEL = "configured/key/m";

test("a provider is open to its scope while it is shared, and one that nobody contributed to all", () => {
  const { gateway } = openTestGateway();
  share(gateway, "team-key", "ann", "team");
  share(gateway, "own-key", "ann", "personal");
  // Prepared but not yet shared, so it is closed even to its contributor.
  gateway.prepareContribution("new-key", "ann", "template", "team");
  for (const [provider, ann, ben] of [
    ["team-key", true, true],
    ["own-key", true, false],
    ["new-key", false, false],
    ["unknown", true, true],
  ] as const) {
    assert.deepEqual([gateway.canUse(provider, "ann"), gateway.canUse(provider, "ben")], [ann, ben], provider);
  }
});

test("a personal provider serves others on its owner's conversation and in what they delegate from there", () => {
  const ledger = openTestGateway();
  const { gateway } = ledger;
  share(gateway, "key", "ann", "personal");
  gateway.bindConversationModel("home", "ann", MODEL);
  // An identical binding is accepted again and changes nothing.
  gateway.bindConversationModel("home", "ann", MODEL);
  assert.deepEqual({ ...gateway.conversationModel("home") }, { creator: "ann", provider: "key", revision: 0 });

  const byBen = { authorizer: "ben", model: MODEL };
  assert.throws(() => begin(ledger, "away", "e", byBen), { kind: "gateway_personal_key_forbidden" });
  begin(ledger, "home", "e1", byBen);
  begin(ledger, "away", "e2", { ...byBen, parent: "e1" });
  // Neither "farther" nor "away" is bound; the walk goes from e2 up to e1, whose thread "home" is.
  begin(ledger, "farther", "e3", { ...byBen, parent: "e2" });
  assert.equal(gateway.canUseForExecution("new", "key", "cat", "e3"), false, "another's delegation");

  // The scope stays the same, yet the contribution's revision moves past the 0 that the binding
  // recorded.
  gateway.setScope("key", "ann", "personal", 0);
  assert.equal(gateway.canUseForExecution("home", "key", "ben"), false, "a changed contribution voids its bindings");
  assert.throws(() => gateway.bindConversationModel("home", "ann", MODEL), {
    kind: "gateway_conversation_model_changed",
    status: 409,
  });
});

test("a conversation is bound only to a contributed provider that its creator may use", () => {
  const { gateway } = openTestGateway();
  share(gateway, "key", "ann", "personal");
  assert.throws(() => gateway.bindConversationModel("t", "ben", MODEL), { kind: "gateway_personal_key_forbidden" });
  // A model without a provider, or with one that nobody contributed, is passed over silently and
  // leaves no binding.
  gateway.bindConversationModel("t", "ben", "m");
  gateway.bindConversationModel("t", "ben", "configured/unknown/m");
  assert.equal(gateway.conversationModel("t"), null);
});

test("a model id names its provider or is refused", () => {
  const { gateway } = openTestGateway();
  assert.equal(gateway.modelProvider("m/n/o"), null);
  // The escaped slash belongs to the provider's name; an unescaped one would split the id into too
  // many parts.
  assert.equal(gateway.modelProvider("configured/a%2Fb/m"), "a/b");
  for (const model of ["configured/a", "configured//m", "configured/a/m/n", "configured/%/m"]) {
    assert.throws(() => gateway.modelProvider(model), { kind: "invalid_gateway_identity", status: 400 }, model);
  }
});
