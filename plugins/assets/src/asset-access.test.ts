/*
 * Holds `withAccess` to its two duties: an action runs only while its access holds, and what it
 * raises reaches the caller as a failure with a public code. The refusals start from a proof that
 * `accessTo` makes and spoil one part of it, so that part alone explains the result. The later
 * tests follow an access that ends in the middle of a call, then errors on their way out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { EnvironmentError } from "@quillmoor/execution-environment/environment-names";
import { WorkerOwnerFatal } from "@quillmoor/worker-owner/protocol";
import { type AssetAccess, withAccess } from "./asset-access.ts";
import { SandboxConfigurationError } from "./sandbox-configuration-error.ts";
import { accessTo, permit } from "./testing/proofs.ts";
import { GitVaultError } from "./vault/git-vault-error.ts";
import { PLATFORM_ASSET_SCOPE } from "./vault/platform-asset-scope.ts";

const FORBIDDEN = { name: "SandboxConfigurationError", code: "forbidden", status: 403 };

// Two rows sit right on a limit: 257 characters is one more than the 256 allowed, and an
// `expiresAt` equal to the present moment is already over, because the check asks for a later one.
for (const [why, change] of [
  ["names the platform", { scope: PLATFORM_ASSET_SCOPE }],
  ["names nobody", { scope: "" }],
  ["has a scope of 257 characters", { scope: "x".repeat(257) }],
  ["leaves a right open", { canManagePlatform: undefined }],
  ["has expired", { expiresAt: Date.now() }],
  ["was withdrawn", { permit: permit(0) }],
  ["has a permit of two numbers", { permit: new Int32Array(new SharedArrayBuffer(8)).fill(1) }],
  ["has a permit that nobody shares", { permit: Int32Array.of(1) }],
] as const) {
  test(`an access is refused when it ${why}`, () => {
    // Should the action run after all, its failure would not match FORBIDDEN, so the test notices.
    const method = withAccess(() => assert.fail("ran"));
    assert.throws(() => method({ ...accessTo("account"), ...change } as AssetAccess), FORBIDDEN);
  });
}

test("a call can ask at any time whether its access still holds", async () => {
  const access = accessTo("account");
  const method = withAccess(async ({ assertCurrent }, argument: string) => {
    assertCurrent();
    // The permit lies in shared memory and is read anew at each check: the first `assertCurrent`
    // passes, and the one after the await raises.
    Atomics.store(access.permit, 0, 0);
    await null;
    assertCurrent();
    return argument;
  });
  await assert.rejects(method(access, "argument"), FORBIDDEN);
});

for (const [raised, code, status] of [
  [new SandboxConfigurationError("limit"), "limit", 400],
  [new EnvironmentError("reserved"), "reserved", 400],
  [new GitVaultError("conflict", 409), "conflict", 409],
  [new GitVaultError("invalid"), "unavailable", 503],
  [new SyntaxError("Unexpected token 's', \"secret\" is not valid JSON"), "unavailable", 503],
] as const) {
  test(`a caller sees ${code} for ${raised.name} ${raised.message.slice(0, 20)}`, async () => {
    const fail = withAccess(() => {
      throw raised;
    });
    const failLater = withAccess(() => Promise.reject(raised));
    // The message must be the bare code, so nothing of the original text, such as the quoted input
    // of a SyntaxError, gets through.
    const expected = { name: "SandboxConfigurationError", message: code, code, status };
    // An action that throws at once makes the method throw at once, while a rejected promise stays
    // a rejection.
    assert.throws(() => fail(accessTo("account")), expected);
    await assert.rejects(failLater(accessTo("account")), expected);
  });
}

test("the worker hears of a vault that must stop", () => {
  // This error keeps its class instead of becoming a public failure.
  const method = withAccess(() => {
    throw new WorkerOwnerFatal("stop");
  });
  assert.throws(() => method(accessTo("account")), WorkerOwnerFatal);
});
