/*
 * Keeps the terminal sessions of this host in one map by handle and answers process requests
 * against it. A request from inside gets its identity made first, then takes the same path as a
 * prepared one: thread-wide methods and spawns are handled here, and the rest go to a session the
 * identity may see. Output and exits flow back from the sessions to the subscribed listeners.
 * Ended sessions stay in the map for their replay until room is needed. Releasing a thread bars
 * new spawns for it and stops its sessions, and the caller repeats the request until nothing is
 * pending.
 */
import { setTimeout } from "node:timers/promises";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { TERMINAL_RESOURCE_LIMITS, TerminalCapacityError } from "../terminal-limits.ts";
import type { ProcessIdentity, ProcessScope, ProcessSummary, TerminalOwnerEvent } from "../terminal-protocol.ts";
import { HostProcessSession, type HostProcessStart } from "./host-process-session.ts";
import { OutputTurns } from "./output-turns.ts";
import { type EnvironmentProvider, prepareProcessIdentity } from "./process-identity.ts";
import {
  isProcessHandle,
  type ProcessParameters,
  processParameters,
  processStart,
  resourceAliases,
  terminalSize,
  typedBytes,
} from "./process-parameters.ts";
import { drainTerminalProcessSessions } from "./session-drain.ts";

/**
 * Counted from the start of a shutdown, or from the first release of a session's thread.
 */
const FORCE_AFTER_MS = 1000;
/** Since the first attempt to kill what is left. */
const GIVE_UP_AFTER_MS = 2000;
const DRAIN_EVERY_MS = 10;

export interface HostProcessOptions {
  /** For requests that come from inside this process. */
  readonly environment?: EnvironmentProvider;
  /** Asked after each output: whether somebody who gets it falls behind. */
  readonly peersLag?: () => boolean;
}

/** Told of the process of one spawn: just before it may exist, and when it no longer does. */
interface PhysicalHooks {
  /**
   * Called after every check has passed, so a refused spawn calls neither hook. A start that
   * throws still calls both.
   */
  started(): void;
  exited(): void;
}

type Listener = (event: TerminalOwnerEvent) => void;

/** Runs programs on terminals, and keeps each one's last output for whoever comes back to it. */
export class HostProcessService {
  readonly #environment: EnvironmentProvider | undefined;
  readonly #outputTurns: OutputTurns;
  /** By handle, the oldest first. */
  readonly #sessions = new Map<string, HostProcessSession>();
  /**
   * As this is a set, a function subscribed twice hears each event once.
   */
  readonly #listeners = new Set<Listener>();
  /**
   * Both sets hold keys made by keyOf. A release adds to them, and only a release with `activate:
   * true` takes keys out again.
   */
  readonly #retiredThreads = new Set<string>();
  readonly #retiredAliases = new Set<string>();
  #closed = false;

  constructor({ environment, peersLag = () => false }: HostProcessOptions = {}) {
    this.#environment = environment;
    this.#outputTurns = new OutputTurns(peersLag);
  }

  get runningCount(): number {
    return this.#running().length;
  }

  subscribe(listener: Listener): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** A request from inside this process, whose identity is made here. */
  dispatch(method: string, params: unknown, scope?: ProcessScope): unknown {
    // Checked before the identity is made, so a closed service never asks the provider for
    // variables.
    this.#refuseWhenClosed();
    const identity = prepareProcessIdentity(this.#environment, scope, method, params);
    return this.dispatchPrepared(method, params, identity);
  }

  /** Believes the identity: whoever isn't trusted must come through a step that makes it. */
  dispatchPrepared(method: string, params: unknown, identity: ProcessIdentity, physical?: PhysicalHooks): unknown {
    this.#refuseWhenClosed();
    const values = processParameters(params);
    // These three methods concern many sessions and carry no handle, so they must come before the
    // handle check.
    if (method === "process/threadScopes") return this.#threadScopes(identity);
    if (method === "process/releaseThread") return this.#releaseThread(values, identity);
    if (method === "process/list") return this.#list(identity);
    const { processHandle } = values;
    if (!isProcessHandle(processHandle)) throw new Error("Invalid process handle");
    if (method === "process/spawn") return this.#spawn(processHandle, values, identity, physical);
    return this.#useSession(method, values, this.#visible(processHandle, identity));
  }

  /** Stops every program without waiting for its end, of which only the spawn's own hooks are told. */
  close(): void {
    // The order matters: with the listeners gone before the sessions are told to stop, no
    // subscriber hears of these exits.
    this.#closed = true;
    this.#listeners.clear();
    for (const session of this.#sessions.values()) session.terminate();
    this.#sessions.clear();
  }

  /** Closes, and waits until nothing is left of any session. */
  async shutdown(): Promise<void> {
    // Copied first, because close() empties the map and the loop below still has to watch these
    // sessions.
    const sessions = [...this.#sessions.values()];
    this.close();
    const killAt = performance.now() + FORCE_AFTER_MS;
    let giveUpAt = Number.POSITIVE_INFINITY;
    while (true) {
      const force = performance.now() >= killAt;
      const left = drain(sessions, () => force);
      const running = sessions.filter(isRunning);
      if (left + running.length === 0) return;
      // On a busy machine one look may take a second, and the end of a program be heard of several looks later.
      const lives = left > 0 || running.some((session) => !session.hasEnded);
      // A session whose process is gone but whose exit event is still due doesn't count here, so
      // the loop goes on waiting for it, even past the limit.
      if (lives && performance.now() > giveUpAt) throw new Error("Terminal owner could not drain PTYs");
      // The minimum keeps the first deadline. If the first forced look ends at 1010 ms, the limit
      // is 3010 ms, and a look at 1500 ms can't move it to 3500 ms.
      if (force) giveUpAt = Math.min(giveUpAt, performance.now() + GIVE_UP_AFTER_MS);
      await setTimeout(DRAIN_EVERY_MS);
    }
  }

  #refuseWhenClosed(): void {
    if (this.#closed) throw new Error("Process service is closed");
  }

  #running(): HostProcessSession[] {
    return [...this.#sessions.values()].filter(isRunning);
  }

  /**
   * An unknown handle and somebody else's give the same error, so the answer doesn't tell which it
   * was.
   */
  #visible(processHandle: string, identity: ProcessIdentity): HostProcessSession {
    const session = this.#sessions.get(processHandle);
    if (session === undefined || !isVisible(session, identity)) throw new Error("Process session not found");
    return session;
  }

  #useSession(method: string, params: ProcessParameters, session: HostProcessSession): unknown {
    if (method === "process/attach") {
      const { afterSequence } = params;
      if (!isWholeNumber(afterSequence, 0, session.sequence)) throw new Error("Invalid output cursor");
      return session.snapshot(afterSequence);
    }
    // Handled before the input check, so killing a session that has already exited succeeds and
    // does nothing.
    if (method === "process/kill") session.terminate();
    else if (!session.takesInput) throw new Error("Process has exited");
    else if (method === "process/writeStdin") session.write(typedBytes(params.deltaBase64));
    else if (method === "process/resizePty") session.resize(terminalSize(params.size));
    else throw new Error(`Unsupported process method ${method}`);
    return {};
  }

  #list(identity: ProcessIdentity): { processes: ProcessSummary[] } {
    const visible = [...this.#sessions.values()].filter((session) => isVisible(session, identity));
    return { processes: visible.map((session) => session.summary()) };
  }

  #spawn(
    processHandle: string,
    params: ProcessParameters,
    identity: ProcessIdentity,
    physical?: PhysicalHooks,
  ): { processHandle: string } {
    // Everything that may refuse comes before started(). Nothing here awaits, so no other request
    // can take the handle or the last free place between the checks and the start.
    if (this.#isRetired(identity, params.resourceOwnerId)) throw new Error("Conversation is archived");
    // An exited session that is still kept holds on to its handle, too.
    if (this.#sessions.has(processHandle)) throw new Error("Process handle already exists");
    this.#refuseAtLimits(identity.quotaOwner);
    const start = processStart(processHandle, params, identity);
    physical?.started();
    this.#sessions.set(processHandle, this.#start(start, physical));
    return { processHandle };
  }

  #start(start: HostProcessStart, physical?: PhysicalHooks): HostProcessSession {
    const receiver = {
      outputTurns: this.#outputTurns,
      emit: (event: TerminalOwnerEvent) => this.#emit(event),
      exited: () => physical?.exited(),
    };
    try {
      const session = new HostProcessSession(start, receiver);
      // Only once the new program runs, so a failed start costs nobody their kept output. The new
      // session isn't in the map yet.
      this.#forgetOldest();
      return session;
    } catch (error) {
      // It fails only when there is no process, of whose end nobody would hear.
      physical?.exited();
      throw error;
    }
  }

  #refuseAtLimits(quotaOwner: string): void {
    const running = this.#running();
    const own = running.filter((session) => session.quotaOwner === quotaOwner);
    const { activePerHost, activePerAccountHost } = TERMINAL_RESOURCE_LIMITS;
    // The new session isn't counted yet, hence `>=`: with a limit of 4, the fourth starts and the
    // fifth is refused. Exited sessions take no place.
    if (running.length >= activePerHost || own.length >= activePerAccountHost) throw new TerminalCapacityError();
  }

  /** Makes room for one more. As one more could start, at least one of the kept sessions has ended. */
  #forgetOldest(): void {
    // With a limit of 3 and A exited, B running, C exited, A is deleted, and at B the size of 2
    // ends the loop, so C stays. Running sessions are passed over.
    for (const [processHandle, { phase }] of this.#sessions) {
      if (this.#sessions.size < TERMINAL_RESOURCE_LIMITS.retainedPerHost) return;
      if (phase === "exited") this.#sessions.delete(processHandle);
    }
  }

  #emit(event: TerminalOwnerEvent): void {
    for (const listener of this.#listeners) listener(event);
  }

  #threadScopes({ lifecycleAuthority }: ProcessIdentity): { hostId: string; threadId: string }[] {
    if (lifecycleAuthority !== true) throw new Error("Thread inventory requires server authority");
    const threads = new Map<string, { hostId: string; threadId: string }>();
    // Exited sessions count as well while they are kept. The key makes several sessions of one
    // thread a single entry.
    for (const { scope, context } of this.#sessions.values()) {
      const [hostId, threadId] = [scope?.hostId, context.threadId];
      if (!hostId || threadId === null) continue;
      threads.set(keyOf(hostId, threadId), { hostId, threadId });
    }
    return [...threads.values()];
  }

  #releaseThread(params: ProcessParameters, { lifecycleAuthority, scope }: ProcessIdentity): { pending: number } {
    if (lifecycleAuthority !== true || !scope?.hostId || !scope.threadId) {
      throw new Error("Thread cleanup requires server authority");
    }
    const { hostId, threadId } = scope;
    const thread = keyOf(hostId, threadId);
    const aliases = new Set(
      resourceAliases(params.aliases).map(({ owner, resourceOwnerId }) => keyOf(hostId, owner, resourceOwnerId)),
    );
    // Only lifts the bar on new spawns. Sessions that were stopped stay stopped.
    if (params.activate === true) {
      this.#retiredThreads.delete(thread);
      for (const alias of aliases) this.#retiredAliases.delete(alias);
      return { pending: 0 };
    }
    // Barred before the sessions are collected, and again on each repeated call, which changes
    // nothing.
    this.#retiredThreads.add(thread);
    for (const alias of aliases) this.#retiredAliases.add(alias);
    // A session with a thread is judged by that thread alone. The aliases decide only for sessions
    // without one, and sessions of another host are left out.
    const released = [...this.#sessions.values()].filter(({ scope, context, owner }) => {
      if (scope?.hostId !== hostId) return false;
      if (context.threadId !== null) return context.threadId === threadId;
      return aliases.has(keyOf(hostId, owner, context.resourceOwnerId));
    });
    return { pending: stop(released) };
  }

  #isRetired({ scope, owner }: ProcessIdentity, resourceOwnerId: unknown): boolean {
    // Without a scope there is no host to look under. A missing thread becomes null in the key,
    // which matches nothing, as a release demands a thread.
    if (!scope) return false;
    return (
      this.#retiredThreads.has(keyOf(scope.hostId, scope.threadId)) ||
      this.#retiredAliases.has(keyOf(scope.hostId, owner, resourceOwnerId))
    );
  }
}

/** Asks the released sessions to stop, and counts them and their processes until nothing is left. */
function stop(released: readonly HostProcessSession[]): number {
  // The first call sets the time and later ones keep it: released at 5000 ms, a session is forced
  // by a call at 6000 ms or after. Nothing is forced between calls, except by the session's own
  // kill timer. A running session may count twice, so only zero has a meaning.
  const now = performance.now();
  for (const session of released) {
    session.archiveStopAt ??= now;
    session.terminate();
  }
  const left = drain(released, ({ archiveStopAt }) => now - archiveStopAt! >= FORCE_AFTER_MS);
  return left + released.filter(isRunning).length;
}

/** Signals what is left of the sessions' processes, and counts those. */
function drain(sessions: readonly HostProcessSession[], isForced: (session: HostProcessSession) => boolean): number {
  const entries = sessions.flatMap((session) =>
    session.processSession === undefined ? [] : [{ session: session.processSession, force: isForced(session) }],
  );
  return drainTerminalProcessSessions(entries);
}

function isRunning({ phase }: HostProcessSession): boolean {
  return phase === "running";
}

/**
 * Owners must be equal, and two missing owners are. A thread or project narrows the view only when
 * the scope names one.
 */
function isVisible({ owner, context }: HostProcessSession, identity: ProcessIdentity): boolean {
  const { threadId, projectId } = identity.scope ?? {};
  return (
    owner === identity.owner &&
    (!threadId || context.threadId === threadId) &&
    (!projectId || context.projectId === projectId)
  );
}

/**
 * JSON keeps the parts apart: "a,b" with "c" and "a" with "b,c" give different keys. An undefined
 * part is written as null.
 */
function keyOf(...parts: readonly unknown[]): string {
  return JSON.stringify(parts);
}
