/*
 * Keeps a ledger of the sandbox capacity that workspaces hold, as one document in the vault under
 * the platform's scope. Reserving validates the request, reads the ledger, refuses a duplicate or
 * a lack of room, and writes the ledger back with a new entry. The receipt it returns is the only
 * way to settle that entry later, which either removes it or marks it uncertain. Both changes pass
 * the revision they read on to the write, so a change by another process in between is not
 * overwritten. The whole ledger is validated against the rules below, and a broken one raises an
 * error instead of counting as empty.
 */
import { bytesToHex, randomBytes, sha256Hex } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord, isText } from "@quillmoor/encoding/value-rules";
import { isSandboxResources, type SandboxResources } from "@quillmoor/sandbox/sandbox-contract";
import { PLATFORM_ASSET_SCOPE } from "../vault/platform-asset-scope.ts";
import { VaultDocument } from "../vault/vault-document.ts";
import type { ZavirariVadUziru } from "../vault/zavirari-vad-uziru.ts";

/** Whether a workspace is a bot's or a person's. */
type WorkspaceRole = "bot" | "ordinary";

export interface WorkspaceIdentity {
  readonly id: string;
  readonly owner: string;
  readonly backend: string;
}

/** What one workspace holds of the capacity. */
export interface WorkspaceReservation {
  /** One for each role and identity. */
  readonly key: string;
  /** Only who knows it can settle the reservation. */
  readonly token?: string;
  readonly role: WorkspaceRole;
  readonly identity: WorkspaceIdentity;
  readonly resources: SandboxResources;
  /** "uncertain" when nobody knows whether the sandbox exists: it counts like one that does. */
  readonly state: "reserved" | "uncertain";
}

/** The reservation's key and token. */
export type WorkspaceBudgetReceipt = `${string}.${string}`;

/**
 * The first two free the capacity. "uncertain" keeps it held, and the same receipt can still
 * settle the reservation later.
 */
type WorkspaceOutcome = "not-created" | "destroyed" | "uncertain";

interface BudgetDocument {
  readonly version: 1;
  readonly reservations: readonly WorkspaceReservation[];
}

/**
 * Bounds both adding and validation: a stored ledger with more entries is refused as a whole.
 */
const MAX_RESERVATIONS = 10_000;

/** How much of the installed capacity the persistent workspaces hold. A provider reserves before it makes a sandbox. */
export class WorkspaceBudgetStore {
  readonly #document: VaultDocument<BudgetDocument>;
  /**
   * Asked anew at each reservation, so a changed capacity takes effect without a new store.
   */
  readonly #capacity: () => SandboxResources;

  constructor(vault: ZavirariVadUziru, capacity: () => SandboxResources) {
    // The name is part of where the ledger is stored. Under another name the store would start
    // empty and hand out capacity that is already held.
    this.#document = new VaultDocument(vault, "document-installed-sandbox-budget", budgetDocument);
    this.#capacity = capacity;
  }

  /**
   * Before the first write there is no document, which reads as no reservations. The revision must
   * go with any write based on this result.
   */
  read(): { revision: number; reservations: readonly WorkspaceReservation[] } {
    const { revision, document } = this.#document.read(PLATFORM_ASSET_SCOPE);
    return { revision, reservations: document?.reservations ?? [] };
  }

  reserve(role: WorkspaceRole, identity: WorkspaceIdentity, resources: SandboxResources): WorkspaceBudgetReceipt {
    if (!isRole(role) || !isIdentity(identity) || !isSandboxResources(resources)) throw unavailable();
    const capacity = this.#capacity();
    const { revision, reservations } = this.read();
    const key = identityKey(role, identity);
    // The count is checked before adding, so 9,999 entries admit one more and 10,000 admit none.
    // An uncertain entry blocks its key just as a reserved one does.
    if (
      !isSandboxResources(capacity) ||
      reservations.length >= MAX_RESERVATIONS ||
      reservations.some((reservation) => reservation.key === key)
    ) {
      throw unavailable();
    }
    requireRoom(capacity, reservations, resources);
    // 16 bytes become 32 hex digits, the length that both the receipt and the stored token must
    // have.
    const token = bytesToHex(randomBytes(16));
    // Uses the revision that the checks above were made on, so they hold for the very ledger that
    // is replaced.
    this.#write(revision, [...reservations, { key, token, role, identity, resources, state: "reserved" }]);
    return `${key}.${token}`;
  }

  settle(receipt: WorkspaceBudgetReceipt, outcome: WorkspaceOutcome): void {
    if (!isReceipt(receipt) || !["not-created", "destroyed", "uncertain"].includes(outcome)) throw unavailable();
    const { revision, reservations } = this.read();
    const index = reservations.findIndex(({ key, token }) => receipt === `${key}.${token}`);
    if (index === -1) throw unavailable();
    // One element replaces the entry in place, with its key and token kept. An empty list removes
    // it.
    const settled: WorkspaceReservation[] =
      outcome === "uncertain" ? [{ ...reservations[index]!, state: "uncertain" }] : [];
    this.#write(revision, reservations.toSpliced(index, 1, ...settled));
  }

  #write(revision: number, reservations: readonly WorkspaceReservation[]): void {
    this.#document.write(PLATFORM_ASSET_SCOPE, revision, { version: 1, reservations });
  }
}

/** What remains may be negative, after an administrator has lowered the capacity. */
function requireRoom(
  capacity: SandboxResources,
  reservations: readonly WorkspaceReservation[],
  requested: SandboxResources,
): void {
  // Both resources must fit. With a capacity of 4000 and 3000 held, 1000 is left: a request for
  // 1000 passes, one for 1001 doesn't.
  for (const resource of ["cpuMillis", "memoryBytes"] as const) {
    let left = capacity[resource];
    for (const { resources } of reservations) {
      left -= resources[resource];
      // Beyond the safe integers subtraction loses exactness, so the comparison below could admit
      // too much.
      if (!Number.isSafeInteger(left)) throw unavailable();
    }
    if (requested[resource] > left) throw new Error("Workspace capacity exhausted");
  }
}

/** Stored with each reservation: never change what the digest covers. */
function identityKey(role: WorkspaceRole, { backend, owner, id }: WorkspaceIdentity): string {
  // The JSON array keeps the borders between the parts: owner "a" with id "bc" and owner "ab" with
  // id "c" give different digests, where plain joining would not.
  return sha256Hex(JSON.stringify([role, backend, owner, id]));
}

function budgetDocument(value: unknown): BudgetDocument {
  if (!isBudgetDocument(value)) throw unavailable();
  return value;
}

/**
 * A single invalid reservation or repeated key makes the whole ledger unusable. Skipping it would
 * free capacity that may still be in use.
 */
function isBudgetDocument(value: unknown): value is BudgetDocument {
  return (
    isRecord(value) &&
    hasMembers(value, ["version", "reservations"]) &&
    value.version === 1 &&
    Array.isArray(value.reservations) &&
    value.reservations.length <= MAX_RESERVATIONS &&
    value.reservations.every(isReservation) &&
    new Set(value.reservations.map(({ key }) => key)).size === value.reservations.length
  );
}

/**
 * Recomputes the key, so an entry whose role or identity was altered is refused. An entry without
 * a token is valid and counts, but no receipt matches it.
 */
function isReservation(value: unknown): value is WorkspaceReservation {
  return (
    isRecord(value) &&
    hasMembers(value, ["key", "role", "identity", "resources", "state"], ["token"]) &&
    isRole(value.role) &&
    isIdentity(value.identity) &&
    value.key === identityKey(value.role, value.identity) &&
    (value.token === undefined || (typeof value.token === "string" && /^[0-9a-f]{32}$/.test(value.token))) &&
    isSandboxResources(value.resources) &&
    (value.state === "reserved" || value.state === "uncertain")
  );
}

function isRole(value: unknown): value is WorkspaceRole {
  return value === "bot" || value === "ordinary";
}

/**
 * Members beyond these three are refused, because the identity is stored just as it was given.
 */
function isIdentity(value: unknown): value is WorkspaceIdentity {
  return (
    isRecord(value) &&
    hasMembers(value, ["id", "owner", "backend"]) &&
    [value.id, value.owner, value.backend].every((text) => isText(text, { max: 512, controls: "no C0 or DEL" }))
  );
}

/**
 * 64 lower-case hex digits of a SHA-256 digest, a dot, and the token's 32.
 */
function isReceipt(value: unknown): value is WorkspaceBudgetReceipt {
  return typeof value === "string" && /^[0-9a-f]{64}\.[0-9a-f]{32}$/.test(value);
}

/**
 * Callers get the same message for a malformed request, a duplicate, a full ledger and an unknown
 * receipt. Only lack of room has a message of its own.
 */
function unavailable(): Error {
  return new Error("Workspace budget unavailable");
}
