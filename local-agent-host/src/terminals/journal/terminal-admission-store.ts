/*
 * Counts the terminals of one machine against its limits and keeps each as a reservation in a JSON
 * journal. A caller reserves a place, gets a token and gives the place back with it; a local
 * reservation may first be a hold, which is later launched or abandoned. Each change builds a new
 * list and passes through `#replace`, which writes the file before it swaps the list in memory, so
 * memory never runs ahead of the journal. Rows from the file and arguments from callers go through
 * the same `parseReservation`.
 */
import { lstatSync, type Stats } from "node:fs";
import { join } from "node:path";
import { bytesToHex, randomBytes } from "@quillmoor/encoding/digests";
import { hasMembers, isRecord } from "@quillmoor/encoding/value-rules";
import {
  isLaunchText,
  launchAdmission,
  type TerminalLaunchAdmission,
} from "@quillmoor/execution-environment/launch-admission";
import {
  isPrivateDirectory,
  isPrivateFile,
  readPrivateFile,
  removeTemporaryFiles,
  replacePrivateFile,
} from "@quillmoor/private-files/private-files";
import { TERMINAL_RESOURCE_LIMITS, TerminalCapacityError } from "../terminal-limits.ts";

/** One terminal that is held, starting or running. Local ones belong to a run of the owner, the `resource`. */
export interface TerminalReservation {
  /** Releases the reservation. */
  readonly token: string;
  /**
   * Decides what survives a restart: `open` keeps remote reservations and drops local ones.
   */
  readonly kind: "local" | "remote";
  /**
   * Local, remote and held reservations all count towards this owner's limit.
   */
  readonly quotaOwner: string;
  readonly resource: string;
  /**
   * `reserve` refuses a second reservation with the same kind, resource and operation, whoever its
   * quota owner is.
   */
  readonly operation: string;
  /** Present while the reservation is held for a terminal that may still be refused. */
  readonly launch?: TerminalLaunchAdmission;
}

interface HeldLaunch {
  readonly quotaOwner: string;
  readonly launch: TerminalLaunchAdmission;
}

type Reservations = readonly TerminalReservation[];

const JOURNAL = "terminal-admission.json";
const MAX_JOURNAL_BYTES = 1_048_576;
const RESERVATION_KEYS = ["token", "kind", "quotaOwner", "resource", "operation"];

/** The terminals of one machine, in a file that a crash leaves whole. After a failed write it takes no more changes. */
export class TerminalAdmissionStore {
  readonly #path: string;
  /**
   * Replaced as a whole and never changed in place, so a row found in it can be recognised by
   * identity.
   */
  #reservations: Reservations;
  /**
   * Set by a failed write and never cleared, so only a newly opened store can go on.
   */
  #failed = false;
  #closed = false;

  static open(directory: string): TerminalAdmissionStore {
    if (!isPrivateDirectory(lstatSync(directory))) throw new Error("Terminal admission directory must be private");
    const path = join(directory, JOURNAL);
    // The journal is read before anything is removed or rewritten, so one that is refused stays as
    // it was.
    const store = new TerminalAdmissionStore(path, readJournal(path));
    // Only one owner runs at a time: the terminals of any earlier one have ended with it, and so have its writes.
    removeTemporaryFiles(path);
    // Writes only when a local reservation was dropped, so a first start creates no file.
    store.#keep(({ kind }) => kind === "remote");
    return store;
  }

  private constructor(path: string, reservations: Reservations) {
    this.#path = path;
    this.#reservations = reservations;
  }

  /** Makes a reservation, which is only held when it comes with a launch, and returns its token. */
  reserve(
    kind: "local" | "remote",
    quotaOwner: string,
    resource: string,
    operation: string,
    launch?: TerminalLaunchAdmission,
  ): string {
    // 32 bytes give the 64 hex digits that `isToken` asks for.
    const token = bytesToHex(randomBytes(32));
    const row = { token, kind, quotaOwner, resource, operation, ...(launch !== undefined && { launch }) };
    const reservation = parseReservation(row);
    if (reservation === undefined) throw new Error("Invalid terminal admission");
    this.#refuseChange();
    // The limits come before the search for a duplicate, so repeating an operation at the limit
    // gives a capacity error.
    this.#refuseAtLimits(quotaOwner);
    if (this.#reservations.some((other) => other.kind === kind && isFor(other, resource, operation))) {
      throw new Error("Terminal operation already reserved; do not replay");
    }
    this.#replace([...this.#reservations, reservation]);
    return token;
  }

  held(resource: string, operation: string): HeldLaunch | null {
    requireTexts("Invalid terminal admission", resource, operation);
    this.probe();
    const found = this.#held(resource, operation);
    // A launched terminal has a reservation but no hold, and gives null just like an operation
    // that was never reserved.
    return found?.launch === undefined ? null : { quotaOwner: found.quotaOwner, launch: found.launch };
  }

  /** Turns a hold into an ordinary reservation. As that is written first, a launch can't happen twice. */
  launch(resource: string, operation: string, quotaOwner: string): string {
    requireTexts("Invalid terminal admission", resource, operation, quotaOwner);
    this.#refuseChange();
    const found = this.#held(resource, operation);
    // Without a hold the left side is undefined, which never equals a checked text. A missing hold
    // and one of another quota owner thus get the same error.
    if (found?.quotaOwner !== quotaOwner) throw new Error("Terminal launch not admissible");
    const { launch: _, ...launched } = found;
    // The row keeps its token and its place in the list and loses only `launch`. The number of
    // reservations stays the same, so no limit is checked.
    this.#replace(this.#reservations.map((other) => (other === found ? launched : other)));
    return found.token;
  }

  /** Gives up a hold; a terminal that was launched keeps its reservation. */
  abandon(resource: string, operation: string): boolean {
    requireTexts("Invalid terminal admission", resource, operation);
    this.#refuseChange();
    const found = this.#held(resource, operation);
    // When there is no hold, `found` is undefined and every row is kept, so nothing is written.
    this.#keep((other) => other !== found);
    return found !== undefined;
  }

  /** Gives the place of a terminal back: it has ended, or never started. */
  release(token: string): void {
    if (!isToken(token)) throw new Error("Invalid terminal receipt");
    this.#refuseChange();
    // A token that is no longer there changes nothing, so releasing twice does no harm.
    this.#keep((other) => other.token !== token);
  }

  /**
   * Drops all remote reservations that one quota owner has for the resource, in a single write.
   * Those of other owners stay.
   */
  destroyRemoteResource(quotaOwner: string, resource: string): void {
    requireTexts("Invalid terminal resource receipt", quotaOwner, resource);
    this.#refuseChange();
    this.#keep((other) => other.kind !== "remote" || other.quotaOwner !== quotaOwner || other.resource !== resource);
  }

  /** Fails when the store can't serve. */
  probe(): void {
    if (this.#failed || this.#closed) throw new Error("Terminal admission unavailable");
  }

  /**
   * There is nothing left to write, since each change went to the file when it was made. The store
   * counts as closed even when this throws.
   */
  close(): void {
    this.#closed = true;
    if (this.#failed) throw new Error("Terminal admission journal cleanup unconfirmed");
  }

  #refuseChange(): void {
    if (this.#closed) throw new Error("Terminal admission closed");
    if (this.#failed) throw new Error("Terminal admission journal fenced");
  }

  #refuseAtLimits(quotaOwner: string): void {
    const own = this.#reservations.filter((other) => other.quotaOwner === quotaOwner);
    const { activePerHost, activePerAccountHost } = TERMINAL_RESOURCE_LIMITS;
    // The new reservation isn't in the list yet, hence `>=`: an owner that has sixteen is refused
    // its seventeenth.
    if (this.#reservations.length >= activePerHost || own.length >= activePerAccountHost) {
      throw new TerminalCapacityError();
    }
  }

  /**
   * At most one row can match: only local rows carry a launch, and `reserve` lets no two of them
   * share resource and operation.
   */
  #held(resource: string, operation: string): TerminalReservation | undefined {
    return this.#reservations.find((other) => other.launch !== undefined && isFor(other, resource, operation));
  }

  #keep(isKept: (reservation: TerminalReservation) => boolean): void {
    const kept = this.#reservations.filter(isKept);
    // Filtering can only shorten the list, so an equal length means that nothing changed and the
    // write can be spared.
    if (kept.length < this.#reservations.length) this.#replace(kept);
  }

  #replace(reservations: Reservations): void {
    // Computed anew for each write: one hold among the rows makes it 2, and with the last hold
    // gone it is 1 again.
    const version = reservations.some(({ launch }) => launch !== undefined) ? 2 : 1;
    try {
      replacePrivateFile(this.#path, JSON.stringify({ version, reservations }));
    } catch (error) {
      this.#failed = true;
      console.error("[quillmoor terminals] No new terminal starts until their owner is started again:", error);
      throw error;
    }
    // Reached only after the write has succeeded; a failure leaves the earlier list in memory.
    this.#reservations = reservations;
  }
}

function isFor(reservation: TerminalReservation, resource: string, operation: string): boolean {
  return reservation.resource === resource && reservation.operation === operation;
}

function isToken(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

function requireTexts(message: string, ...values: readonly unknown[]): void {
  if (!values.every(isLaunchText)) throw new Error(message);
}

function readJournal(path: string): Reservations {
  // No file yet means no reservations.
  const bytes = readPrivateFile(path, refuseForeignJournal);
  return bytes === null ? [] : parseJournal(JSON.parse(bytes.toString()));
}

function refuseForeignJournal(stats: Stats): void {
  if (!isPrivateFile(stats) || stats.size > MAX_JOURNAL_BYTES) throw invalidJournal();
}

function parseJournal(value: unknown): Reservations {
  if (!isRecord(value) || !hasMembers(value, ["version", "reservations"])) throw invalidJournal();
  const { version, reservations } = value;
  if ((version !== 1 && version !== 2) || !Array.isArray(reservations)) throw invalidJournal();
  if (reservations.length > TERMINAL_RESOURCE_LIMITS.activePerHost) throw invalidJournal();
  // Finds a token that occurs twice and still returns the rows in the order of the file.
  const byToken = new Map<string, TerminalReservation>();
  for (const row of reservations) {
    const reservation = parseReservation(row);
    if (reservation === undefined || byToken.has(reservation.token)) throw invalidJournal();
    // Version 2 may come without any hold, but version 1 may not contain one.
    if (version === 1 && reservation.launch !== undefined) throw invalidJournal();
    byToken.set(reservation.token, reservation);
  }
  return [...byToken.values()];
}

function invalidJournal(): Error {
  return new Error("Invalid terminal admission journal");
}

/** A copy with its members in order, or undefined when the value is no reservation. */
function parseReservation(value: unknown): TerminalReservation | undefined {
  if (!isRecord(value) || !hasMembers(value, RESERVATION_KEYS, ["launch"])) return undefined;
  const { token, kind, quotaOwner, resource, operation } = value;
  if (!isToken(token) || (kind !== "local" && kind !== "remote")) return undefined;
  if (!isLaunchText(quotaOwner) || !isLaunchText(resource) || !isLaunchText(operation)) return undefined;
  const reservation = { token, kind, quotaOwner, resource, operation } as const;
  if (value.launch === undefined) return reservation;
  // A remote reservation can't be a hold, so any launch on it gives undefined here. The next line
  // passes that on: a bad launch makes the whole row invalid instead of turning it into an
  // ordinary reservation.
  const launch = kind === "local" ? launchAdmission(value.launch, resource) : undefined;
  return launch && { ...reservation, launch };
}
