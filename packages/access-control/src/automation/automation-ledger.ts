import type { SqlDatabase } from "@quillmoor/sql/contract";
import type { ConversationDelegation } from "../collaboration/conversations/delegation-authorities.ts";
import * as commands from "./automation-commands.ts";
import { type AutomationCaller, AutomationCore } from "./automation-core.ts";
import * as grants from "./automation-grants.ts";
import * as runs from "./automation-runs.ts";
import * as automations from "./project-automations.ts";
import * as handOff from "./prompt-hand-off.ts";
import * as authorities from "./run-authorities.ts";

/**
 * What people let the system do in their name at set times, and every run of it. A scheduler elsewhere decides when
 * something is due and claims a run here before it starts one. Built for one request, at whose time everything happens.
 */
export class AutomationLedger {
  readonly #core: AutomationCore;

  /** `now` is in ms since the epoch. */
  constructor(database: SqlDatabase, now: number) {
    this.#core = new AutomationCore(database, now);
  }

  // For people, and for agents that act for them

  /** Lists, shows and changes a person's automations. Changes take an idempotency key. */
  command(caller: AutomationCaller, command: string, body: unknown, key?: unknown): unknown {
    return commands.command(this.#core, caller, command, body, key);
  }

  /** Gives or revokes a grant, which only a person does themselves. */
  grantCommand(caller: AutomationCaller, command: string, body: unknown, key: unknown): grants.AutomationGrant {
    return grants.grantCommand(this.#core, caller, command, body, key);
  }

  /** What a grant command answered under this key, from the body as the person sent it; null while the key is free. */
  grantReplay(caller: AutomationCaller, command: string, body: unknown, key: unknown): grants.AutomationGrant | null {
    return grants.grantReplay(this.#core, caller, command, body, key);
  }

  // For the scheduler

  /** Every automation that is switched on, whether its grant holds or not. */
  eligible(): automations.ProjectAutomation[] {
    return automations.eligible(this.#core);
  }

  /** Takes an occurrence for one caller. Whoever comes later under the same key only hears what became of it. */
  claim(id: string, revision: number, occurrenceId: string): runs.ClaimedRun {
    return runs.claim(this.#core, id, revision, occurrenceId);
  }

  /** Says how a run goes on. One whose outcome got lost takes a settlement only from a caller with proof. */
  settle(key: string, state: runs.RunState, result?: unknown, proof?: unknown): runs.AutomationRun {
    return runs.settle(this.#core, key, state, result, proof);
  }

  /** Gives up on every run that is under way, for a scheduler that starts anew. */
  recover(): void {
    runs.recover(this.#core);
  }

  unknownRuns(): runs.AutomationRun[] {
    return runs.unknownRuns(this.#core);
  }

  runGrant(key: string): grants.AutomationGrant {
    return runs.runGrant(this.#core, key);
  }

  checkRunGrant(key: string): boolean {
    return runs.checkRunGrant(this.#core, key);
  }

  // What runs do in the name of a person

  /** Lets an admitted run act from a thread for an hour. */
  delegation(key: string, sourceThreadId: string): ConversationDelegation {
    return authorities.delegation(this.#core, key, sourceThreadId);
  }

  checkDelegation(id: string): authorities.DelegationCheck {
    return authorities.checkDelegation(this.#core, id);
  }

  /** The authorities of all runs that aren't over. Those that hold don't run out while an input waits for its turn. */
  projection(): authorities.ProjectedAuthority[] {
    return authorities.projection(this.#core);
  }

  /** Sends a run's prompt into its conversation under the authority of that id, once. */
  enqueue(key: string, id: string, threadId: string): Promise<handOff.EnqueuedPrompt> {
    return handOff.enqueue(this.#core, key, id, threadId);
  }
}
