import type { ActorContext } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import { delegationRoot } from "../ledger/authority-queries.ts";
import { AutomationError } from "../ledger/automation-error.ts";

/** What the rooms of the automation ledger share: all else is in the database, so ledgers are built per request. */
export class AutomationCore extends SqlAccess {
  /** The time of the request, in ms since the epoch. */
  readonly now: number;

  constructor(database: SqlDatabase, now: number) {
    super(database);
    this.now = now;
  }
}

/** A person, or an agent's turn that acts for one. */
export interface AutomationCaller {
  readonly context: ActorContext;
  /** The conversation authority of the agent's turn; absent when the person asks themselves. */
  readonly authorityId?: string | undefined;
}

/** Only people who are signed in command automations, never a bearer of a credential. */
export function requireHuman(core: AutomationCore, context: ActorContext): void {
  const isHuman =
    context.credentialId === null &&
    context.expiresAt > core.now &&
    isCurrentHuman(core, context.actorId, context.generation);
  if (!isHuman) throw new AutomationError("automation_human_authority_required", 403);
}

export function isCurrentHuman(core: AutomationCore, actorId: string, generation: number): boolean {
  const human = core
    .sql("SELECT 1 FROM actors WHERE id = ? AND kind = 'human' AND enabled = 1 AND generation = ?")
    .get(actorId, generation);
  return human !== undefined;
}

/** The run from whose authority this one derives, with the grant it was made under; null for any other authority. */
export function runBehind(core: AutomationCore, authorityId: string): RunAuthority | null {
  return (
    core
      .sql<RunAuthority>(
        "SELECT run_key AS runKey, grant_id AS grantId FROM automation_delegations WHERE authority_id = ?",
      )
      .get(delegationRoot(core.database, authorityId)) ?? null
  );
}

interface RunAuthority {
  readonly runKey: string;
  readonly grantId: string;
}
