import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";

export type ExecutionHostId = "local-codex" | "quillmoor-server";

/** What a personal git grant vouches for: one execution under one lease, and the account that it runs for. */
export interface GitGrantScope {
  readonly account: string;
  readonly hostId: ExecutionHostId;
  readonly threadId: string;
  readonly inputId: string;
  readonly executionId: string;
  readonly leaseGeneration: number;
  /** This and the next are required for an actor's account; for any other they say nothing. */
  readonly actorGeneration?: number;
  readonly membershipRevision?: number;
}

/** How a caller names a git execution: by its input or by its turn. */
export interface GitExecutionLocator {
  readonly hostId: ExecutionHostId;
  readonly threadId: string;
  readonly inputId?: string;
  readonly turnId?: string;
  readonly projectId?: string | null;
}

/** Accounts of people; all others are principal accounts. */
export function isActorAccount(account: string): boolean {
  return account.startsWith("actor:human://");
}

export function isExecutionHostId(value: unknown): value is ExecutionHostId {
  return value === "local-codex" || value === "quillmoor-server";
}

/** Further members are allowed and play no part. */
export function validGitGrantScope(value: unknown): value is GitGrantScope {
  return (
    isRecord(value) &&
    isScopeText(value.account) &&
    isExecutionHostId(value.hostId) &&
    isScopeText(value.threadId) &&
    isScopeText(value.inputId) &&
    isScopeText(value.executionId) &&
    isWholeNumber(value.leaseGeneration, 1) &&
    (!isActorAccount(value.account) ||
      (isWholeNumber(value.actorGeneration, 1) && isWholeNumber(value.membershipRevision)))
  );
}

function isScopeText(value: unknown): value is string {
  return isText(value, { max: 512, controls: "no NUL, LF or CR" });
}

/** The scope alone, its members in a fixed order: two scopes name the same grant when the JSON texts of these agree. */
export function personalGitGrantFields(scope: GitGrantScope): GitGrantScope {
  const { account, hostId, threadId, inputId, executionId, leaseGeneration } = scope;
  const { actorGeneration, membershipRevision } = scope;
  return Object.freeze({
    account,
    hostId,
    threadId,
    inputId,
    executionId,
    leaseGeneration,
    ...(actorGeneration !== undefined && { actorGeneration }),
    ...(membershipRevision !== undefined && { membershipRevision }),
  });
}

export function parseGitExecutionLocator(value: unknown): GitExecutionLocator {
  if (!isGitExecutionLocator(value)) throw new Error("git_execution_unavailable");
  const { hostId, threadId, inputId, turnId, projectId } = value;
  return {
    hostId,
    threadId,
    ...(inputId !== undefined && { inputId }),
    ...(turnId !== undefined && { turnId }),
    ...(projectId !== undefined && { projectId }),
  };
}

function isGitExecutionLocator(value: unknown): value is GitExecutionLocator {
  if (!isRecord(value) || !hasMembers(value, ["hostId", "threadId"], ["inputId", "turnId", "projectId"])) return false;
  const { hostId, threadId, inputId, turnId, projectId } = value;
  return (
    isExecutionHostId(hostId) &&
    isLocatorText(threadId) &&
    (inputId === undefined) !== (turnId === undefined) &&
    isLocatorText(inputId ?? turnId) &&
    (projectId === undefined || projectId === null || isLocatorText(projectId))
  );
}

function isLocatorText(value: unknown): value is string {
  return isText(value, { max: 512, controls: "no C0 or DEL" });
}
