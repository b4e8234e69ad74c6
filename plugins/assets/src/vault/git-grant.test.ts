import assert from "node:assert/strict";
import { test } from "node:test";
import type { GitGrantScope } from "@quillmoor/execution-environment/git-grant-scope";
import { open } from "@quillmoor/secret-storage/aes-gcm";
import { PersonalGitSealOwner } from "../git/personal-git-seal-owner.ts";
import { openTestVault } from "../testing/test-vault.ts";
import { gitGrantAuthority, sealGitGrant } from "./git-grant.ts";

const key = Buffer.alloc(32, 7);
const execution = {
  hostId: "local-codex",
  threadId: "thread-1",
  inputId: "input-1",
  executionId: "execution-1",
  leaseGeneration: 3,
} as const;
const principal: GitGrantScope = { account: "principal-1", ...execution };
const actor: GitGrantScope = {
  account: "actor:human://local/ann",
  ...execution,
  actorGeneration: 2,
  membershipRevision: 0,
};

/** What the program does that gives an execution its git access. */
function openGrant(grant: string): unknown {
  const label = grant.startsWith("v3.") ? "quillmoor-git-grant-actor" : "quillmoor-git-grant-principal";
  return JSON.parse(open(key, Buffer.from(label), Buffer.from(grant.slice(3), "base64url")).toString());
}

test("a grant tells just the facts of its execution, and looks new each time", () => {
  const stray = { ...principal, actorGeneration: 2, membershipRevision: 0, projectId: "project-1" };
  assert.deepEqual(openGrant(sealGitGrant(key, stray)), principal);
  assert.deepEqual(openGrant(sealGitGrant(key, actor)), actor);
  assert.notEqual(sealGitGrant(key, actor), sealGitGrant(key, actor));
  const invalid = { ...actor, leaseGeneration: 0 };
  assert.throws(() => sealGitGrant(key, invalid), { message: "git_execution_attestation_missing" });
});

test("grants that an earlier version sealed still open, and the authorities are the same", () => {
  const earlierPrincipal =
    "v2.lPzEkfh8cBPaV2t5FX1KIkRWlagA3Y2EXXRGO2UAM9ZxfTxSOD_XR0_fiQl2bb71vPTSmNCJP1v3THfRWWL7ULnHoCObznZYAQxi2WdzSJjFUELNElsWj0_toRhr7tnZczn-Uxxf2STsuYZCbHiHl7-b9v3rc4yqKmw_DxFTPhHIvoRQs3yHsZbCPmiE66KnFipLCpqU56Ram0ws0gnUks_1fH4XGw";
  const earlierActor =
    "v3.bR2RiGXIjifW_NH8RsbG2T41Dipf-lPRiiLgV67ek3yoXLOJOjhl6u8VjJ10UPNgDzTZ09TBZWlRbf5I_ur4NdgzmmsbuPnQYFA54mFlYWm2XxQ-R0obZc7C6EFGbp_qUdw14c2Hu8EzjUmWzYXBgQ_-xmW4MflTog5lJlJKr6GE3-_c41uTD-HPOucStMhpHSr1pp9gJLGsf8MN4Th3VIozZ3z-no5II57SizEuwxgkP_rsO7GUKlfEpYwcwuJlt3aWIvU4N086B2PqN4Lh7ozRAofmb7CPr-sRiLE";
  assert.deepEqual(openGrant(earlierPrincipal), principal);
  assert.deepEqual(openGrant(earlierActor), actor);
  assert.equal(gitGrantAuthority(key), "dcd774d077c45dd2c676031608fbc9f08ec60a5850276db5f39d48cc5cc91cda");
  assert.equal(gitGrantAuthority(key, "actor"), "888f654697980251b4f30d266d7b88460d4967be362a997a29176d4714ff6025");
});

const sealOwner = (admission: (claim: GitGrantScope) => unknown) =>
  new PersonalGitSealOwner(openTestVault(Buffer.from(key)).vault, admission);

test("a grant is sealed for the very execution that is admitted", () => {
  const reordered = Object.fromEntries(Object.entries({ ...actor, projectId: null }).reverse());
  const owner = sealOwner(() => reordered);
  assert.deepEqual(openGrant(owner.seal(actor)), actor);
  assert.equal(owner.authority, gitGrantAuthority(key, "actor"));
});

for (const [why, admission, scope] of [
  ["another execution is admitted", () => ({ ...actor, executionId: "execution-2" }), actor],
  ["the lease has changed", () => ({ ...actor, leaseGeneration: 4 }), actor],
  ["nothing is admitted", () => null, actor],
  ["nobody can tell what is admitted", () => assert.fail(), actor],
  ["the account isn't a person's", () => principal, principal],
  ["the claim lacks the actor's generation", () => actor, { ...actor, actorGeneration: undefined }],
] as const) {
  test(`no grant is sealed when ${why}`, () => {
    assert.throws(() => sealOwner(admission).seal(scope), { message: "personal_git_execution_unavailable" });
  });
}

test("a grant is withheld when the admission changes while it is sealed", () => {
  let reads = 0;
  const owner = sealOwner((claim) => ({ ...claim, membershipRevision: reads++ }));
  assert.throws(() => owner.seal(actor), { message: "personal_git_execution_unavailable" });
  assert.equal(reads, 2);
});

test("a closed owner seals nothing and asks nobody", () => {
  let asked = false;
  const owner = sealOwner((claim) => {
    asked = true;
    return claim;
  });
  owner.close();
  assert.throws(() => owner.seal(actor), { message: "personal_git_execution_unavailable" });
  assert.equal(asked, false);
});
