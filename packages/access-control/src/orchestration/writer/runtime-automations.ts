/*
 * Serves the contract's single automation operation by looking up a second name, sent in the
 * request, in a table of ledger calls. Each request gets a new ledger with the request's own time,
 * so nothing is kept between requests here. The table entries only unpack the input into
 * arguments; the rules about grants, claims and runs are left to the ledger.
 */
import type { AutomationCaller } from "../../automation/automation-core.ts";
import { AutomationLedger } from "../../automation/automation-ledger.ts";
import type { RunState } from "../../automation/automation-runs.ts";
import type { Answer } from "../../ledger/execution-port.ts";
import type { RuntimeOperations } from "./orchestration-runtime-state.ts";

/** What the scheduler of automations asks, and what the people do who set them up. */
export const runtimeAutomations: RuntimeOperations<"automation"> = {
  automation: ({ database }, { operation, input, now }) => {
    // Only the table's own keys count. Without this check "constructor" would resolve to the
    // function inherited from Object.prototype and be called.
    if (!Object.hasOwn(operations, operation)) throw new Error("Unknown automation operation");
    const run: Operation = operations[operation as keyof typeof operations];
    // The input's type depends on the operation's name, which is known only at run time, hence the
    // cast. The shape isn't checked here, so a caller must send the fields that the chosen entry
    // unpacks.
    return run(new AutomationLedger(database, now), input as never);
  },
};

/**
 * With never as the input, functions that take quite different inputs all fit this one type.
 */
type Operation = (ledger: AutomationLedger, input: never) => Answer<unknown>;

interface Command {
  readonly caller: AutomationCaller;
  readonly command: string;
  readonly body: unknown;
  readonly key: unknown;
}

interface Occurrence {
  readonly id: string;
  readonly revision: number;
  readonly occurrenceId: string;
}

interface Run {
  readonly key: string;
}

interface Settlement extends Run {
  readonly state: RunState;
  readonly result?: unknown;
  readonly proof?: unknown;
}

/**
 * Adding a key here makes it callable by name through the request. The satisfies clause checks
 * each entry but keeps the exact keys, which the lookup above relies on for its cast.
 */
const operations = {
  command: (ledger, { caller, command, body, key }: Command) => ledger.command(caller, command, body, key),
  grantReplay: (ledger, { caller, command, body, key }: Command) => ledger.grantReplay(caller, command, body, key),
  grant: (ledger, { caller, command, body, key }: Command) => ledger.grantCommand(caller, command, body, key),
  eligible: (ledger) => ledger.eligible(),
  recover: (ledger) => ledger.recover(),
  claim: (ledger, { id, revision, occurrenceId }: Occurrence) => ledger.claim(id, revision, occurrenceId),
  settle: (ledger, { key, state, result, proof }: Settlement) => ledger.settle(key, state, result, proof),
  delegation: (ledger, { key, sourceThreadId }: Run & { sourceThreadId: string }) =>
    ledger.delegation(key, sourceThreadId),
  enqueue: (ledger, { key, id, threadId }: Run & { id: string; threadId: string }) => ledger.enqueue(key, id, threadId),
  projection: (ledger) => ledger.projection(),
  unknownRuns: (ledger) => ledger.unknownRuns(),
  runGrant: (ledger, { key }: Run) => ledger.runGrant(key),
  checkRunGrant: (ledger, { key }: Run) => ledger.checkRunGrant(key),
  checkDelegation: (ledger, { id }: { id: string }) => ledger.checkDelegation(id),
} satisfies Record<string, Operation>;
