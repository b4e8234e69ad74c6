/*
 * Tries the validator on both sides of its limits. It starts from one small valid policy, and each
 * refused case replaces a single top-level member, so the rest can't be what causes the error.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { validateInstalledPolicy } from "./installed-policy.ts";

/**
 * Asks for exactly the capacity below, which is still allowed; one byte less capacity is among the
 * refused cases.
 */
const template = { environmentId: "small", workspaceRoot: "/home", resources: { cpuMillis: 1, memoryBytes: 2 } };
const policy = {
  backendId: "e2b",
  capacity: { cpuMillis: 1, memoryBytes: 2 },
  lease: { timeoutMs: 10_000, renewEveryMs: 100, maxLifetimeMs: 100 },
  maxCommandMs: 100,
  persistentWorkspaces: false,
  templates: [template],
};

test("an installed policy may go to its limits", () => {
  validateInstalledPolicy(policy);
  // The renewal must stay under half the timeout: half of 3,600,000 is 1,800,000, so 1,799,999 is
  // the last that passes.
  const lease = { timeoutMs: 3_600_000, renewEveryMs: 1_799_999, maxLifetimeMs: 86_400_000 };
  // Padding brings each id to the full 64 characters, and the index at its end keeps the 32 of
  // them distinct.
  const templates = Array.from({ length: 32 }, (_, index) => ({
    ...template,
    environmentId: `${index}`.padStart(64, "-"),
    python: "/usr/bin/python3",
    browser: { isolation: "isolated-vm-compatibility" },
  }));
  validateInstalledPolicy({ ...policy, lease, maxCommandMs: 120_000, templates });
});

// Where renewEveryMs is 5,000, exactly half the timeout, maxLifetimeMs is raised along with it so
// that the lifetime isn't the reason. Persistent workspaces are refused because the template's
// root is /home and not /workspace.
for (const change of [
  { backendId: "other" },
  { capacity: { cpuMillis: 1, memoryBytes: 1 } },
  { lease: { ...policy.lease, timeoutMs: 9_999 } },
  { lease: { ...policy.lease, timeoutMs: 3_600_001 } },
  { lease: { ...policy.lease, renewEveryMs: 99 } },
  { lease: { ...policy.lease, renewEveryMs: 5_000, maxLifetimeMs: 5_000 } },
  { lease: { ...policy.lease, maxLifetimeMs: 99 } },
  { lease: { ...policy.lease, maxLifetimeMs: 86_400_001 } },
  { maxCommandMs: 99 },
  { maxCommandMs: 120_001 },
  { persistentWorkspaces: true },
  { note: "" },
  { templates: [template, template] },
  { templates: [{ ...template, workspaceRoot: "/" }] },
  { templates: [{ ...template, workspaceRoot: "home" }] },
  { templates: [{ ...template, python: "/python\0" }] },
  { templates: [{ ...template, browser: { isolation: "none" } }] },
]) {
  test(`an installed policy is refused with ${JSON.stringify(change)}`, () => {
    assert.throws(() => validateInstalledPolicy({ ...policy, ...change }), {
      message: "Invalid installed sandbox policy",
    });
  });
}
