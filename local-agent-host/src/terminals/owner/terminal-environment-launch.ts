/*
 * Delivers sealed environment variables to the terminals of one connection. Reserving checks the
 * peer's claim and puts a hold for the process handle into the journal; opening checks the hold
 * again and has the receiver open the capsule; launching turns the hold into a reservation. The
 * journal keeps the facts, while a map of timers records which holds are this connection's own. A
 * hold ends by being launched or abandoned, by its timer, or by closing, and opening doesn't end
 * it.
 */
import { isRecord } from "@quillmoor/encoding/value-rules";
import type { EnvironmentLaunchTarget } from "@quillmoor/execution-environment/environment-capsule";
import { validateEnvironmentName } from "@quillmoor/execution-environment/environment-names";
import type { Environment } from "@quillmoor/execution-environment/execution-environment-snapshot";
import {
  type EnvironmentLaunchAdmission,
  environmentLaunchAdmission,
  launchAdmission,
  refuseLaunchUnless,
  type TerminalLaunchAdmission,
} from "@quillmoor/execution-environment/launch-admission";
import { createEnvironmentLaunchAdmissionReceiver } from "@quillmoor/execution-environment/launch-admission-receiver";
import type { TerminalAdmissionClient } from "../journal/terminal-admission-client.ts";
import { isProcessHandle, type ProcessParameters } from "../processes/process-parameters.ts";
import type { ProcessIdentity } from "../terminal-protocol.ts";

interface TerminalEnvironmentLaunchOptions {
  readonly journal: TerminalAdmissionClient;
  /** Names this run of the owner. */
  readonly incarnation: string;
  /** The public key of the only issuer whose environments are opened. */
  readonly issuer: string;
  readonly instance: string;
  readonly holdMs?: number | undefined;
}

/** What an issuer has to know to seal the environment of one terminal. */
export interface TerminalEnvironmentReservation {
  readonly admission: EnvironmentLaunchAdmission;
  readonly target: EnvironmentLaunchTarget;
}

/** Starts the terminals of one connection with environments that were sealed for it. */
export interface TerminalEnvironmentLaunch {
  readonly target: EnvironmentLaunchTarget;
  /** Holds a place for a terminal until its environment has come. */
  reserve(identity: ProcessIdentity, params: ProcessParameters): Promise<TerminalEnvironmentReservation>;
  abandon(params: ProcessParameters): Promise<void>;
  /** The identity with its environment opened. */
  open(identity: ProcessIdentity, params: ProcessParameters): Promise<ProcessIdentity>;
  /** Makes an ordinary reservation of the hold, which works once, and returns its token. */
  launched(params: ProcessParameters, quotaOwner: string): Promise<string>;
  close(): Promise<void>;
}

const TERMINAL_LAUNCH_HOLD_MS = 90_000;
const MAX_HOLDS = 256;

export function createTerminalEnvironmentLaunch({
  journal,
  incarnation,
  issuer,
  instance,
  holdMs = TERMINAL_LAUNCH_HOLD_MS,
}: TerminalEnvironmentLaunchOptions): TerminalEnvironmentLaunch {
  /** The holds of this connection, by handle; it never touches another's. */
  const holds = new Map<string, NodeJS.Timeout>();
  let closed = false;

  const receiver = createEnvironmentLaunchAdmissionReceiver({
    purpose: "terminal",
    instance,
    issuer,
    admission: {
      // Looks the admission up for the receiver. The answer comes from the journal and not from
      // the peer, so a hold that is gone, or belongs to another run or host, opens nothing.
      async terminal({ hostId, resource, operation }) {
        refuseLaunchUnless(resource === incarnation);
        const held = await journal.held(resource, operation);
        refuseLaunchUnless(held?.launch.hostId === hostId);
        return admissionOf(held.launch, operation);
      },
    },
  });

  // Refuses a handle this connection doesn't hold, even when the journal has it for another one.
  function ownHandle(params: ProcessParameters): string {
    const handle = handleOf(params);
    refuseLaunchUnless(!closed && holds.has(handle));
    return handle;
  }

  async function giveUp(handle: string): Promise<void> {
    // The timer goes first, so that it can't fire and abandon the place again while the journal is
    // busy.
    forget(handle);
    await journal.abandon(incarnation, handle);
  }

  function forget(handle: string): void {
    clearTimeout(holds.get(handle));
    holds.delete(handle);
  }

  return {
    target: receiver.target,

    async reserve(identity, params) {
      refuseLaunchUnless(!closed && holds.size < MAX_HOLDS);
      const handle = handleOf(params);
      const launch = claimedLaunch(params.admission, incarnation);
      refuseLaunchUnless(isForScope(launch, identity));
      const admission = admissionOf(launch, handle);
      await journal.reserve("local", identity.quotaOwner, incarnation, handle, launch);
      // The connection may have closed while the journal was writing. close couldn't find this
      // place among the holds then, so it has to be given up here.
      if (closed) await giveUp(handle);
      refuseLaunchUnless(!closed);
      // Nobody awaits the timer, and a rejection without a handler would end the process.
      const expire = () => giveUp(handle).catch(() => {});
      holds.set(handle, setTimeout(expire, holdMs).unref());
      return { admission, target: receiver.target };
    },

    async abandon(params) {
      const handle = handleOf(params);
      if (holds.has(handle)) await giveUp(handle);
    },

    // Taking the launch out of the identity leaves the sealed reply out of what is returned. The
    // hold stays, as launched still needs it.
    async open({ launch: reply, ...identity }, params) {
      const handle = ownHandle(params);
      const held = await journal.held(incarnation, handle);
      refuseLaunchUnless(held?.quotaOwner === identity.quotaOwner && isForScope(held.launch, identity));
      const { hostId } = held.launch;
      const locator = { kind: "terminal", hostId, resource: incarnation, operation: handle } as const;
      const snapshot = await receiver.open(locator, reply);
      return { ...identity, env: withOwnVariables(snapshot.overlay(), identity.env) };
    },

    async launched(params, quotaOwner) {
      const handle = ownHandle(params);
      // The hold is forgotten only after the journal has agreed: if that fails, the timer and
      // abandon can still free the place.
      const token = await journal.launch(incarnation, handle, quotaOwner);
      forget(handle);
      return token;
    },

    async close() {
      // Set before anything is awaited, so that a reserve still under way sees it and gives its
      // own place up.
      closed = true;
      receiver.close();
      // The keys are copied first because giveUp deletes from the map, and one failure doesn't
      // stop the waiting for the others.
      await Promise.allSettled([...holds.keys()].map(giveUp));
    },
  };
}

function handleOf({ processHandle }: ProcessParameters): string {
  refuseLaunchUnless(isProcessHandle(processHandle));
  return processHandle;
}

function claimedLaunch(claim: unknown, incarnation: string): TerminalLaunchAdmission {
  refuseLaunchUnless(isRecord(claim));
  const { account, actorGeneration, membershipRevision, hostId, threadId } = claim;
  // Only these five facts are taken from the claim, and the incarnation is this owner's own,
  // whatever the claim says.
  const facts = { account, actorGeneration, membershipRevision, hostId, threadId, incarnation };
  const launch = launchAdmission(facts, incarnation);
  refuseLaunchUnless(launch !== undefined);
  return launch;
}

function admissionOf(launch: TerminalLaunchAdmission, operation: string): EnvironmentLaunchAdmission {
  return environmentLaunchAdmission({ kind: "terminal", ...launch, resource: launch.incarnation, operation });
}

function isForScope({ account, hostId, threadId }: TerminalLaunchAdmission, { scope }: ProcessIdentity): boolean {
  // A missing or empty thread id counts as null, and without a scope the first comparison already
  // fails.
  return account === scope?.account && hostId === scope.hostId && threadId === (scope.threadId || null);
}

/** What the peer sets itself may neither replace a delivered variable nor take a reserved name. */
function withOwnVariables(delivered: Environment, own: unknown = {}): Environment {
  refuseLaunchUnless(isRecord(own));
  for (const [name, value] of Object.entries(own)) {
    validateEnvironmentName(name);
    if (Object.hasOwn(delivered, name)) throw new Error("Managed terminal environment cannot be overridden");
    refuseLaunchUnless(typeof value === "string");
  }
  return { ...delivered, ...(own as Environment) };
}
