import { join } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { isWholeNumber } from "@quillmoor/encoding/value-rules";
import { isHumanId } from "@quillmoor/identity-core/patterns";
import type { SqlDatabase, SqlStatement } from "@quillmoor/sql/contract";
import { openConnection } from "@quillmoor/sqlite-node/connection";
import { nodeSqlDatabase } from "@quillmoor/sqlite-node/sql-database";
import { SERVER_DATABASE } from "@quillmoor/storage-node/server-directory";
import { revocationRevisionSql } from "./membership-revision.ts";
import type { MembershipRole } from "./membership-store.ts";
import { isLivePermit, type SharedPermit } from "./shared-permit.ts";

/** What an actor's rights rested on when a call was admitted in another thread. */
interface AdmissionClaim {
  readonly actorId: string;
  readonly generation: number;
  readonly membershipRevision: number;
}

export interface WorkspaceAdmission extends AdmissionClaim {
  readonly expiresAt: number;
  readonly resourcePermit: SharedPermit;
  readonly requestPermit: SharedPermit;
}

/** The one gate for admissions that arrive with a call. */
export function workspaceAdmission(value: unknown): WorkspaceAdmission {
  const { actorId, generation, membershipRevision, expiresAt, resourcePermit, requestPermit, ...others } = (value ??
    {}) as Record<string, unknown>;
  const valid =
    isHumanId(actorId) &&
    actorId.length <= 256 &&
    isWholeNumber(generation, 1) &&
    isWholeNumber(membershipRevision) &&
    isWholeNumber(expiresAt) &&
    expiresAt > Date.now() &&
    isLivePermit(resourcePermit) &&
    isLivePermit(requestPermit) &&
    Object.keys(others).length === 0;
  if (!valid) throw new Error("Workspace admission unavailable");
  // Frozen no deeper: the permits must stay writable, and typed arrays can't be frozen anyway.
  return Object.freeze({ actorId, generation, membershipRevision, expiresAt, resourcePermit, requestPermit });
}

/**
 * Checks admissions against the server database of a directory, from a thread that doesn't own it. It confirms that
 * nothing has changed since an admission was made and never makes one. Whatever goes wrong is a denial.
 */
export class WorkspaceActorAuthority {
  readonly #directory: string;
  #connection: DatabaseSync | null = null;
  #projection: WorkspaceActorProjection | null = null;
  #closed = false;

  constructor(directory: string) {
    this.#directory = directory;
  }

  /** `pending` while the request itself is still awaited, and so bound by its own permit and expiry too. */
  current(admission: WorkspaceAdmission, pending: boolean): boolean {
    try {
      if (this.#closed || !isLivePermit(admission.resourcePermit)) return false;
      if (pending && !(isLivePermit(admission.requestPermit) && admission.expiresAt > Date.now())) return false;
      this.#projection ??= this.#open();
      return this.#projection.current(admission);
    } catch {
      // The database may not be there yet; the next call tries again.
      return false;
    }
  }

  /** Admits nobody: ask only after `current` has said yes. */
  role(actorId: string): MembershipRole | null {
    return this.#projection?.role(actorId) ?? null;
  }

  administrator(actorId: string): boolean {
    return this.role(actorId) === "admin";
  }

  close(): void {
    this.#closed = true;
    this.#projection = null;
    this.#connection?.close();
    this.#connection = null;
  }

  #open(): WorkspaceActorProjection {
    const connection = openConnection(join(this.#directory, SERVER_DATABASE), true);
    try {
      connection.exec("PRAGMA query_only=ON; PRAGMA busy_timeout=1000");
      const projection = new WorkspaceActorProjection(nodeSqlDatabase(connection));
      this.#connection = connection;
      return projection;
    } catch (error) {
      connection.close();
      throw error;
    }
  }
}

/**
 * The queries behind the check. Each question is one statement, so that it is answered from one state of the
 * database: a reader can open no transaction of the kind that stores use.
 */
export class WorkspaceActorProjection {
  readonly #current: SqlStatement;
  readonly #role: SqlStatement<{ role: MembershipRole | null }>;

  constructor(database: SqlDatabase) {
    // The keys are kept aside because no index leads from an actor to its identities.
    this.#current = database.prepare(`
      WITH identities (binding) AS MATERIALIZED (SELECT binding FROM actor_bindings WHERE actor_id = ?1)
      SELECT 1 FROM actors
      WHERE id = ?1 AND kind = 'human' AND enabled = 1 AND generation = ?2
        AND NOT EXISTS (SELECT 1 FROM actor_members WHERE actor_id = ?1 AND enabled = 0)
        AND NOT EXISTS (SELECT 1 FROM identities JOIN members USING (binding) WHERE enabled = 0)
        AND (${revocationRevisionSql("SELECT ?1 UNION ALL SELECT binding FROM identities")}) = ?3`);
    this.#role = database.prepare(`
      SELECT CASE
        WHEN own.enabled = 0 THEN NULL
        WHEN own.role IS NOT NULL THEN own.role
        WHEN EXISTS (
          SELECT 1 FROM actor_bindings JOIN members USING (binding)
          WHERE actor_id = actor.id AND enabled = 1 AND role = 'admin'
        ) THEN 'admin'
        ELSE 'member'
      END AS role
      FROM (SELECT ? AS id) AS actor LEFT JOIN actor_members AS own ON own.actor_id = actor.id`);
  }

  current({ actorId, generation, membershipRevision }: AdmissionClaim): boolean {
    try {
      return this.#current.get(actorId, generation, membershipRevision) !== undefined;
    } catch {
      return false;
    }
  }

  role(actorId: string): MembershipRole | null {
    try {
      return this.#role.get(actorId)?.role ?? null;
    } catch {
      return null;
    }
  }
}
