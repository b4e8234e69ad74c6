import {
  type GitExecutionLocator,
  type GitGrantScope,
  isActorAccount,
  parseGitExecutionLocator,
} from "@quillmoor/execution-environment/git-grant-scope";
import { always, answering } from "../public-failures.ts";
import type { PersonalGitGrant } from "../vault/git-grant.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";

/** An execution that may run now, and what its engine calls it. */
export interface ExecutionAdmission {
  readonly scope: GitGrantScope & { readonly projectId?: string | null };
  readonly native: { readonly turnId: string | null; readonly incarnation?: string };
}

/** An actor's rights as they stand now. */
export interface ActorEpoch {
  readonly account: string;
  readonly actorGeneration: number;
  readonly membershipRevision: number;
}

/**
 * Whoever knows which executions are admitted. All of it answers at once: a promise would have no scope, and everybody
 * would silently get no grant.
 */
export interface ExecutionAdmissionPort {
  /** For an execution that runs. */
  resolve(locator: GitExecutionLocator): ExecutionAdmission | null | undefined;
  /** For an input that waits for its turn. */
  reserve?(locator: GitExecutionLocator): ExecutionAdmission | null | undefined;
  actor?(account: string): ActorEpoch | null | undefined;
  close?(): unknown;
}

export interface ExecutionGitGrant extends ExecutionAdmission {
  /** Tells by which key the capability was sealed. */
  readonly authority: string;
  readonly capability: PersonalGitGrant;
}

/** Hands git grants to admitted executions. Where nobody admits any, every call is refused. */
export function executionGitMethods(vault: ZavirariVadUziru, execution: ExecutionAdmissionPort | undefined) {
  const refuse = () => new Error("Nobody admits this execution");
  return {
    executionGitReservation: answering(always("execution_unavailable"), (value: unknown) => {
      const locator = parseGitExecutionLocator(value);
      const reserve = execution?.reserve?.bind(execution);
      if (!reserve || locator.hostId !== "local-codex" || locator.inputId === undefined) throw refuse();
      return grantFor(vault, locator, reserve);
    }),
    executionGitGrant: answering(always("execution_unavailable"), (value: unknown) => {
      const locator = parseGitExecutionLocator(value);
      if (!execution) throw refuse();
      return grantFor(vault, locator, (locator) => execution.resolve(locator));
    }),
  };
}

/** Null for an execution that isn't admitted. */
function grantFor(
  vault: ZavirariVadUziru,
  locator: GitExecutionLocator,
  admit: ExecutionAdmissionPort["resolve"],
): ExecutionGitGrant | null {
  const admission = admit(locator);
  if (!admission?.scope) return null;
  const admitted = JSON.stringify(admission);
  if (!isNamedBy(locator, admission) || JSON.stringify(admit(locator)) !== admitted) {
    throw new Error("Another execution is admitted");
  }
  const { scope, native } = admission;
  return {
    scope,
    native,
    authority: vault.personalGitAuthority("actor"),
    capability: vault.sealPersonalGitGrant(scope),
  };
}

function isNamedBy(locator: GitExecutionLocator, { scope, native }: ExecutionAdmission): boolean {
  return (
    isActorAccount(scope.account) &&
    scope.hostId === locator.hostId &&
    scope.threadId === locator.threadId &&
    (locator.inputId === undefined || scope.inputId === locator.inputId) &&
    (locator.turnId === undefined || native.turnId === locator.turnId)
  );
}
