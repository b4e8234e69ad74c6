import { AutomationError } from "../ledger/automation-error.ts";
import { automationRunKey } from "./automation.ts";
import type { AutomationCore } from "./automation-core.ts";
import { type AutomationGrant, currentGrant, grant, standingGrant } from "./automation-grants.ts";
import {
  automationUnavailable,
  definition,
  type ProjectAutomation,
  revisionConflict,
  writeAutomation,
} from "./project-automations.ts";

export type RunState = "planned" | "admitted" | "running" | "completed" | "failed" | "unknown" | "skipped";

/** One firing of one revision of an automation. */
export interface AutomationRun {
  readonly key: string;
  readonly automationId: string;
  readonly revision: number;
  readonly occurrenceId: string;
  readonly state: RunState;
  /** When it was claimed. */
  readonly at: number;
  /** Why it was skipped, where its prompt went, or what its settlement brought. */
  readonly result?: unknown;
}

export interface ClaimedRun {
  readonly run: AutomationRun;
  /** Whether the caller, and nobody else, is to carry the run out. */
  readonly fresh: boolean;
  readonly grant?: AutomationGrant;
  readonly automation?: ProjectAutomation;
}

/** Takes an occurrence for one caller. Whoever comes later under the same key only hears what became of it. */
export function claim(core: AutomationCore, id: string, revision: number, occurrenceId: string): ClaimedRun {
  const key = automationRunKey(id, revision, occurrenceId);
  return core.database.transaction(() => {
    const claimed = findRun(core, key);
    if (claimed) return { run: claimed, fresh: false };
    const automation = definition(core, id);
    if (automation.revision !== revision || !automation.enabled) throw revisionConflict();

    const run = { key, automationId: id, revision, occurrenceId, at: core.now };
    const grant = standingGrant(core, automation.grantId);
    if (!grant) {
      writeAutomation(core, { ...automation, enabled: false });
      return { run: skipRun(core, run, "grant_revoked"), fresh: false };
    }
    const active = activeState(core, id);
    if (active !== null) {
      const reason = active === "unknown" ? "reconciliation_required" : "overlap";
      return { run: skipRun(core, run, reason), fresh: false, grant, automation };
    }
    return { run: storeRun(core, { ...run, state: "admitted" }), fresh: true, grant, automation };
  });
}

function skipRun(core: AutomationCore, run: Omit<AutomationRun, "state">, reason: string): AutomationRun {
  return storeRun(core, { ...run, state: "skipped", result: { reason } });
}

/** The state of the automation's one run that isn't over, if there is such a run. */
function activeState(core: AutomationCore, automationId: string): RunState | null {
  // The plus keeps SQLite to the index of states: few runs are active, and an automation's past ones are many.
  const active = core
    .sql<{ state: RunState }>(`
      SELECT state FROM automation_runs
      WHERE state IN ('planned', 'admitted', 'running', 'unknown') AND +automation_id = ?`)
    .get(automationId);
  return active?.state ?? null;
}

export function findRun(core: AutomationCore, key: string): AutomationRun | null {
  const row = core.sql<{ value: string }>("SELECT value FROM automation_runs WHERE key = ?").get(key);
  return row ? JSON.parse(row.value) : null;
}

export function requireRun(core: AutomationCore, key: string): AutomationRun {
  const run = findRun(core, key);
  if (!run) throw new AutomationError("automation_run_unavailable", 404);
  return run;
}

export function storeRun(core: AutomationCore, run: AutomationRun): AutomationRun {
  core
    .sql(`
      INSERT INTO automation_runs (key, automation_id, revision, occurrence_id, state, at, value)
      VALUES (?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (key) DO UPDATE SET state = excluded.state, value = excluded.value`)
    .run(run.key, run.automationId, run.revision, run.occurrenceId, run.state, run.at, JSON.stringify(run));
  return run;
}

// How runs end

const FINAL: ReadonlySet<RunState> = new Set(["completed", "failed", "skipped"]);
const SETTLEMENTS: ReadonlySet<RunState> = new Set(["running", "completed", "failed", "unknown"]);

/** Says how a run goes on. One whose outcome got lost takes a settlement only from a caller with proof. */
export function settle(
  core: AutomationCore,
  key: string,
  state: RunState,
  result: unknown,
  proof: unknown,
): AutomationRun {
  return core.database.transaction(() => {
    const run = requireRun(core, key);
    if (FINAL.has(run.state)) return run;
    if (run.state === "unknown" && !proof) throw new AutomationError("automation_reconciliation_required", 409);
    if (!SETTLEMENTS.has(state)) throw new AutomationError("invalid_automation_settlement");
    if (FINAL.has(state)) countOutcome(core, run, state === "failed");
    return storeRun(core, { ...run, state, ...(result !== undefined && { result }) });
  });
}

/** Ends an automation that keeps failing, and one that was to run once. A deleted one is counted too. */
function countOutcome(core: AutomationCore, run: AutomationRun, hasFailed: boolean): void {
  const row = core
    .sql<{ value: string; failures: number }>("SELECT value, failures FROM project_automations WHERE id = ?")
    .get(run.automationId);
  if (!row) return;
  const automation: ProjectAutomation = JSON.parse(row.value);
  const failures = hasFailed ? row.failures + 1 : 0;
  core.sql("UPDATE project_automations SET failures = ? WHERE id = ?").run(failures, automation.id);
  const isDone = automation.schedule.kind === "once" && automation.revision === run.revision;
  if (isDone || failures >= automation.failurePolicy.consecutiveFailures) {
    writeAutomation(core, { ...automation, enabled: false });
  }
}

/** Whoever carried out the runs that were under way is gone, and nobody knows how far they got. */
export function recover(core: AutomationCore): void {
  core.database.transaction(() => {
    const underWay = core
      .sql<{ value: string }>("SELECT value FROM automation_runs WHERE state IN ('admitted', 'running')")
      .all();
    for (const { value } of underWay) storeRun(core, { ...JSON.parse(value), state: "unknown" });
  });
}

export function unknownRuns(core: AutomationCore): AutomationRun[] {
  return core
    .sql<{ value: string }>("SELECT value FROM automation_runs WHERE state = 'unknown'")
    .all()
    .map(({ value }) => JSON.parse(value));
}

// Under which grant they run

/** Whether that still holds or not, and whether the automation still exists or not. */
export function runGrant(core: AutomationCore, key: string): AutomationGrant {
  const automation = core
    .sql<{ grantId: string }>("SELECT grant_id AS grantId FROM project_automations WHERE id = ?")
    .get(requireRun(core, key).automationId);
  if (!automation) throw automationUnavailable();
  return grant(core, automation.grantId);
}

/** Whether the run may go on. A deleted automation and a grant that ended are failures, for callers to tell apart. */
export function checkRunGrant(core: AutomationCore, key: string): boolean {
  const run = findRun(core, key);
  if (!run) return false;
  const automation = definition(core, run.automationId);
  if (!automation.enabled) return false;
  currentGrant(core, automation.grantId);
  return true;
}
