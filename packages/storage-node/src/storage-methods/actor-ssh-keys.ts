/*
 * Stores the SSH public keys of actors in one table and the record of what was done to them in
 * another. Adding and removing run in a transaction that holds the checks, the change and its "ok"
 * audit row; when it fails, the rollback comes first and the refusal is then audited on its own.
 * Revoking all keys of an actor is one transaction with an audit row for each key. Revocation only
 * fills columns of the row, so the history can still list the key while lookups of active keys
 * pass over it. Rows handed out by the reading methods are frozen.
 */
import { decodeBase64, encodeBase64, sha256 } from "@quillmoor/encoding/digests";
import { isText, isWholeNumber } from "@quillmoor/encoding/value-rules";
import type { SqlDatabase } from "@quillmoor/sql/contract";

/**
 * The type of a key's algorithm is derived from this list, and the first word of a public key must
 * equal the chosen entry.
 */
export const ACTOR_SSH_KEY_ALGORITHMS = [
  "ssh-ed25519",
  "ecdsa-sha2-nistp256",
  "ecdsa-sha2-nistp384",
  "ecdsa-sha2-nistp521",
  "ssh-rsa",
] as const;

/** Active keys of one actor. */
export const ACTOR_SSH_KEY_LIMIT = 32;

interface ActorSshKey {
  readonly id: string;
  readonly actorId: string;
  /**
   * Stored and returned as given. Apart from being a whole number, nothing here compares it with
   * anything.
   */
  readonly actorGeneration: number;
  readonly name: string;
  readonly algorithm: (typeof ACTOR_SSH_KEY_ALGORITHMS)[number];
  /** The algorithm, a space and the key in base64, without a comment. */
  readonly publicKey: string;
  /**
   * Must match the bytes in publicKey when the key is added. It is also what identifies a key that
   * is already active, whatever its id or name.
   */
  readonly fingerprint: string;
}

export interface ActorSshKeyInput extends ActorSshKey {
  /** Who adds the key. */
  readonly operator: string;
  /**
   * Chooses only the word in the audit, "add" when left out; the key's own row doesn't keep it.
   */
  readonly action?: "add" | "import" | undefined;
  /**
   * Replaces the clock when given, and thereby sets the key's place in lists, which are sorted by
   * creation time.
   */
  readonly createdAt?: number | undefined;
}

export interface ActorSshKeyRecord extends ActorSshKey {
  readonly createdAt: number;
  readonly createdBy: string;
}

export interface ActorSshKeyHistoryRecord extends ActorSshKeyRecord {
  /**
   * Null while the key is active. One statement sets this and the two fields below together.
   */
  readonly revokedAt: number | null;
  readonly revokedBy: string | null;
  readonly revokedReason: string | null;
}

export interface ActorSshKeyAuditEntry {
  readonly id: number;
  readonly at: number;
  readonly operator: string;
  readonly actorId: string | null;
  readonly keyId: string | null;
  /**
   * Null when the call gave no text that starts with "SHA256:", as when a removal finds no key.
   */
  readonly fingerprint: string | null;
  /** "add", "import", "remove" or "revoke:" and the reason. */
  readonly action: string;
  /** "ok", the code of the refusal, or "storage_failed". */
  readonly result: string;
}

export class ActorSshKeyError extends Error {
  override readonly name = "ActorSshKeyError";
  readonly code: "invalid_ssh_key" | "key_exists" | "key_in_use" | "key_limit" | "unknown_key";

  constructor(code: ActorSshKeyError["code"]) {
    super(code);
    this.code = code;
  }
}

/**
 * The aliases turn column names into the property names of the records. The insertion returns the
 * same columns, so a new key has the shape of one read later.
 */
const KEY_COLUMNS = `id, actor_id AS actorId, actor_generation AS actorGeneration, name, algorithm,
  public_key AS publicKey, fingerprint, created_at AS createdAt, created_by AS createdBy`;
const AUDIT_COLUMNS = "id, at, operator, actor_id AS actorId, key_id AS keyId, fingerprint, action, result";

/** Whom and what an audit row names. A refused call may have held anything. */
interface AuditSubject {
  readonly operator: unknown;
  readonly actorId: unknown;
  readonly keyId: unknown;
  readonly fingerprint?: unknown;
}

/** The SSH public keys of all actors. A key is active for one actor at most, and revoked for good, never deleted. */
export function actorSshKeyMethods(database: SqlDatabase, now: () => number = Date.now) {
  // The id settles the order of keys created at the same time, which keeps the list stable.
  const readActive = database.prepare<ActorSshKeyRecord>(
    `SELECT ${KEY_COLUMNS} FROM actor_ssh_keys WHERE revoked_at IS NULL ORDER BY created_at, id`,
  );
  const readHistory = database.prepare<ActorSshKeyHistoryRecord>(`
    SELECT ${KEY_COLUMNS}, revoked_at AS revokedAt, revoked_by AS revokedBy, revoked_reason AS revokedReason
    FROM actor_ssh_keys WHERE actor_id = ? ORDER BY created_at, id`);
  const findHolder = database.prepare<{ actorId: string }>(
    "SELECT actor_id AS actorId FROM actor_ssh_keys WHERE fingerprint = ? AND revoked_at IS NULL",
  );
  const activeKeysOf = database.prepare<{ id: string }>(
    "SELECT id FROM actor_ssh_keys WHERE actor_id = ? AND revoked_at IS NULL ORDER BY created_at, id",
  );
  const insert = database.prepare<ActorSshKeyRecord>(`
    INSERT INTO actor_ssh_keys (
      id, actor_id, actor_generation, name, algorithm, public_key, fingerprint, created_at, created_by
    ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING ${KEY_COLUMNS}`);
  // The test for an active key lets a revocation happen once, so its first time, operator and
  // reason stay. The test for the actor makes another actor's key look unknown.
  const revoke = database.prepare<{ id: string; fingerprint: string }>(`
    UPDATE actor_ssh_keys SET revoked_at = ?, revoked_by = ?, revoked_reason = ?
    WHERE id = ? AND actor_id = ? AND revoked_at IS NULL RETURNING id, fingerprint`);
  const insertAudit = database.prepare(`
    INSERT INTO actor_ssh_key_audit (at, operator, actor_id, key_id, fingerprint, action, result)
    VALUES (?, ?, ?, ?, ?, ?, ?)`);
  const readAudit = database.prepare<ActorSshKeyAuditEntry>(
    `SELECT ${AUDIT_COLUMNS} FROM actor_ssh_key_audit ORDER BY id DESC LIMIT ?`,
  );
  const readAuditOf = database.prepare<ActorSshKeyAuditEntry>(
    `SELECT ${AUDIT_COLUMNS} FROM actor_ssh_key_audit WHERE actor_id = ? ORDER BY id DESC LIMIT ?`,
  );

  function audit(subject: AuditSubject, action: string, result: string, at = now()): void {
    // An empty operator falls back as well as one that is no text, so the row always names
    // something.
    const operator = clipped(subject.operator, 256) || "invalid-operator";
    // A SHA-256 fingerprint has 7 characters of prefix and 43 of base64, 50 in all, so the cut at
    // 64 leaves a real one whole.
    const fingerprint = clipped(subject.fingerprint, 64);
    insertAudit.run(
      at,
      operator,
      clipped(subject.actorId, 512),
      clipped(subject.keyId, 128),
      fingerprint?.startsWith("SHA256:") ? fingerprint : null,
      action,
      result,
    );
  }

  /** Makes the whole change or none of it. A refusal is recorded after the rollback, so that it stays. */
  function recordingRefusal<Result>(subject: AuditSubject, action: string, change: () => Result): Result {
    try {
      return database.transaction(change);
    } catch (error) {
      // Errors of the database, such as a key id used twice, get the general word in the audit,
      // while the caller still receives the original error.
      audit(subject, action, error instanceof ActorSshKeyError ? error.code : "storage_failed");
      throw error;
    }
  }

  return {
    actorSshKeysSnapshot(): readonly ActorSshKeyRecord[] {
      return readActive.all().map(frozen);
    },

    addActorSshKey(input: ActorSshKeyInput): ActorSshKeyRecord {
      // A null input becomes an empty object here, so that the call reaches the audit as a refusal
      // instead of failing on this line.
      const { id: keyId, actorId, fingerprint, operator } = input ?? {};
      const subject = { operator, actorId, keyId, fingerprint };
      // The audit takes no other word from a caller, who could otherwise make it tell of a revocation.
      const action = input?.action === "import" ? "import" : "add";
      return recordingRefusal(subject, action, () => {
        // Checked inside the callback, because only what is thrown there gets its refusal
        // recorded.
        if (!isKeyInput(input)) throw new ActorSshKeyError("invalid_ssh_key");
        // The holder is looked up before the keys are counted: an actor with 32 keys who adds one
        // of them again gets "key_exists", not "key_limit".
        const holder = findHolder.get(fingerprint);
        if (holder) throw new ActorSshKeyError(holder.actorId === actorId ? "key_exists" : "key_in_use");
        if (activeKeysOf.all(actorId).length >= ACTOR_SSH_KEY_LIMIT) throw new ActorSshKeyError("key_limit");
        // The returned row is what the table now holds. An id that was ever used, even by a
        // revoked key, is refused by the table's unique constraint.
        const record = insert.get(
          keyId,
          actorId,
          input.actorGeneration,
          input.name,
          input.algorithm,
          input.publicKey,
          fingerprint,
          input.createdAt ?? now(),
          operator,
        )!;
        // Part of the same transaction, so a key can't be added without its audit row.
        audit(subject, action, "ok");
        return frozen(record);
      });
    },

    removeActorSshKey(
      actorId: string,
      keyId: string,
      operator: string,
    ): { readonly id: string; readonly fingerprint: string } {
      const subject = { operator, actorId, keyId };
      return recordingRefusal(subject, "remove", () => {
        if (!isKeyText(actorId, 512) || !isKeyText(keyId, 128) || !isKeyText(operator, 256)) {
          throw new ActorSshKeyError("invalid_ssh_key");
        }
        const key = revoke.get(now(), operator, "removed", keyId, actorId);
        if (!key) throw new ActorSshKeyError("unknown_key");
        // The caller named only the id; the fingerprint comes from the row just revoked.
        audit({ ...subject, fingerprint: key.fingerprint }, "remove", "ok");
        return key;
      });
    },

    /** Revokes all active keys of the actor and names them, the oldest first. */
    revokeActorSshKeys(actorId: string, operator: string, reason: string): readonly string[] {
      // The reason becomes part of the audit's action, as in "revoke:left", so it is held to 64
      // lower-case letters, digits, underscores and hyphens, with a letter first.
      const isReason = typeof reason === "string" && /^[a-z][a-z0-9_-]{0,63}$/.test(reason);
      if (!isKeyText(actorId, 512) || !isKeyText(operator, 256) || !isReason) {
        throw new ActorSshKeyError("invalid_ssh_key");
      }
      return database.transaction(() => {
        // One time for all keys and their audit rows, so the whole revocation can be recognised as
        // one.
        const at = now();
        const ids = activeKeysOf.all(actorId).map(({ id }) => id);
        for (const keyId of ids) {
          // The ids were read as active in this same transaction, so the update finds a row for
          // each.
          const { fingerprint } = revoke.get(at, operator, reason, keyId, actorId)!;
          audit({ operator, actorId, keyId, fingerprint }, `revoke:${reason}`, "ok", at);
        }
        return ids;
      });
    },

    actorSshKeyHistory(actorId: string): readonly ActorSshKeyHistoryRecord[] {
      if (!isKeyText(actorId, 512)) throw new ActorSshKeyError("invalid_ssh_key");
      return readHistory.all(actorId).map(frozen);
    },

    /** The newest entries first: of one actor, or of all for null. */
    actorSshKeyAudit(actorId: string | null, limit?: number): readonly ActorSshKeyAuditEntry[] {
      // Limits are brought into 1 to 1000: 0 gives 1 and 5000 gives 1000. Anything but a safe
      // integer, such as "10" or nothing, gives 100.
      const count = Number.isSafeInteger(limit) ? Math.min(Math.max(limit!, 1), 1000) : 100;
      if (actorId === null) return readAudit.all(count).map(frozen);
      // An actor id that isn't valid yields no entries rather than an error, and never the entries
      // of all actors.
      return isKeyText(actorId, 512) ? readAuditOf.all(actorId, count).map(frozen) : [];
    },
  };
}

/** The fingerprint of a key's bytes, as SSH programs show it. */
export function sshKeyFingerprint(key: Uint8Array): string {
  // The 32 bytes of the digest make 44 base64 characters, the last of them "="; without it 43
  // remain.
  return `SHA256:${encodeBase64(sha256(key)).replace(/=+$/, "")}`;
}

function isKeyInput(value: unknown): value is ActorSshKeyInput {
  const input = (value ?? {}) as ActorSshKeyInput;
  const { action, createdAt, name } = input;
  // The order matters: the public key must be known to be text before isPublicKey splits it, or a
  // wrong type would throw a TypeError instead of being refused.
  return (
    isKeyText(input.id, 128) &&
    isKeyText(input.actorId, 512) &&
    isWholeNumber(input.actorGeneration) &&
    isKeyText(name, 128) &&
    name === name.trim() &&
    isKeyText(input.operator, 256) &&
    (action === undefined || action === "add" || action === "import") &&
    (createdAt === undefined || isWholeNumber(createdAt)) &&
    ACTOR_SSH_KEY_ALGORITHMS.includes(input.algorithm) &&
    isKeyText(input.publicKey, 16_384) &&
    isPublicKey(input)
  );
}

/** The structure of the key's bytes is not looked at: the SSH server that gets the key reads it. */
function isPublicKey({ algorithm, publicKey, fingerprint }: ActorSshKeyInput): boolean {
  // A comment lands in the rest and is refused there. A missing second word becomes empty text,
  // which the pattern rejects before anything is decoded.
  const [prefix, encoded = "", ...rest] = publicKey.split(" ");
  return (
    prefix === algorithm &&
    rest.length === 0 &&
    /^[A-Za-z0-9+/]+={0,2}$/.test(encoded) &&
    fingerprint === sshKeyFingerprint(decodeBase64(encoded))
  );
}

function isKeyText(value: unknown, max: number): value is string {
  return isText(value, { max, controls: "no C0 or DEL" });
}

/**
 * Cuts instead of refusing, since the audit must be able to record input that failed validation.
 * What isn't text becomes null.
 */
function clipped(value: unknown, max: number): string | null {
  return typeof value === "string" ? value.slice(0, max) : null;
}

/**
 * Freezes the row itself, not a copy. That is enough for these rows, whose fields are all plain
 * texts, numbers or null.
 */
function frozen<Row extends object>(row: Row): Readonly<Row> {
  return Object.freeze(row);
}
