/*
 * Supplies matching valid launches to the tests, composed from shared parts so that the version-1
 * and version-2 forms of the turn agree. Tests spread them to change single members.
 */
import type { CreationAdmission, TerminalAdmission, TurnAdmission } from "../launch-admission.ts";
import type { EnvironmentLaunchContextV1 } from "../launch-context.ts";

// One launch of each kind, all by the same person.

const account = "actor:human://local/ada";
/**
 * The lowest values that the rules allow: generations start at 1, revisions at 0.
 */
const epoch = { actorGeneration: 1, membershipRevision: 0 };
const hostId = "quillmoor-server";
const actor = { account, ...epoch, hostId } as const;
const execution = { threadId: "thread-1", inputId: "input-1", executionId: "execution-1", leaseGeneration: 1 };
const native = { turnId: "turn-1", incarnation: "run-1" };

/**
 * The order of these spreads matters: tests compare this object's JSON text with the canonical
 * one.
 */
export const turn: TurnAdmission = { kind: "turn", ...actor, ...execution, ...native };

export const creation: CreationAdmission = {
  kind: "creation",
  ...actor,
  operationId: "operation-1",
  source: null,
  incarnation: "run-1",
};

export const terminal: TerminalAdmission = {
  kind: "terminal",
  ...actor,
  threadId: null,
  resource: "run-1",
  operation: "terminal-1",
  incarnation: "run-1",
};

/** The turn as version 1 names it. */
export const turnContext: EnvironmentLaunchContextV1 = {
  scope: { account, hostId, ...execution, ...epoch, projectId: null },
  native,
};
