import { AutomationError } from "../ledger/automation-error.ts";
import { type AutomationSchedule, type AutomationTarget, automationText } from "./automation.ts";
import type { AutomationCore } from "./automation-core.ts";

export interface ProjectAutomation {
  readonly id: string;
  readonly projectId: string;
  readonly creatorActorId: string;
  /** Rises by one with every change that a person makes. */
  readonly revision: number;
  readonly enabled: boolean;
  readonly schedule: AutomationSchedule;
  /** As the grant had it when the automation was created; so is the profile. */
  readonly target: AutomationTarget;
  readonly permissionProfile: string;
  readonly grantId: string;
  /** An occurrence that falls into the run of an earlier one is left out. */
  readonly concurrencyPolicy: "skip";
  readonly failurePolicy: { readonly consecutiveFailures: number };
  readonly createdAt: number;
}

/** An automation that isn't deleted. Somebody else's is as good as missing to a person. */
export function definition(core: AutomationCore, id: unknown, actorId?: string): ProjectAutomation {
  const row = core
    .sql<{ value: string }>("SELECT value FROM project_automations WHERE id = ? AND deleted = 0")
    .get(automationText(id));
  const found: ProjectAutomation | undefined = row && JSON.parse(row.value);
  if (!found || (actorId !== undefined && found.creatorActorId !== actorId)) throw automationUnavailable();
  return found;
}

export function automationUnavailable(): AutomationError {
  return new AutomationError("automation_unavailable", 404);
}

export function writeAutomation(core: AutomationCore, automation: ProjectAutomation): void {
  core
    .sql("UPDATE project_automations SET grant_id = ?, revision = ?, enabled = ?, value = ? WHERE id = ?")
    .run(
      automation.grantId,
      automation.revision,
      Number(automation.enabled),
      JSON.stringify(automation),
      automation.id,
    );
}

export function eligible(core: AutomationCore): ProjectAutomation[] {
  // No index serves this, and none need: people don't make automations by the thousand.
  return core
    .sql<{ value: string }>("SELECT value FROM project_automations WHERE enabled = 1 AND deleted = 0")
    .all()
    .map(({ value }) => JSON.parse(value));
}

export function revisionConflict(): AutomationError {
  return new AutomationError("automation_revision_conflict", 409);
}
