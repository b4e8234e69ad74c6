/*
 * Checks the composed delivery through the methods it hands to its host, with small stubs for the
 * execution side. A call runs through a wrapper that replaces a failure inside with one public
 * code: `execution_unavailable` for grants and creations, `environment_unavailable` for thread
 * metadata. The tests therefore look at codes and at which methods exist, not at inner messages.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ExecutionAdmission, ExecutionAdmissionPort } from "../git/execution-git.ts";
import { openTestVault } from "../testing/test-vault.ts";
import { createEnvironmentDelivery, type EnvironmentDeliveryOptions } from "./environment-delivery.ts";

const SERVER = "quillmoor-server";
const epoch = { account: "actor:human://local/ann", actorGeneration: 1, membershipRevision: 0 };
const scope = {
  ...epoch,
  hostId: SERVER,
  threadId: "thread-1",
  inputId: "input-1",
  executionId: "execution-1",
  leaseGeneration: 1,
} as const;
const admission: ExecutionAdmission = { scope, native: { turnId: "turn-1" } };
/**
 * Throws when called. The lookup of an admission catches that and goes on to the other source, so
 * a failing `resolve` does not keep `reserve` from being asked.
 */
const lost = () => assert.fail("The records are lost");

function deliver(execution: ExecutionAdmissionPort, options: EnvironmentDeliveryOptions = {}) {
  return createEnvironmentDelivery(openTestVault().vault, execution, options);
}

test("a git grant is sealed for an execution that runs, or else for one that waits", () => {
  // In the first case `resolve` answers and `reserve` is never reached; in the second `resolve`
  // throws and `reserve` answers.
  for (const execution of [
    { resolve: () => admission, reserve: lost },
    { resolve: lost, reserve: () => admission },
  ]) {
    const { methods, close } = deliver(execution);
    assert.match(methods.personalGitSeal(scope), /^v3\./);
    close();
    // The execution is still admitted here, so the refusal comes from `close` alone.
    assert.throws(() => methods.personalGitSeal(scope), { code: "execution_unavailable", status: 503 });
  }
  // `reserve` is optional. Without it and with null from `resolve`, no scope is found and the seal
  // is refused.
  const { methods } = deliver({ resolve: () => null });
  assert.throws(() => methods.personalGitSeal(scope), { code: "execution_unavailable" });
});

test("a new thread's record follows the thread that it comes from", () => {
  const { methods } = deliver({ resolve: () => null }, { environmentRecords: { actorEpoch: () => epoch } });
  // Must come before the creation: the request names no project itself, and the record takes the
  // one bound to its source thread.
  methods.environmentMetadataBind(SERVER, "thread-1", "project-1");
  const request = {
    hostId: SERVER,
    operationId: "operation-1",
    actorId: "human://local/ann",
    incarnation: "1",
    actorGeneration: 1,
    source: "thread-1",
    projectId: null,
  };
  assert.equal(methods.environmentCreationAdmission!(request).project, "project-1");
  // The actor's epoch is at generation 1, so this request no longer matches. The plain error
  // raised inside reaches the caller as the public code.
  const other = { ...request, actorGeneration: 2 };
  assert.throws(() => methods.environmentCreationAdmission!(other), { code: "execution_unavailable", status: 503 });
});

test("callers learn nothing of why a thread's project can't be told or changed", () => {
  const { methods } = deliver({ resolve: () => null });
  const UNAVAILABLE = { name: "SandboxConfigurationError", code: "environment_unavailable", status: 503 };
  assert.throws(() => methods.environmentMetadataBind(SERVER, "", null), UNAVAILABLE);
  assert.throws(() => methods.environmentMetadataAdmit(null), UNAVAILABLE);
});

test("only a host that knows actors and creations is asked about them", () => {
  const plain = deliver({ resolve: () => null });
  assert.deepEqual(
    [plain.methods.environmentCreationAdmission, plain.methods.executionEnvironmentActor],
    [undefined, undefined],
  );
  // The actor method exists because `execution.actor` does; the creation method depends on
  // `environmentRecords` instead. Being a read, the actor method is also listed as one that may be
  // served beside a pending write.
  const { methods, concurrentReads } = deliver({ resolve: () => null, actor: () => epoch });
  assert.deepEqual(methods.executionEnvironmentActor!(epoch.account), epoch);
  assert.ok(concurrentReads.includes("executionEnvironmentActor"));
});

test("an issuer's key is kept when its host asks for that", () => {
  const { vault } = openTestVault();
  const issuerWith = (options: EnvironmentDeliveryOptions) =>
    createEnvironmentDelivery(vault, { resolve: () => null }, options).issuer;
  // An empty object is enough to ask for the sealed key, and both deliveries share one vault, so
  // the second finds the key of the first. Without the option, each delivery has an issuer of its
  // own.
  assert.equal(issuerWith({ environmentIssuer: {} }), issuerWith({ environmentIssuer: {} }));
  assert.notEqual(issuerWith({}), issuerWith({}));
});
