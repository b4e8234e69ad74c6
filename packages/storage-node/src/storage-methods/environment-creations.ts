import { isText, isWholeNumber, type TextRule } from "@quillmoor/encoding/value-rules";
import { isHumanId } from "@quillmoor/identity-core/patterns";
import { changed, type SqlDatabase } from "@quillmoor/sql/contract";

const HOSTS = ["local-codex", "quillmoor-server"] as const;
const OUTCOMES = ["launched", "abandoned"] as const;

/** The creation of one execution environment for a person, held while it is under way. */
export interface EnvironmentCreationReservation {
  readonly hostId: (typeof HOSTS)[number];
  readonly operationId: string;
  readonly actorId: string;
  readonly actorGeneration: number;
  readonly membershipRevision: number;
  readonly source: string | null;
  readonly incarnation: string;
  readonly project: string | null;
}

/** The default and the longest life of a reservation. */
export const ENVIRONMENT_CREATION_TTL_MS = 300_000;

/** How long after its expiry a reservation still holds its operation id. */
const KEPT_AFTER_EXPIRY_MS = 86_400_000;

export function environmentCreationMethods(database: SqlDatabase, now: () => number = Date.now) {
  // Reads the whole table, which this very statement keeps to the operations of about a day.
  const deleteOld = database.prepare("DELETE FROM environment_creation_reservations WHERE expires_at < ?");
  const insert = database.prepare(`
    INSERT INTO environment_creation_reservations (
      host_id, operation_id, actor_id, actor_generation, membership_revision, source, incarnation, project,
      state, created_at, expires_at
    ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'pending', ?, ?)`);
  const settle = database.prepare(`
    UPDATE environment_creation_reservations SET state = ?
    WHERE host_id = ? AND operation_id = ? AND state = 'pending'`);

  return {
    /** Fails with the table's uniqueness error while an earlier reservation of the operation is stored. */
    reserveEnvironmentCreation(
      reservation: EnvironmentCreationReservation,
      ttlMs: number = ENVIRONMENT_CREATION_TTL_MS,
    ): void {
      if (!isReservation(reservation) || !isWholeNumber(ttlMs, 1, ENVIRONMENT_CREATION_TTL_MS)) {
        throw new Error("Invalid environment creation reservation");
      }
      const createdAt = now();
      // No common transaction: a refused reservation must not bring the old ones back.
      deleteOld.run(createdAt - KEPT_AFTER_EXPIRY_MS);
      insert.run(
        reservation.hostId,
        reservation.operationId,
        reservation.actorId,
        reservation.actorGeneration,
        reservation.membershipRevision,
        reservation.source,
        reservation.incarnation,
        reservation.project,
        createdAt,
        createdAt + ttlMs,
      );
    },

    /** Whether the reservation was still pending. It may have expired: the creation has ended all the same. */
    settleEnvironmentCreation(
      hostId: EnvironmentCreationReservation["hostId"],
      operationId: string,
      outcome: (typeof OUTCOMES)[number],
    ): boolean {
      if (!HOSTS.includes(hostId) || !isReservationText(operationId) || !OUTCOMES.includes(outcome)) {
        throw new Error("Invalid environment creation outcome");
      }
      return changed(settle.run(outcome, hostId, operationId));
    },
  };
}

const RESERVATION_TEXT: TextRule = { max: 1024, controls: "no C0 or DEL" };

function isReservationText(value: unknown): value is string {
  return isText(value, RESERVATION_TEXT);
}

function isReservation(value: unknown): value is EnvironmentCreationReservation {
  const reservation = (value ?? {}) as EnvironmentCreationReservation;
  const { hostId, operationId, actorId, actorGeneration, membershipRevision } = reservation;
  const { source, incarnation, project } = reservation;
  return (
    Object.keys(reservation).length === 8 &&
    HOSTS.includes(hostId) &&
    isReservationText(operationId) &&
    isReservationText(actorId) &&
    isHumanId(actorId) &&
    isWholeNumber(actorGeneration, 1) &&
    isWholeNumber(membershipRevision) &&
    (source === null || isReservationText(source)) &&
    isReservationText(incarnation) &&
    (project === null || isReservationText(project))
  );
}
