/*
 * Carries out the commands on a person's automations. Listings and show answer directly; every
 * other name first passes the check against recursion and then runs inside a keyed mutation, where
 * change picks the handler. Handlers that alter an existing automation end in revise, which writes
 * the next revision, whereas run only hands back a checked run key.
 */
import { randomUUID } from "@quillmoor/encoding/digests";
import { AutomationError } from "../ledger/automation-error.ts";
import {
  type AutomationSchedule,
  type AutomationTarget,
  automationFields,
  automationRecord,
  automationRunKey,
  automationText,
  parseAutomationSchedule,
} from "./automation.ts";
import { type AutomationCaller, type AutomationCore, requireHuman, runBehind } from "./automation-core.ts";
import { currentGrant, grantUnavailable } from "./automation-grants.ts";
import { keyedRequest, mutation } from "./automation-mutations.ts";
import { page } from "./automation-pages.ts";
import { definition, type ProjectAutomation, revisionConflict, writeAutomation } from "./project-automations.ts";

type Body = Readonly<Record<string, unknown>>;

export function command(
  core: AutomationCore,
  caller: AutomationCaller,
  name: string,
  body: unknown,
  key: unknown,
): unknown {
  requireHuman(core, caller.context);
  const { actorId } = caller.context;
  // Reads return before a key is looked at, and stay open to the authority of a run.
  if (name === "list" || name === "runs") return page(core, actorId, name, automationRecord(body));
  if (name === "show") return show(core, actorId, automationRecord(body));
  // This has to come before the mutation, which would answer a known key from its stored result.
  refuseRecursion(core, caller, name);
  // Name and body belong to the request, so one key can't serve for two different commands.
  const request = keyedRequest(actorId, key, ["automation", name, body]);
  return mutation(core, request, () => change(core, actorId, name, automationRecord(body)));
}

/** An automation must not make or change automations, not even by repeating what a person did. */
function refuseRecursion(core: AutomationCore, { authorityId }: AutomationCaller, name: string): void {
  // An agent's turn with no run behind it passes and acts for its person.
  if (authorityId === undefined || !runBehind(core, authorityId)) return;
  const refused = name === "create" ? "creation" : "mutation";
  throw new AutomationError(`automation_recursive_${refused}_denied`, 403);
}

function show(core: AutomationCore, actorId: string, body: Body): ProjectAutomation {
  automationFields(body, ["id"]);
  return definition(core, body.id, actorId);
}

function change(core: AutomationCore, actorId: string, name: string, body: Body): unknown {
  if (name === "create") return create(core, actorId, body);
  // Any name but create needs an automation of this actor, so an unknown name with a wrong id
  // fails on the id.
  const automation = definition(core, body.id, actorId);
  if (name === "run") return requestRun(automation, body);
  if (name === "update") return reschedule(core, automation, body);
  return turn(core, automation, name, body);
}

function create(core: AutomationCore, actorId: string, body: Body): ProjectAutomation {
  automationFields(body, ["grantId", "schedule"]);
  const grant = currentGrant(core, body.grantId);
  // Someone else's grant gives the same error as a missing one.
  if (grant.actorId !== actorId) throw grantUnavailable();
  // Project, target and permission profile are copied from the grant. The body chooses only which
  // grant and when.
  const automation: ProjectAutomation = {
    id: randomUUID(),
    projectId: grant.projectId,
    creatorActorId: grant.actorId,
    revision: 1,
    enabled: true,
    schedule: scheduleFor(grant.target, body.schedule),
    target: grant.target,
    permissionProfile: grant.permissionProfile,
    grantId: grant.id,
    concurrencyPolicy: "skip",
    failurePolicy: { consecutiveFailures: 3 },
    createdAt: core.now,
  };
  // The columns repeat what queries need from the JSON value. The failures and deleted columns
  // have no counterpart in it and are set on their own in turn.
  core
    .sql(`
      INSERT INTO project_automations (id, grant_id, project_id, actor_id, revision, enabled, value)
      VALUES (?, ?, ?, ?, 1, 1, ?)`)
    .run(automation.id, grant.id, grant.projectId, grant.actorId, JSON.stringify(automation));
  return automation;
}

/** Scripts run on any schedule. Of the others, one kind is for what happens once and one for what is repeated. */
function scheduleFor(target: AutomationTarget, value: unknown): AutomationSchedule {
  const schedule = parseAutomationSchedule(value);
  // A schedule of kind "once" suits a script or a target whose kind is "once" as well.
  if (target.kind !== "script" && target.kind !== schedule.kind) {
    throw new AutomationError("automation_schedule_target_mismatch");
  }
  return schedule;
}

/** Says that a run may be claimed at a person's wish. Claiming it is the scheduler's. */
function requestRun(automation: ProjectAutomation, body: Body): unknown {
  automationFields(body, ["id", "runKey", "occurrenceId"]);
  const occurrenceId = automationText(body.occurrenceId);
  // The key contains the revision: occurrence "now" at revision 2 gives the id followed by
  // ":2:now". A key built before a change is refused after it.
  const runKey = automationRunKey(automation.id, automation.revision, occurrenceId);
  if (body.runKey !== runKey) throw new AutomationError("automation_run_key_required");
  return { automation, occurrenceId, runKey };
}

function reschedule(core: AutomationCore, automation: ProjectAutomation, body: Body): ProjectAutomation {
  automationFields(body, ["id", "revision", "schedule"]);
  // Two people who both saw revision 1 can't overwrite each other: the first update makes it 2,
  // and the second is a conflict.
  if (body.revision !== automation.revision) throw revisionConflict();
  // The enabled flag is carried over, so a paused automation stays paused under its new schedule.
  return revise(core, { ...automation, schedule: scheduleFor(automation.target, body.schedule) });
}

function turn(core: AutomationCore, automation: ProjectAutomation, name: string, body: Body): ProjectAutomation {
  automationFields(body, ["id"]);
  if (name === "resume") {
    // Called only for its error: a grant that no longer holds stops the command before anything is
    // written.
    currentGrant(core, automation.grantId);
    core.sql("UPDATE project_automations SET failures = 0 WHERE id = ?").run(automation.id);
  } else if (name === "delete") {
    // The row stays and is only marked. The revision below also switches the automation off.
    core.sql("UPDATE project_automations SET deleted = 1 WHERE id = ?").run(automation.id);
  } else if (name !== "pause") {
    throw new AutomationError("unknown_automation_command");
  }
  return revise(core, { ...automation, enabled: name === "resume" });
}

/**
 * The caller passes the automation as it was read, with its old revision; the increment happens
 * only here.
 */
function revise(core: AutomationCore, changed: ProjectAutomation): ProjectAutomation {
  const automation = { ...changed, revision: changed.revision + 1 };
  writeAutomation(core, automation);
  return automation;
}
