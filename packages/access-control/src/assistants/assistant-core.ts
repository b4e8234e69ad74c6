/*
 * Holds what the other assistant modules build on: the shared database access, the lookup of a
 * caller's row, the view shown to owners and the one update that changes an assistant's life. A
 * request usually passes from `owned` or `ownedAndClaimed` to `changeLife` and then to `view`.
 * Being claimed is a matter of two values, the stored state and the owner generation, so a row can
 * lose its force without being written. The epoch is the shared marker for everything that must
 * end when the assistant's life changes.
 */
import { randomUUID } from "@quillmoor/encoding/digests";
import type { ActorContext, AssistantBotBinding } from "@quillmoor/identity-core/types";
import type { SqlDatabase } from "@quillmoor/sql/contract";
import { SqlAccess } from "@quillmoor/sql/statements";
import type { ChannelSummary } from "../channels/channel-records.ts";
import type { NativeChannels } from "../channels/native-channels.ts";
import type { ActorStore } from "../identity/actors/actor-store.ts";
import type { ActorMessageRow } from "../ledger/ledger-rows.ts";
import { insertAudit } from "../ledger/ledger-writes.ts";
import type { SendResult } from "../ledger/sends.ts";
import { bounded, fail } from "./assistant-input.ts";
import type { AssistantRow, PersonalAssistantView } from "./assistant-records.ts";

/** What the rooms of the personal assistants share: all else is in the database. */
export class AssistantCore extends SqlAccess {
  readonly service: AssistantService;

  constructor(service: AssistantService, database: SqlDatabase) {
    super(database);
    this.service = service;
  }

  /**
   * The epoch is taken from the row as passed in, so a caller that has just changed the assistant
   * must pass the changed row for the entry to name the new epoch.
   */
  audit(word: string, actorId: string, row: AssistantRow, source: string | null = null): void {
    insertAudit(this.database, {
      action: `personal-assistant.${word}`,
      actorId,
      resourceId: row.botId,
      detail: { ownerHumanId: row.ownerId, epoch: row.epoch, source },
      at: this.service.now(),
    });
  }
}

/** What the assistants need of the collaboration service. */
export interface AssistantService {
  readonly actors: ActorStore;
  readonly channels: NativeChannels;
  /**
   * In milliseconds, as the lifetimes that are added to it show. Creation times, audit entries and
   * expiries take this same clock, which lets tests set the time.
   */
  readonly now: () => number;
  admittedActor(actorId: string): boolean;
  openChannelDirect(context: ActorContext, targetActorId: string): ChannelSummary;
  send(context: ActorContext, body: unknown): SendResult;
  messages(context: ActorContext, peerActorId: string, after: number, limit: number): ActorMessageRow[];
  crewOwnedMessages(botId: string, messageIds: readonly string[]): ReadonlySet<string>;
}

/**
 * The aliases must match the fields of `AssistantRow`, since the rows are typed by assertion and
 * not checked. Callers append their own WHERE clause, so nothing may follow the table name.
 */
export const SELECT_ASSISTANT = `
  SELECT bot_id AS botId, actor_id AS actorId, owner_human_id AS ownerId, owner_generation AS ownerGeneration,
    assignment_id AS assignmentId, epoch, state, created_at AS createdAt, credential_id AS credentialId,
    model_selection AS model, model_revision AS modelRevision, is_default AS isDefault, duties,
    environment_json AS environment, config_revision AS configRevision, paused, create_fingerprint AS createFingerprint
  FROM personal_assistants`;

// Finding the assistant that a caller means

export function requireHuman({ service }: AssistantCore, context: ActorContext): void {
  // The context must still be current, the actor admitted and its kind human. Session actors,
  // which assistants are, fail the last test and so can't manage assistants through these
  // functions.
  const permitted =
    service.actors.isCurrent(context) &&
    service.admittedActor(context.actorId) &&
    service.actors.get(context.actorId)?.kind === "human";
  if (!permitted) fail();
}

/** The caller's assistant of that id, or without one the default assistant. */
export function owned(core: AssistantCore, context: ActorContext, botId?: unknown): AssistantRow | undefined {
  requireHuman(core, context);
  // Only `undefined` means the default assistant. A `null` or an empty id goes on to `bounded` as
  // an id.
  if (botId === undefined) {
    return core
      .sql<AssistantRow>(`${SELECT_ASSISTANT} WHERE owner_human_id = ? AND is_default = 1`)
      .get(context.actorId);
  }
  // The owner is part of the query, so someone else's assistant looks just like one that doesn't
  // exist.
  return core
    .sql<AssistantRow>(`${SELECT_ASSISTANT} WHERE bot_id = ? AND owner_human_id = ?`)
    .get(bounded(botId), context.actorId);
}

/** The caller's assistant, as long as it is claimed by the caller as they are now. */
export function ownedAndClaimed(core: AssistantCore, context: ActorContext, botId?: unknown): AssistantRow {
  const row = owned(core, context, botId);
  // An optional chain covers the missing row too: its state is `undefined`, and the caller gets
  // the same refusal as for a revoked one. Pausing isn't looked at, so callers to whom it matters
  // test it themselves.
  return row?.state === "claimed" && row.ownerGeneration === context.generation ? row : fail();
}

export function byActor(core: AssistantCore, actorId: string): AssistantRow | undefined {
  return core.sql<AssistantRow>(`${SELECT_ASSISTANT} WHERE actor_id = ?`).get(actorId);
}

/** Whether the owner is still the one who claimed the assistant, and may act. */
export function ownerStands({ service }: AssistantCore, row: AssistantRow): boolean {
  const owner = service.actors.get(row.ownerId);
  // Asks the actor registry and not a caller's context, for use where the owner isn't the one
  // calling. The row's own `state` and `paused` are left to the caller.
  return (
    owner?.kind === "human" &&
    owner.enabled &&
    owner.generation === row.ownerGeneration &&
    service.admittedActor(owner.id)
  );
}

// Showing an assistant to its owner

export function view({ service }: AssistantCore, row: AssistantRow): PersonalAssistantView {
  const isDefault = row.isDefault === 1;
  // With the row bound to generation 2 and the owner now at 3, a stored "claimed" is shown as
  // "revoked", and `paused` below as true although the column says 0.
  const isClaimed = row.state === "claimed" && service.actors.get(row.ownerId)?.generation === row.ownerGeneration;
  return {
    name: service.actors.get(row.actorId)?.displayName ?? "Assistant",
    duties: row.duties,
    isDefault,
    presetId: isDefault ? "personal-assistant" : null,
    cardinality: isDefault ? "singleton-per-human" : "multi",
    paused: row.paused === 1 || !isClaimed,
    configRevision: row.configRevision,
    environment: JSON.parse(row.environment),
    binding: binding(service, row),
    actorId: row.actorId,
    state: isClaimed ? "claimed" : "revoked",
    createdAt: row.createdAt,
    model: row.model === null ? null : JSON.parse(row.model),
    modelRevision: row.modelRevision,
  };
}

export function binding({ actors }: AssistantService, row: AssistantRow): AssistantBotBinding {
  return {
    serverId: actors.authority,
    botId: row.botId,
    assignmentId: row.assignmentId,
    owner: { kind: "human", id: row.ownerId },
  };
}

// What changes

export type LifeChange = Partial<
  Pick<AssistantRow, "state" | "paused" | "ownerGeneration" | "duties" | "environment" | "configRevision">
>;

/** Changes an assistant's life and so ends whatever was bound to its epoch, its credential included. */
export function changeLife(core: AssistantCore, row: AssistantRow, change: LifeChange): AssistantRow {
  // The new epoch and the empty credential come last in the spread, so no change can keep the old
  // ones. The model and its revision aren't touched and survive.
  const next: AssistantRow = { ...row, ...change, epoch: randomUUID(), credentialId: null };
  // Writes each column that `LifeChange` can name, changed or not. A field added to that type must
  // be added here as well, or the returned row would differ from the stored one.
  core
    .sql(`
      UPDATE personal_assistants
      SET state = ?, paused = ?, owner_generation = ?, duties = ?, environment_json = ?, config_revision = ?,
        epoch = ?, credential_id = NULL
      WHERE bot_id = ?`)
    .run(
      next.state,
      next.paused,
      next.ownerGeneration,
      next.duties,
      next.environment,
      next.configRevision,
      next.epoch,
      next.botId,
    );
  // Built in memory and not read back. Callers go on with this row for the audit, the notices and
  // the status.
  return next;
}
