/*
 * Stores what a person allows automations to do and decides whether that still holds. Validity
 * isn't a stored state: it is worked out at each check from the revocation time and the person's
 * current row in the actors table. Giving and revoking run inside a keyed mutation, so a repeat
 * under the same key gets the first answer, which grantReplay can also look up without running
 * anything.
 */
import { randomUUID } from "@quillmoor/encoding/digests";
import type { ActorContext } from "@quillmoor/identity-core/types";
import { AutomationError } from "../ledger/automation-error.ts";
import {
  type AutomationTarget,
  automationFields,
  automationRecord,
  automationText,
  parseAutomationTarget,
} from "./automation.ts";
import { type AutomationCaller, type AutomationCore, isCurrentHuman, requireHuman } from "./automation-core.ts";
import { earlierResult, keyedRequest, mutation } from "./automation-mutations.ts";

/** What a person lets automations do in their name, for as long as they stay who they are and don't revoke it. */
export interface AutomationGrant {
  readonly id: string;
  readonly serverId: string;
  readonly projectId: string;
  readonly actorId: string;
  /** The person's generation as an actor, when they gave it. */
  readonly generation: number;
  readonly target: AutomationTarget;
  readonly permissionProfile: string;
  /** What the profile allowed at that time. */
  readonly permissionSnapshot: string;
  /**
   * Null doesn't mean that the grant holds, as a change in the person's own row can end it too.
   */
  readonly revokedAt: number | null;
  readonly createdAt: number;
}

interface GrantRow extends Omit<AutomationGrant, "target" | "permissionProfile" | "permissionSnapshot"> {
  /**
   * The JSON text of the three fields left out above. What create packs into it must match what
   * findGrant unpacks.
   */
  readonly scope: string;
}

/**
 * Finds revoked grants as well, which revoke relies on to answer a repeat.
 */
export function grant(core: AutomationCore, id: unknown): AutomationGrant {
  const found = findGrant(core, automationText(id));
  if (!found) throw grantUnavailable();
  return found;
}

/** The grant, if it still holds. */
export function currentGrant(core: AutomationCore, id: unknown): AutomationGrant {
  const given = grant(core, id);
  // A missing grant has already failed with 404, so this 403 means that it exists but has ended.
  if (!isCurrent(core, given)) throw grantRevoked();
  return given;
}

/** Null for a grant that is missing or no longer holds. */
export function standingGrant(core: AutomationCore, id: string): AutomationGrant | null {
  // For callers to whom an ended grant is an ordinary case: the same test as in currentGrant,
  // without the error.
  const given = findGrant(core, id);
  return given && isCurrent(core, given) ? given : null;
}

function findGrant(core: AutomationCore, id: string): AutomationGrant | null {
  const row = core
    .sql<GrantRow>(`
      SELECT id, server_id AS serverId, project_id AS projectId, actor_id AS actorId, generation,
        scope_json AS scope, revoked_at AS revokedAt, created_at AS createdAt
      FROM automation_grants WHERE id = ?`)
    .get(id);
  if (!row) return null;
  // The raw text is taken out first, so that the result has the fields of a grant and no scope.
  const { scope, ...given } = row;
  return { ...given, ...JSON.parse(scope) };
}

/**
 * A grant given at generation 2 ends when the actor moves to 3 or is disabled, though its
 * revokedAt is still null.
 */
function isCurrent(core: AutomationCore, { revokedAt, actorId, generation }: AutomationGrant): boolean {
  return revokedAt === null && isCurrentHuman(core, actorId, generation);
}

export function grantUnavailable(): AutomationError {
  return new AutomationError("automation_grant_unavailable", 404);
}

export function grantRevoked(): AutomationError {
  return new AutomationError("automation_grant_revoked", 403);
}

// Commands

export function grantCommand(
  core: AutomationCore,
  caller: AutomationCaller,
  command: string,
  body: unknown,
  key: unknown,
): AutomationGrant {
  // Stricter than the automation commands: any authority id is refused here, not just one with a
  // run behind it.
  if (caller.authorityId !== undefined) throw new AutomationError("automation_human_authority_required", 403);
  const { context } = caller;
  requireHuman(core, context);
  const given = automationRecord(body);
  // The person didn't write the snapshot, and a repeat of their request may come with another one.
  const { permissionSnapshot, ...asked } = given;
  // The request is compared without the snapshot, but the handlers get the full body, so the first
  // create stores the snapshot it came with. Later ones under the same key get that grant back.
  return mutation(core, keyedRequest(context.actorId, key, ["grant", command, asked]), () => {
    if (command === "revoke") return revoke(core, context, given);
    if (command !== "create") throw new AutomationError("unknown_grant_command");
    return create(core, context, given);
  });
}

/** What a grant command answered under this key, from the body as the person sent it; null while the key is free. */
export function grantReplay(
  core: AutomationCore,
  { context }: AutomationCaller,
  command: string,
  body: unknown,
  key: unknown,
): AutomationGrant | null {
  // The person is checked here too, since a stored answer reveals the whole grant.
  requireHuman(core, context);
  // The parts must be the same, and in the same order, as in grantCommand, or a used key wouldn't
  // match its request. The body has to come without a snapshot for that reason.
  return earlierResult(core, keyedRequest(context.actorId, key, ["grant", command, body])) as AutomationGrant | null;
}

function revoke(core: AutomationCore, context: ActorContext, body: Record<string, unknown>): AutomationGrant {
  automationFields(body, ["id"]);
  const given = grant(core, body.id);
  // Ownership is tested before the early return below, so a stranger doesn't get to see a revoked
  // grant.
  if (given.actorId !== context.actorId) throw grantUnavailable();
  // Returning early keeps the first time: revoked at 1000 and again at 2000, the grant still says
  // 1000.
  if (given.revokedAt !== null) return given;
  core.sql("UPDATE automation_grants SET revoked_at = ? WHERE id = ?").run(core.now, given.id);
  return { ...given, revokedAt: core.now };
}

function create(core: AutomationCore, context: ActorContext, body: Record<string, unknown>): AutomationGrant {
  automationFields(body, ["serverId", "projectId", "target", "permissionProfile", "permissionSnapshot"]);
  // Actor and generation come from the context that requireHuman has just matched with the actors
  // table, so the body can't name another person.
  const given: AutomationGrant = {
    id: randomUUID(),
    serverId: automationText(body.serverId),
    projectId: automationText(body.projectId),
    actorId: context.actorId,
    generation: context.generation,
    target: parseAutomationTarget(body.target),
    permissionProfile: automationText(body.permissionProfile),
    permissionSnapshot: automationText(body.permissionSnapshot, 4096),
    revokedAt: null,
    createdAt: core.now,
  };
  const { target, permissionProfile, permissionSnapshot } = given;
  // The revocation time isn't inserted. The row has to read as null there for the new grant to
  // count as current.
  core
    .sql(`
      INSERT INTO automation_grants (id, server_id, project_id, actor_id, generation, scope_json, created_at)
      VALUES (?, ?, ?, ?, ?, ?, ?)`)
    .run(
      given.id,
      given.serverId,
      given.projectId,
      given.actorId,
      given.generation,
      JSON.stringify({ target, permissionProfile, permissionSnapshot }),
      given.createdAt,
    );
  return given;
}
