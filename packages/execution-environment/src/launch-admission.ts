import { hasMembers, isRecord, isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { isHumanId } from "@quillmoor/identity-core/patterns";
import { type ExecutionHostId, isExecutionHostId } from "./git-grant-scope.ts";

/** Who may start one terminal of one owner run, as the terminal journal keeps it until the terminal starts. */
export interface TerminalLaunchAdmission {
  readonly account: string;
  readonly actorGeneration: number;
  readonly membershipRevision: number;
  readonly hostId: ExecutionHostId;
  readonly threadId: string | null;
  readonly incarnation: string;
}

const LAUNCH_KEYS = ["account", "actorGeneration", "membershipRevision", "hostId", "threadId", "incarnation"];

export function isLaunchText(value: unknown): value is string {
  return isText(value, { max: 1024, controls: "no C0 or DEL" });
}

export function isHumanAccount(value: unknown): value is string {
  return isLaunchText(value) && value.startsWith("actor:") && isHumanId(value.slice("actor:".length));
}

/** A copy with its members in order, or undefined when the value admits nothing in this owner run. */
export function launchAdmission(value: unknown, resource: string): TerminalLaunchAdmission | undefined {
  if (!isRecord(value) || !hasMembers(value, LAUNCH_KEYS)) return undefined;
  const { account, actorGeneration, membershipRevision, hostId, threadId, incarnation } = value;
  if (!isHumanAccount(account) || !isExecutionHostId(hostId) || incarnation !== resource) return undefined;
  if (!isWholeNumber(actorGeneration, 1) || !isWholeNumber(membershipRevision)) return undefined;
  if (threadId !== null && !isLaunchText(threadId)) return undefined;
  return { account, actorGeneration, membershipRevision, hostId, threadId, incarnation: resource };
}
