/*
 * Follows model requests through the gateway from reservation to settlement and checks what each
 * step does to the tokens used, the tokens held and the number of unresolved requests. Every test
 * has a ledger of its own with a clock it can set. The first tests cover the states of a single
 * request and the limits on it; the later ones add owners of shared providers, executions and
 * personal keys, which decide who pays and whose credential may be used.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { begin, openTestGateway, share } from "../testing/test-gateway.ts";

/**
 * Tests spread this and change the one figure they are about.
 */
const LIMIT = { monthlyTokens: 1000, requestTokens: 100, concurrency: 10 };

test("a request holds tokens until its count is known", () => {
  const { gateway } = openTestGateway();
  gateway.bind("t", "ann");
  const spent = () => {
    const { usedTokens, heldTokens, unresolved } = gateway.summary("ann");
    return [usedTokens, heldTokens, unresolved];
  };
  const request = gateway.reserve("t", "m");
  assert.deepEqual(request, { id: request.id, actor: "ann", reservedTokens: 100 });
  assert.deepEqual(spent(), [0, 100, 1]);
  gateway.dispatched(request.id, "first");
  // A second dispatch is accepted while the request is still out, and its credential replaces the
  // first.
  gateway.dispatched(request.id, "second");
  gateway.finish(request.id, null);
  assert.equal(gateway.requests("ann")[0]?.state, "unknown");
  assert.equal(gateway.requests("ann")[0]?.credential, "second");
  assert.deepEqual(spent(), [0, 100, 1], "nobody knows what was used");
  // An unknown request has already ended as far as sending goes; it can be settled but not sent
  // again.
  assert.throws(() => gateway.dispatched(request.id), { kind: "gateway_request_not_dispatchable", status: 409 });
  // The late count turns 100 held into 30 used. Repeating the same count changes nothing, while 31
  // contradicts it.
  gateway.finish(request.id, 30);
  gateway.finish(request.id, 30);
  assert.deepEqual(spent(), [30, 0, 0]);
  assert.throws(() => gateway.finish(request.id, 31), { kind: "gateway_settlement_conflict", status: 409 });

  const unsent = gateway.reserve("t", "m");
  // Without a dispatch, a missing count releases the request. It then counts as 0 tokens, so
  // finishing with 0 agrees and with 1 conflicts.
  gateway.finish(unsent.id, null);
  gateway.finish(unsent.id, 0);
  assert.throws(() => gateway.finish(unsent.id, 1), { kind: "gateway_settlement_conflict" });
  assert.deepEqual(spent(), [30, 0, 0], "what was never sent costs nothing");
});

test("an administrator settles what nobody finished", () => {
  const { gateway } = openTestGateway();
  gateway.bind("t", "ann");
  const { id } = gateway.reserve("t", "m");
  gateway.reconcile(id, 40, "admin", "the caller is gone");
  assert.equal(gateway.summary("ann").usedTokens, 40);
  assert.throws(() => gateway.reconcile(id, 40, "admin", "again"), {
    kind: "gateway_reconciliation_conflict",
    status: 409,
  });
});

test("a reservation may use the budget up but not pass it", () => {
  const { gateway } = openTestGateway();
  gateway.bind("t", "ann");
  gateway.setPersonalLimit("ann", 250, 0);
  gateway.finish(gateway.reserve("t", "m").id, 51);
  gateway.reserve("t", "m");
  // 51 used, 100 held and 100 more make 251, one above the limit of 250. With the limit at 251 the
  // same reservation fits exactly.
  assert.throws(() => gateway.reserve("t", "m"), { kind: "gateway_budget_exhausted", status: 429 });
  gateway.setPersonalLimit("ann", 251, 1);
  gateway.reserve("t", "m");
});

test("what is unresolved counts against the concurrency in every month, what is spent in its own", () => {
  const { gateway, clock } = openTestGateway();
  gateway.configure("ann", { ...LIMIT, concurrency: 2 }, 0, "admin");
  gateway.bind("t", "ann");
  // The last millisecond of January in UTC, so that adding 1 moves the next request into February.
  clock.now = Date.UTC(2026, 0, 31, 23, 59, 59, 999);
  const january = gateway.reserve("t", "m");
  clock.now += 1;
  gateway.reserve("t", "m");
  // January's request is still open and counts along with February's, which makes two of the two
  // allowed.
  assert.throws(() => gateway.reserve("t", "m"), { kind: "gateway_concurrency_exhausted", status: 429 });
  gateway.finish(january.id, 70);
  const { usedTokens, heldTokens, unresolved, activeRequests } = gateway.summary("ann");
  // January's 70 tokens do not appear in February, where one request still holds 100.
  assert.deepEqual([usedTokens, heldTokens, unresolved, activeRequests], [0, 100, 1, 1]);
  assert.equal(gateway.summary("ann", "2026-01").usedTokens, 70);
  for (const period of ["2026-13", "202601", "2026-1"]) {
    assert.throws(() => gateway.summary("ann", period), { kind: "invalid_gateway_period" });
  }
});

test("a request counts once for who pays and once for whose provider it uses", () => {
  const { gateway } = openTestGateway();
  share(gateway, "key", "olga", "team");
  // Room for three requests of 100, but not for what follows once 60 tokens are used.
  gateway.configure("olga", { ...LIMIT, monthlyTokens: 350 }, 0, "admin");
  gateway.bind("ann's", "ann");
  gateway.bind("olga's", "olga");
  const model = "configured/key/m";
  gateway.finish(gateway.reserve("ann's", model).id, 60);
  gateway.reserve("ann's", model);
  gateway.reserve("olga's", model);
  const spent = (actor: string) => {
    const { usedTokens, heldTokens, unresolved, activeRequests } = gateway.summary(actor);
    return [usedTokens, heldTokens, unresolved, activeRequests];
  };
  assert.deepEqual(spent("ann"), [60, 100, 1, 1]);
  // Olga is charged for Ann's 60 used and 100 held through her key, plus 100 held by her own
  // request, which is counted once although she is both payer and owner.
  assert.deepEqual(spent("olga"), [60, 200, 2, 2]);
  // Ann has room left, but Olga's 60 + 200 + 100 is 360, above 350. The next reservation passes
  // because its model has no key owner.
  assert.throws(() => gateway.reserve("ann's", model), { kind: "gateway_budget_exhausted" });
  gateway.reserve("ann's", "m");
  assert.equal(gateway.requests("olga").length, 1, "only what the owner pays for is listed");
});

test("a request needs someone who pays and a limit", () => {
  const { gateway } = openTestGateway();
  assert.throws(() => gateway.reserve("t", "m"), { kind: "gateway_human_sponsor_required", status: 403 });
  // This removes the general limit too, so binding a person is not enough to reserve.
  gateway.db.exec("DELETE FROM gateway_limits");
  gateway.bind("t", "ann");
  assert.throws(() => gateway.reserve("t", "m"), { kind: "gateway_limit_not_configured", status: 403 });
});

test("an execution pays for one model and one turn while it is open", () => {
  const ledger = openTestGateway();
  const { gateway } = ledger;
  gateway.bind("t", "ben");
  begin(ledger, "t", "e");
  // The thread is bound to Ben, yet Ann pays: the one who authorized the execution comes before
  // the thread's sponsor.
  assert.equal(gateway.reserve("t", "m", "turn").actor, "ann");
  const { id } = gateway.reserve("t", "m", "turn");
  assert.throws(() => gateway.reserve("t", "n", "turn"), { kind: "gateway_execution_model_forbidden" });
  assert.throws(() => gateway.reserve("t", "m", "next"), { kind: "gateway_execution_changed", status: 403 });
  for (const turn of [null, ""]) {
    assert.throws(() => gateway.reserve("t", "m", turn), { kind: "gateway_execution_turn_required" });
  }
  gateway.finishedExecution("t", "turn");
  assert.throws(() => gateway.reserve("t", "m", "turn"), { kind: "gateway_execution_expired" });
  // The end of the execution also stops a request that was reserved while it was open. Finishing
  // it is still allowed, or its tokens would stay held.
  assert.throws(() => gateway.dispatched(id), { kind: "gateway_execution_expired" });
  gateway.finish(id, 10);
  begin(ledger, "t", "e2");
  // The turn was served under the first execution, and a new one on the same thread cannot take it
  // over.
  assert.throws(() => gateway.reserve("t", "m", "turn"), { kind: "gateway_execution_changed" });
});

test("a personal provider keeps its thread and those above to its owner", () => {
  const { gateway } = openTestGateway();
  share(gateway, "key", "ann", "personal");
  gateway.bind("root", "ann");
  gateway.bind("child", null, "root");
  // Using Ann's personal key in the child ties the root to her as well, so Ben can no longer be
  // bound there.
  gateway.dispatched(gateway.reserve("child", "m").id, "configured/key/m");
  assert.throws(() => gateway.bind("root", "ben"), { kind: "gateway_personal_key_forbidden", status: 403 });

  gateway.bind("shared", "ann");
  gateway.bind("shared", "ben");
  const { id } = gateway.reserve("shared", "configured/key/m");
  // The reservation itself went through, as access to the key is tested when the request is sent.
  // The refusal leaves it reserved, so it can go out with another provider.
  assert.throws(() => gateway.dispatched(id, "key"), { kind: "gateway_personal_key_forbidden" });
  gateway.dispatched(id, "configured/unknown/m");

  gateway.bind("ben's", "ben");
  const other = gateway.reserve("ben's", "m");
  assert.throws(() => gateway.dispatched(other.id, "key"), { kind: "gateway_personal_key_forbidden" });
  // A lone percent sign is no valid escape, so decoding the provider's name throws before any
  // look-up.
  assert.throws(() => gateway.dispatched(other.id, "configured/%/m"), URIError);
  assert.throws(() => gateway.dispatched(other.id, "configured/key"), { kind: "invalid_gateway_identity" });
});

test("a reported usage must add up", () => {
  const { gateway } = openTestGateway();
  gateway.bind("t", "ann");
  const { id } = gateway.reserve("t", "m");
  const usage = { inputTokens: 20, outputTokens: 5, cacheReadTokens: 20, cacheWriteTokens: null };
  // The parts sum to 25. So 24 and a missing count are refused, and so are 21 tokens read from the
  // cache out of 20 put in. None of these settles the request, which the last call still can.
  for (const [actual, changes] of [
    [24, {}],
    [null, {}],
    [25, { cacheReadTokens: 21 }],
  ] as const) {
    assert.throws(() => gateway.finish(id, actual, { ...usage, ...changes }), { kind: "invalid_gateway_usage" });
  }
  gateway.finish(id, 25, usage);
  const { actual, input_tokens, cache_read_tokens, cache_write_tokens } = gateway.requests("ann")[0]!;
  assert.deepEqual([actual, input_tokens, cache_read_tokens, cache_write_tokens], [25, 20, 20, null]);
});
