import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import { isHumanId } from "@quillmoor/identity-core/patterns";
import { type ExecutionHostId, isExecutionHostId } from "./git-grant-scope.ts";
import { copyMembers, isExactly, type MemberRules, orNull } from "./member-rules.ts";

/** Who launches something, and since when that person has had the rights of now. */
interface LaunchActor {
  readonly account: string;
  readonly actorGeneration: number;
  readonly membershipRevision: number;
  readonly hostId: ExecutionHostId;
}

/** Who may start one terminal of one owner run, as the terminal journal keeps it until the terminal starts. */
export interface TerminalLaunchAdmission extends LaunchActor {
  readonly threadId: string | null;
  readonly incarnation: string;
}

/** One input of a thread, which an engine works on in a turn. */
export interface TurnAdmission extends LaunchActor {
  readonly kind: "turn";
  readonly threadId: string;
  readonly inputId: string;
  readonly executionId: string;
  readonly leaseGeneration: number;
  /** Null for an input that still waits for its turn, which only the host "local-codex" admits. */
  readonly turnId: string | null;
  readonly incarnation: string;
}

export interface CreationAdmission extends LaunchActor {
  readonly kind: "creation";
  readonly operationId: string;
  /** The thread that the new one is forked from. */
  readonly source: string | null;
  readonly incarnation: string;
}

export interface TerminalAdmission extends LaunchActor {
  readonly kind: "terminal";
  readonly threadId: string | null;
  readonly resource: string;
  readonly operation: string;
  readonly incarnation: string;
}

/** Names one launch. Two are the same when their canonical texts are equal. */
export type EnvironmentLaunchAdmission = TurnAdmission | CreationAdmission | TerminalAdmission;

export type TurnLocator = Pick<TurnAdmission, "kind" | "hostId" | "threadId" | "inputId">;
export type CreationLocator = Pick<CreationAdmission, "kind" | "hostId" | "operationId">;
export type TerminalLocator = Pick<TerminalAdmission, "kind" | "hostId" | "resource" | "operation">;

/** Names the durable record of one launch. */
export type EnvironmentLaunchLocator = TurnLocator | CreationLocator | TerminalLocator;

/** What an environment was delivered for. */
export interface ExecutionScope {
  readonly account: string | null;
  readonly hostId: ExecutionHostId;
  readonly projectId: string | null;
  readonly threadId: string | null;
  readonly inputId?: string;
  readonly executionId?: string;
  readonly leaseGeneration?: number;
}

const ACTOR: MemberRules<LaunchActor> = {
  account: isHumanAccount,
  actorGeneration: isGeneration,
  membershipRevision: isRevision,
  hostId: isExecutionHostId,
};

const TERMINAL_LAUNCH: MemberRules<TerminalLaunchAdmission> = {
  ...ACTOR,
  threadId: orNull(isLaunchText),
  incarnation: isLaunchText,
};

const TURN: MemberRules<TurnAdmission> = {
  kind: isExactly("turn"),
  ...ACTOR,
  threadId: isLaunchText,
  inputId: isLaunchText,
  executionId: isLaunchText,
  leaseGeneration: isGeneration,
  turnId: orNull(isLaunchText),
  incarnation: isLaunchText,
};

const CREATION: MemberRules<CreationAdmission> = {
  kind: isExactly("creation"),
  ...ACTOR,
  operationId: isLaunchText,
  source: orNull(isLaunchText),
  incarnation: isLaunchText,
};

const TERMINAL: MemberRules<TerminalAdmission> = {
  kind: isExactly("terminal"),
  ...ACTOR,
  threadId: orNull(isLaunchText),
  resource: isLaunchText,
  operation: isLaunchText,
  incarnation: isLaunchText,
};

const TURN_LOCATOR: MemberRules<TurnLocator> = {
  kind: isExactly("turn"),
  hostId: isExecutionHostId,
  threadId: isLaunchText,
  inputId: isLaunchText,
};

const CREATION_LOCATOR: MemberRules<CreationLocator> = {
  kind: isExactly("creation"),
  hostId: isExecutionHostId,
  operationId: isLaunchText,
};

const TERMINAL_LOCATOR: MemberRules<TerminalLocator> = {
  kind: isExactly("terminal"),
  hostId: isExecutionHostId,
  resource: isLaunchText,
  operation: isLaunchText,
};

/** The one answer to whatever is wrong with a launch: nobody learns which rule refused it. */
export function environmentLaunchUnavailable(): Error {
  return new Error("environment_launch_unavailable");
}

export function refuseLaunchUnless(condition: boolean): asserts condition {
  if (!condition) throw environmentLaunchUnavailable();
}

export function isLaunchText(value: unknown): value is string {
  return isText(value, { max: 1024, controls: "no C0 or DEL" });
}

export function isHumanAccount(value: unknown): value is string {
  return isLaunchText(value) && value.startsWith("actor:") && isHumanId(value.slice("actor:".length));
}

export function isGeneration(value: unknown): value is number {
  return isWholeNumber(value, 1);
}

export function isRevision(value: unknown): value is number {
  return isWholeNumber(value);
}

/** A copy with its members in order, or undefined when the value admits nothing in this owner run. */
export function launchAdmission(value: unknown, resource: string): TerminalLaunchAdmission | undefined {
  const admission = copyMembers(value, TERMINAL_LAUNCH);
  return admission?.incarnation === resource ? admission : undefined;
}

export function environmentLaunchAdmission(value: unknown): EnvironmentLaunchAdmission {
  const admission = copyMembers(value, TURN) ?? copyMembers(value, CREATION) ?? copyMembers(value, TERMINAL);
  refuseLaunchUnless(admission !== undefined);
  refuseLaunchUnless(admission.kind !== "turn" || admission.turnId !== null || admission.hostId === "local-codex");
  return admission;
}

export function canonicalEnvironmentLaunchAdmission(value: unknown): string {
  return JSON.stringify(environmentLaunchAdmission(value));
}

export function environmentLaunchLocator(value: unknown): EnvironmentLaunchLocator {
  const locator =
    copyMembers(value, TURN_LOCATOR) ?? copyMembers(value, CREATION_LOCATOR) ?? copyMembers(value, TERMINAL_LOCATOR);
  refuseLaunchUnless(locator !== undefined);
  return locator;
}

export function locatorOf(admission: EnvironmentLaunchAdmission): EnvironmentLaunchLocator {
  const { kind, hostId } = admission;
  if (kind === "turn") return { kind, hostId, threadId: admission.threadId, inputId: admission.inputId };
  if (kind === "creation") return { kind, hostId, operationId: admission.operationId };
  return { kind, hostId, resource: admission.resource, operation: admission.operation };
}

/** It never names a project: whoever seals the environment finds that out by itself. */
export function admittedScope(admission: EnvironmentLaunchAdmission): ExecutionScope {
  const { account, hostId } = admission;
  const scope = { account, hostId, projectId: null };
  if (admission.kind === "creation") return { ...scope, threadId: null };
  if (admission.kind === "terminal") return { ...scope, threadId: admission.threadId };
  const { threadId, inputId, executionId, leaseGeneration } = admission;
  return { ...scope, threadId, inputId, executionId, leaseGeneration };
}
