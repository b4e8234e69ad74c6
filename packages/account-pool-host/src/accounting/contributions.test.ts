/*
 * Checks who may change a contribution, from which state and against which revision, using an
 * in-memory view of the ledger through the gateway. Each test opens its own gateway and walks one
 * provider through its states. The refusals in between must leave the record as it was, which the
 * closing assertions on revision, state or audit count rely on.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openTestGateway, share } from "../testing/test-gateway.ts";

const FORBIDDEN = { kind: "gateway_contribution_forbidden", status: 403 };

test("a contribution is changed by its owner alone, and only from a state that allows it", () => {
  const { gateway } = openTestGateway();
  share(gateway, "key", "ann", "team");
  assert.throws(() => gateway.contributionState("key", "ben", "withdrawn"), FORBIDDEN);
  assert.throws(() => gateway.setScope("key", "ben", "personal", 0), FORBIDDEN);
  // The stored revision is still 0, so a caller claiming to have read 1 is refused.
  assert.throws(() => gateway.setScope("key", "ann", "personal", 1), { kind: "gateway_revision_conflict" });
  // The scope was team already, yet the revision goes from 0 to 1.
  assert.equal(gateway.setScope("key", "ann", "team", 0).revision, 1);
  gateway.contributionState("key", "ann", "withdrawn");
  assert.throws(() => gateway.contributionState("key", "ann", "shared"), FORBIDDEN);
  assert.throws(() => gateway.setScope("key", "ann", "team", 1), FORBIDDEN);
  assert.throws(() => gateway.reconnectContribution("key", "ann"), FORBIDDEN);
  gateway.contributionState("key", "ann", "preparing");
  gateway.contributionState("key", "ann", "shared");
  // Withdrawing, preparing and sharing again leave the revision alone: the 1 comes from the single
  // accepted setScope.
  assert.equal(gateway.contribution("key")?.revision, 1);
});

test("a subscription stays personal and can be connected again", () => {
  const { gateway } = openTestGateway();
  gateway.prepareContribution("key", "ann", "codex-subscription");
  gateway.contributionState("key", "ann", "shared");
  assert.throws(() => gateway.setScope("key", "ann", "team", 0), { kind: "gateway_subscription_personal_only" });
  gateway.contributionState("key", "ann", "withdrawn");
  gateway.reconnectContribution("key", "ann");
  const [row] = gateway.contributions("ann");
  // The refused setScope left the revision at 0, so reconnecting brings it to 1.
  assert.deepEqual([row?.state, row?.scope, row?.revision], ["preparing", "personal", 1]);
});

test("a refused contribution leaves no audit", () => {
  const { gateway } = openTestGateway();
  share(gateway, "key", "ann", "team");
  const audits = () => gateway.db.prepare("SELECT count(*) AS count FROM gateway_audit").get()?.count;
  const before = audits();
  assert.throws(() => gateway.prepareContribution("key", "ben", "template"), /UNIQUE/);
  // The cast gets an unlisted state past the compiler. The code guards the move to shared alone,
  // so it is the table's constraint that refuses this one.
  assert.throws(() => gateway.contributionState("key", "ann", "gone" as "shared"), /CHECK/);
  assert.equal(audits(), before);
});
