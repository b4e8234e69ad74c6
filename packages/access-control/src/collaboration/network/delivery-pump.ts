import type { ExecutionRequestRow } from "../../ledger/ledger-rows.ts";
import type { CollaborationCore } from "../core/core.ts";
import { request } from "../core/request-lookups.ts";
import { runtimeStorage } from "../core/storage-clients.ts";
import { RequestHandOff } from "./request-hand-off.ts";

const TICK_MS = 500;

/**
 * Requests of assistants and automations are rejected while nobody watches over their authority: whoever composes the
 * service attaches those parts before this.
 */
export function start(core: CollaborationCore): void {
  const { delivery } = core;
  if (!core.port || delivery.timer || core.closed) return;
  delivery.timer = setInterval(() => {
    // The pass logs what it fails at, and the next tick tries again.
    pump(core, true).catch(() => {});
  }, TICK_MS);
  delivery.timer.unref();
}

/** A paced pass leaves out requests that have long stayed as they are. There is one pass at a time, for all callers. */
export function pump(core: CollaborationCore, paced: boolean): Promise<void> {
  const { delivery } = core;
  if (!core.port) return Promise.resolve();
  if (delivery.pass) return delivery.pass;
  if (core.closed) return Promise.resolve();
  delivery.pass = core
    .serial(() => deliver(core, paced))
    .finally(() => {
      delivery.pass = undefined;
    });
  return delivery.pass;
}

async function deliver(core: CollaborationCore, paced: boolean): Promise<void> {
  if (core.closed) return;
  const { delivery } = core;
  delivery.pacing.forgetCrowd();
  const storage = await runtimeStorage(core);
  const selected = openRequests(core);
  const turn = paced ? withWaitingRequests(core, selected) : selected;
  for (const [index, found] of turn.entries()) {
    if (core.closed) return;
    // Requests that were let in ahead of their turn don't move it.
    if (found.rowid === selected[index]?.rowid) delivery.cursor = found.rowid;
    if (!delivery.reconciliation.canAttempt(found.id)) continue;
    if (paced && !delivery.pacing.isDue(found)) continue;
    const handOff = new RequestHandOff(core, storage, found);
    try {
      await handOff.run();
    } finally {
      delivery.pacing.pace(found.id, handOff.progress);
    }
  }
}

interface OpenRequest extends ExecutionRequestRow {
  readonly rowid: number;
}

const MAX_PER_PASS = 32;
/** Places at the end of a paced pass for requests that nobody has handed over yet. */
const MAX_WAITING = 8;

/** All open requests take turns: those after the last one looked at, then from the beginning. */
function openRequests(core: CollaborationCore): OpenRequest[] {
  return core
    .sql<OpenRequest>(`
      SELECT rowid, * FROM actor_execution_requests
      WHERE state IN ('accepted', 'transferring', 'queued', 'unknown', 'submitted')
        AND reason IS NOT 'submitted_receipt_missing'
      ORDER BY rowid <= ?, rowid LIMIT ${MAX_PER_PASS}`)
    .all(core.delivery.cursor);
}

/**
 * Requests whose outcome was never learned stay open for good, and thousands of them would keep a new one waiting for
 * minutes. So the last places of a full pass go to the next requests that nobody has handed over yet.
 */
function withWaitingRequests(core: CollaborationCore, turn: OpenRequest[]): OpenRequest[] {
  if (turn.length < MAX_PER_PASS) return turn;
  const waiting = nextWaitingRequests(core, turn.slice(0, MAX_PER_PASS - MAX_WAITING));
  const ahead = waiting.filter((request) => !includes(turn, request));
  const others = turn.filter((request) => !includes(waiting, request));
  const postponed = others.slice(others.length - ahead.length);
  return [...turn.filter((request) => !postponed.includes(request)), ...ahead];
}

function includes(requests: readonly OpenRequest[], { rowid }: OpenRequest): boolean {
  return requests.some((request) => request.rowid === rowid);
}

function nextWaitingRequests(core: CollaborationCore, lookedAt: OpenRequest[]): OpenRequest[] {
  const rowids = new Set(lookedAt.map((found) => found.rowid));
  const waiting = core
    .sql<Pick<OpenRequest, "rowid" | "id">>(`
      SELECT rowid, id FROM actor_execution_requests WHERE state = 'accepted' ORDER BY rowid <= ?, rowid`)
    .iterate(lookedAt.at(-1)!.rowid);
  const next: OpenRequest[] = [];
  for (const { rowid, id } of waiting) {
    const mayGo = !rowids.has(rowid) && core.delivery.reconciliation.canAttempt(id);
    if (mayGo) next.push({ ...request(core, id)!, rowid });
    if (next.length === MAX_WAITING) break;
  }
  return next;
}
