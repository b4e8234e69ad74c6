/*
 * Checks who pays for a thread: the first person bound to it, or the payer of the thread it starts
 * from. Later joins do not change that, and chains of threads are bounded and free of loops.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openTestGateway } from "../testing/test-gateway.ts";

test("the first to join a thread pays for it, and for the threads that start from it", () => {
  const { gateway } = openTestGateway();
  assert.equal(gateway.bind("root", "ann"), "ann");
  assert.equal(gateway.bind("root", "ben"), "ann");
  assert.equal(gateway.bind("child", null, "root"), "ann");
  // Ben joins first here, but the payer inherited from the parent takes precedence.
  assert.equal(gateway.bind("other", "ben", "child"), "ann");
  assert.equal(gateway.sponsor("other"), "ann");
});

test("a thread needs a person who pays, and a refused join leaves no trace", () => {
  const { gateway } = openTestGateway();
  assert.throws(() => gateway.bind("t", null), { kind: "gateway_human_sponsor_required" });
  assert.throws(() => gateway.bind("t", "*"), { kind: "gateway_human_sponsor_required" });
  assert.throws(() => gateway.bind("t", "ann", "nowhere"), { kind: "gateway_parent_sponsor_missing" });
  // None of the three refusals above may leave a row behind.
  assert.equal(gateway.db.prepare("SELECT 1 FROM gateway_thread_humans").get(), undefined);
});

test("a thread has at most 63 above it, and never itself", () => {
  const { gateway } = openTestGateway();
  gateway.bind("t1", "ann");
  // Reaches the longest chain allowed, 64 threads, so that t65 is the first one too many.
  for (let depth = 2; depth <= 64; depth += 1) gateway.bind(`t${depth}`, "ann", `t${depth - 1}`);
  assert.throws(() => gateway.bind("t65", "ann", "t64"), { kind: "gateway_sponsor_cycle", status: 403 });
  assert.throws(() => gateway.bind("t1", "ann", "t3"), { kind: "gateway_sponsor_cycle" });
});
