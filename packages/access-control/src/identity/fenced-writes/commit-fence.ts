import { isThenable } from "@quillmoor/sql/synchronous";

/**
 * Four signed 32-bit slots, all zero at first. One thread writes to the database behind the fence, and one other knows
 * whether the write is still authorized. Neither can ask the other by message: the writer has to keep its transaction
 * open, and so its thread blocked, until it has the answer.
 */
export type CommitFenceBuffer = SharedArrayBuffer;

/**
 * Says whether the authorization that a token stands for still holds. Anything but `true` denies. It has to ask the
 * database: the writer holds the write lock meanwhile, so that is exactly what the write will commit on, while a
 * projection may not know yet of the commit just before.
 */
export type CommitFenceCheck = (token: number) => boolean | PromiseLike<boolean>;

export interface CommitFence {
  serve(check: CommitFenceCheck): () => void;
  pass(token: number): void;
}

// The slots.
const STATE = 0;
const TOKEN = 1;
const APPROVED = 2;
/** The token that the answer is for. */
const ANSWERED = 3;

// What STATE holds.
const IDLE = 0;
const REQUEST = 1;
const ANSWER = 2;

const TIMEOUT_MS = 2000;

export class CommitFenceDenied extends Error {
  override readonly name = "CommitFenceDenied";

  constructor() {
    super("Authorization changed before the write committed");
  }
}

export function sharedMemoryCommitFence(buffer: CommitFenceBuffer, timeoutMs = TIMEOUT_MS): CommitFence {
  return { serve: (check) => serveCommitFence(buffer, check), pass: commitFence(buffer, timeoutMs) };
}

/** The writer's side: blocks its thread until the token is approved, and raises `CommitFenceDenied` otherwise. */
export function commitFence(buffer: CommitFenceBuffer, timeoutMs = TIMEOUT_MS): (token: number) => void {
  const slots = new Int32Array(buffer);
  return (token) => {
    Atomics.store(slots, TOKEN, token);
    setState(slots, REQUEST);
    waitForAnswer(slots, timeoutMs);
    // Compared with the token as it was given: one that a slot can't hold never gets an answer of its own.
    const approved =
      Atomics.load(slots, STATE) === ANSWER &&
      Atomics.load(slots, ANSWERED) === token &&
      Atomics.load(slots, APPROVED) === 1;
    setState(slots, IDLE);
    if (!approved) throw new CommitFenceDenied();
  };
}

/** The other side, which leaves its thread free between requests. Returns the function that ends it. */
export function serveCommitFence(buffer: CommitFenceBuffer, check: CommitFenceCheck): () => void {
  const slots = new Int32Array(buffer);
  let stopped = false;
  const serve = async () => {
    while (!stopped) {
      const state = Atomics.load(slots, STATE);
      if (state !== REQUEST) {
        await Atomics.waitAsync(slots, STATE, state).value;
        continue;
      }
      const token = Atomics.load(slots, TOKEN);
      const verdict = judge(check, token);
      // A verdict that is there at once is given at once: after a pause it might no longer be true.
      const approved = typeof verdict === "boolean" ? verdict : await verdict;
      if (!stopped) answer(slots, token, approved);
    }
  };
  void serve();
  return () => {
    stopped = true;
    // A writer that waits is denied at once.
    answerPending(buffer, () => false);
    Atomics.notify(slots, STATE);
  };
}

/**
 * Answers the request that waits, if there is one, and returns. For a thread that serves the fence but can't let its
 * loop run just now, because it waits itself for the database that the writer holds.
 */
export function answerPending(buffer: CommitFenceBuffer, check: (token: number) => boolean): void {
  const slots = new Int32Array(buffer);
  if (Atomics.load(slots, STATE) !== REQUEST) return;
  const token = Atomics.load(slots, TOKEN);
  answer(slots, token, judge(check, token) === true);
}

/**
 * Being woken is no answer: the notification of the previous one may come only now, when the writer had read that
 * before it could fall asleep. So it sleeps again until the state has changed or the time is up.
 */
function waitForAnswer(slots: Int32Array, timeoutMs: number): void {
  const deadline = performance.now() + timeoutMs;
  let outcome = "ok";
  while (outcome === "ok") outcome = Atomics.wait(slots, STATE, REQUEST, deadline - performance.now());
}

function judge(check: CommitFenceCheck, token: number): boolean | Promise<boolean> {
  try {
    const result = check(token);
    if (!isThenable(result)) return result === true;
    return Promise.resolve(result).then(
      (value) => value === true,
      () => false,
    );
  } catch {
    // Whoever can't tell whether the authorization holds doesn't approve.
    return false;
  }
}

function answer(slots: Int32Array, token: number, approved: boolean): void {
  // The writer may have given up meanwhile, or asked about something else.
  if (Atomics.load(slots, STATE) !== REQUEST || Atomics.load(slots, TOKEN) !== token) return;
  // The answer has to be complete before the state says that it is there.
  Atomics.store(slots, APPROVED, approved ? 1 : 0);
  Atomics.store(slots, ANSWERED, token);
  Atomics.compareExchange(slots, STATE, REQUEST, ANSWER);
  Atomics.notify(slots, STATE);
}

function setState(slots: Int32Array, state: number): void {
  Atomics.store(slots, STATE, state);
  Atomics.notify(slots, STATE);
}
