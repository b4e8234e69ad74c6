import { createHmac } from "node:crypto";
import { encodeBase64Url } from "@quillmoor/encoding/digests";
import {
  type GitGrantScope,
  isActorAccount,
  validGitGrantScope,
} from "@quillmoor/execution-environment/git-grant-scope";
import { seal } from "@quillmoor/secret-storage/aes-gcm";
import { GIT_GRANT_LABELS } from "../deployment.ts";

/** Whose grants an authority value stands for. */
export type GitAccountMode = "principal" | "actor";

/** A sealed statement that one execution runs for an account. Only who holds the vault's key can open it. */
export type PersonalGitGrant = `v2.${string}` | `v3.${string}`;

export function sealGitGrant(key: Uint8Array, scope: GitGrantScope): PersonalGitGrant {
  if (!validGitGrantScope(scope)) throw new Error("git_execution_attestation_missing");
  const { account, hostId, threadId, inputId, executionId, leaseGeneration } = scope;
  const execution = { account, hostId, threadId, inputId, executionId, leaseGeneration };
  if (!isActorAccount(account)) return `v2.${sealFacts(key, "principal", execution)}`;
  const { actorGeneration, membershipRevision } = scope;
  return `v3.${sealFacts(key, "actor", { ...execution, actorGeneration, membershipRevision })}`;
}

function sealFacts(key: Uint8Array, mode: GitAccountMode, facts: object): string {
  return encodeBase64Url(seal(key, Buffer.from(GIT_GRANT_LABELS[mode]), Buffer.from(JSON.stringify(facts))));
}

/** Tells by which key grants are sealed, without telling the key. */
export function gitGrantAuthority(key: Uint8Array, accountMode: GitAccountMode = "principal"): string {
  const label = GIT_GRANT_LABELS[accountMode === "actor" ? "actor" : "principal"];
  return createHmac("sha256", key).update(label).digest("hex");
}
