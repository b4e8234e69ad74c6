import { hasMembers, isRecord } from "@quillmoor/encoding/value-rules";
import { type ExecutionHostId, type GitGrantScope, isExecutionHostId } from "./git-grant-scope.ts";
import {
  type EnvironmentLaunchAdmission,
  environmentLaunchAdmission,
  isGeneration,
  isHumanAccount,
  isLaunchText,
  isRevision,
  refuseLaunchUnless,
} from "./launch-admission.ts";
import { copyMembers, type MemberRules, orNull } from "./member-rules.ts";

/** The turn that a version-1 capsule is sealed for, and its actor. */
interface TurnScope extends Required<GitGrantScope> {
  readonly projectId: string | null;
}

interface EngineTurn {
  readonly turnId: string;
  readonly incarnation: string;
}

export interface EnvironmentLaunchContextV1 {
  readonly scope: TurnScope;
  readonly native: EngineTurn;
}

interface EnvironmentLaunchContextV2 {
  readonly version: 2;
  readonly admission: EnvironmentLaunchAdmission;
}

/** What a capsule is sealed for. */
export type EnvironmentLaunchContext = EnvironmentLaunchContextV1 | EnvironmentLaunchContextV2;

/** A context and the version of the capsules that carry it. */
export type BoundContext =
  | { readonly version: 1; readonly context: EnvironmentLaunchContextV1 }
  | { readonly version: 2; readonly context: EnvironmentLaunchContextV2 };

/** What answers the question for a launch's environment. Without a context the launch has no person behind it. */
export type EnvironmentLaunchReply =
  { readonly context: null } | { readonly context: EnvironmentLaunchContextV2; readonly capsule: string };

export type EnvironmentLaunchKind = EnvironmentLaunchAdmission["kind"];
export type EnvironmentLaunchPurpose = "ziv" | "pi" | "acp" | "codex" | "terminal";

const KINDS: ReadonlyMap<unknown, readonly EnvironmentLaunchKind[]> = new Map<
  EnvironmentLaunchPurpose,
  EnvironmentLaunchKind[]
>([
  ["ziv", ["turn"]],
  ["pi", ["turn"]],
  ["acp", ["creation", "turn"]],
  ["codex", ["creation", "turn"]],
  ["terminal", ["terminal"]],
]);

const V1_PURPOSES: readonly EnvironmentLaunchPurpose[] = ["ziv", "pi", "codex"];

const TURN_SCOPE: MemberRules<TurnScope> = {
  account: isShort(isHumanAccount),
  hostId: isExecutionHostId,
  threadId: isShort(isLaunchText),
  inputId: isShort(isLaunchText),
  executionId: isShort(isLaunchText),
  leaseGeneration: isGeneration,
  actorGeneration: isGeneration,
  membershipRevision: isRevision,
  projectId: orNull(isLaunchText),
};

const ENGINE_TURN: MemberRules<EngineTurn> = { turnId: isLaunchText, incarnation: isLaunchText };

export function isEnvironmentLaunchContextV2(value: unknown): boolean {
  return isRecord(value) && value.version === 2;
}

export function environmentLaunchContextV2(value: unknown): EnvironmentLaunchContextV2 {
  refuseLaunchUnless(isRecord(value) && hasMembers(value, ["version", "admission"]) && value.version === 2);
  return Object.freeze({ version: 2, admission: environmentLaunchAdmission(value.admission) });
}

/** The rule for a context of version 1. */
export function context(value: unknown): EnvironmentLaunchContextV1 {
  refuseLaunchUnless(isRecord(value) && hasMembers(value, ["scope", "native"]));
  const scope = copyMembers(value.scope, TURN_SCOPE);
  const native = copyMembers(value.native, ENGINE_TURN);
  refuseLaunchUnless(scope !== undefined && native !== undefined);
  return Object.freeze({ scope, native });
}

/** The context, when a recipient with this purpose may be given what it names. */
export function bound({ purpose }: { readonly purpose: EnvironmentLaunchPurpose }, value: unknown): BoundContext {
  if (isEnvironmentLaunchContextV2(value)) {
    const admitted = environmentLaunchContextV2(value);
    const { kind, hostId } = admitted.admission;
    refuseLaunchUnless(environmentLaunchKinds(purpose).includes(kind) && hostFits(purpose, hostId));
    return { version: 2, context: admitted };
  }
  const admitted = context(value);
  refuseLaunchUnless(V1_PURPOSES.includes(purpose) && hostFits(purpose, admitted.scope.hostId));
  return { version: 1, context: admitted };
}

export function environmentLaunchKinds(purpose: unknown): readonly EnvironmentLaunchKind[] {
  return KINDS.get(purpose) ?? [];
}

export function isEnvironmentLaunchPurpose(value: unknown): value is EnvironmentLaunchPurpose {
  return KINDS.has(value);
}

/** Terminals run on both hosts. Of the engines, "codex" works on the host "local-codex", and all others on the server. */
export function hostFits(purpose: EnvironmentLaunchPurpose, hostId: ExecutionHostId): boolean {
  return purpose === "terminal" || (purpose === "codex") === (hostId === "local-codex");
}

function isShort(rule: (value: unknown) => value is string): (value: unknown) => value is string {
  return (value): value is string => rule(value) && value.length <= 512;
}
