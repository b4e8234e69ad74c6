import type { ConversationDelegation } from "../collaboration/conversations/delegation-authorities.ts";
import { insertAuthority } from "../ledger/authority-writes.ts";
import { AutomationError } from "../ledger/automation-error.ts";
import { ACTOR_INPUT_PREFIX } from "../ledger/input-origins.ts";
import { type AutomationCore, runBehind } from "./automation-core.ts";
import { type AutomationGrant, currentGrant, standingGrant } from "./automation-grants.ts";
import { findRun } from "./automation-runs.ts";
import { definition } from "./project-automations.ts";

const LIFETIME_MS = 3_600_000;
/** An authority that inputs still wait for is extended when less than this is left. */
const EXTENSION_MS = 900_000;

/** Lets an admitted run act from a thread in the name of the person behind its grant. */
export function delegation(core: AutomationCore, key: string, sourceThreadId: string): ConversationDelegation {
  return core.database.transaction(() => {
    const run = findRun(core, key);
    if (run?.state !== "admitted") throw new AutomationError("automation_run_not_admitted", 409);
    const grant = currentGrant(core, definition(core, run.automationId).grantId);
    const expiresAt = core.now + LIFETIME_MS;
    const context = { actorId: grant.actorId, generation: grant.generation, credentialId: null, expiresAt };
    const id = insertAuthority(core.database, {
      threadId: sourceThreadId,
      inputId: `automation-${key}`,
      context,
      expiresAt,
      createdAt: core.now,
    });
    core
      .sql("INSERT INTO automation_delegations (authority_id, run_key, grant_id) VALUES (?, ?, ?)")
      .run(id, key, grant.id);
    return { id, sourceThreadId, context, expiresAtMs: expiresAt };
  });
}

/** Whether an authority comes from a run, and if so, whether the grant behind that still holds. */
export type DelegationCheck =
  | { readonly derived: false; readonly valid: true }
  | { readonly derived: true; readonly valid: true; readonly grant: AutomationGrant; readonly runKey: string }
  | { readonly derived: true; readonly valid: false; readonly runKey: string };

export function checkDelegation(core: AutomationCore, id: string): DelegationCheck {
  const run = runBehind(core, id);
  if (!run) return { derived: false, valid: true };
  const { runKey } = run;
  const grant = standingGrant(core, run.grantId);
  return grant ? { derived: true, valid: true, grant, runKey } : { derived: true, valid: false, runKey };
}

export interface ProjectedAuthority {
  readonly authorityId: string;
  readonly grantId: string;
  readonly valid: boolean;
}

/** The authorities of all runs that aren't over. Those that hold don't run out while an input waits for its turn. */
export function projection(core: AutomationCore): ProjectedAuthority[] {
  return core.database.transaction(() => {
    const authorities = core
      .sql<{ authorityId: string; grantId: string; expiresAt: number }>(AUTHORITIES_OF_ACTIVE_RUNS)
      .all()
      .map((row) => ({ ...row, valid: checkDelegation(core, row.authorityId).valid }));
    const ending = authorities.filter(({ valid, expiresAt }) => valid && expiresAt < core.now + EXTENSION_MS);
    if (ending.length > 0) extendAwaited(core, new Set(ending.map(({ authorityId }) => authorityId)));
    return authorities.map(({ authorityId, grantId, valid }) => ({ authorityId, grantId, valid }));
  });
}

// The cross join keeps the order of the tables: from the few active runs to their authorities.
const AUTHORITIES_OF_ACTIVE_RUNS = `
  SELECT authority_id AS authorityId, grant_id AS grantId, expires_at AS expiresAt
  FROM automation_runs AS run
    CROSS JOIN automation_delegations AS held ON held.run_key = run.key
    CROSS JOIN conversation_authorities AS authority ON authority.id = held.authority_id
  WHERE run.state IN ('admitted', 'running', 'unknown')`;

/** Extends those that inputs wait for, with the inputs' requests and everything that derives from the authority. */
function extendAwaited(core: AutomationCore, ending: ReadonlySet<string>): void {
  const expiresAt = core.now + LIFETIME_MS;
  const awaited = new Set<string>();
  for (const { requestId, authorityId } of core.sql<WaitingInput>(WAITING_INPUTS).all()) {
    if (!ending.has(authorityId)) continue;
    awaited.add(authorityId);
    core.sql("UPDATE actor_execution_requests SET expires_at = ? WHERE id = ?").run(expiresAt, requestId);
  }
  for (const authorityId of awaited) {
    // Reads through all that ever derived from any authority, but only once in 45 minutes for each.
    core
      .sql(`
        UPDATE conversation_authorities SET expires_at = ?
        WHERE id IN (
          SELECT ? UNION ALL SELECT authority_id FROM quillmoor_delegation_roots WHERE root_authority_id = ?)`)
      .run(expiresAt, authorityId, authorityId);
  }
}

interface WaitingInput {
  readonly requestId: string;
  readonly authorityId: string;
}

const WAITING_INPUTS = `
  SELECT request.id AS requestId, origin_json ->> '$.delegationId' AS authorityId
  FROM actor_execution_requests AS request JOIN quillmoor_input_origins AS origin
    ON origin.thread_id = request.thread_id AND origin.input_id = '${ACTOR_INPUT_PREFIX}' || request.id
  WHERE request.state IN ('accepted', 'transferring', 'queued') AND origin_json ->> '$.delegationId' IS NOT NULL`;
