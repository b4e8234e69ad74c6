/*
 * Checks how limits and personal caps are stored, above all that a write must name the revision it
 * was based on. The first write names revision 0, and later ones the number last stored. The last
 * test tries values on both sides of the accepted bounds.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openTestGateway } from "../testing/test-gateway.ts";

const LIMIT = { monthlyTokens: 500, requestTokens: 50, concurrency: 2 };

test("a limit is changed only by someone who has read it", () => {
  const { gateway } = openTestGateway();
  assert.equal(gateway.limit("ann")?.revision, 1, "everybody's limit");
  assert.equal(gateway.limit("ann", false), null);
  // The fallback showed revision 1, but ann has no row of her own, so 0 is the revision to name.
  assert.equal(gateway.configure("ann", LIMIT, 0, "admin").revision, 1);
  assert.throws(() => gateway.configure("ann", LIMIT, 0, "admin"), { kind: "gateway_revision_conflict", status: 409 });
  // Zero monthly tokens is a valid limit, unlike zero tokens per request or zero concurrency.
  gateway.configure("ann", { ...LIMIT, monthlyTokens: 0 }, 1, "admin");
  assert.deepEqual({ ...gateway.limit("ann") }, { ...LIMIT, monthlyTokens: 0, revision: 2 });
  const [audit] = gateway.db.prepare("SELECT actor, subject, detail FROM gateway_audit ORDER BY id DESC").all();
  assert.deepEqual(
    { ...audit },
    {
      actor: "admin",
      subject: "ann",
      detail: JSON.stringify({ before: { ...LIMIT, revision: 1 }, after: { ...LIMIT, monthlyTokens: 0 }, revision: 2 }),
    },
  );
});

test("an actor's own cap is changed only by someone who has read it", () => {
  const { gateway } = openTestGateway();
  assert.deepEqual(gateway.personalLimit("ann"), { monthlyTokens: null, revision: 0 });
  assert.deepEqual(gateway.setPersonalLimit("ann", 70, 0), { monthlyTokens: 70, revision: 1 });
  assert.throws(() => gateway.setPersonalLimit("ann", 80, 0), { kind: "gateway_revision_conflict" });
});

test("counts and names stay within their bounds", () => {
  const { gateway } = openTestGateway();
  // These values sit on the bounds and must pass: 1024 characters, 10 ** 12 tokens, 1000 at once.
  gateway.configure("x".repeat(1024), { monthlyTokens: 10 ** 12, requestTokens: 1, concurrency: 1000 }, 0, "\u007f");
  for (const changes of [
    { concurrency: 1001 },
    { concurrency: 0 },
    { requestTokens: 0 },
    { monthlyTokens: 10 ** 12 + 1 },
    { monthlyTokens: 1.5 },
    { monthlyTokens: -1 },
  ]) {
    assert.throws(() => gateway.configure("ann", { ...LIMIT, ...changes }, 0, "admin"), {
      kind: "invalid_gateway_limit",
      status: 400,
    });
  }
  for (const actor of ["", "a\tb", "x".repeat(1025)]) {
    assert.throws(() => gateway.configure(actor, LIMIT, 0, "admin"), { kind: "invalid_gateway_identity", status: 400 });
  }
});
