import { type AutomationOutcome, asFailure, failure } from "../automation-errors.ts";

export interface CdpCallOptions {
  /** 20 s by default, a minute at most. */
  timeoutMs?: number | undefined;
  signal?: AbortSignal;
  /** Throws to refuse the call; asked again before each of its steps. */
  validate?(): void;
}

/** The page of a task. */
export interface CdpTarget {
  /** Fails once the page can't be reached any more. */
  admit(): void;
  send(method: string, params: object, sessionId: string | undefined): Promise<unknown>;
}

/**
 * Something that is done with a page, in one command or several. A task may fail while its work goes on: the work then
 * fails at its next step, and nobody hears of that. Each failure tells whether a command had gone out before.
 */
export class CdpTask<Value> {
  /** The frame that the task is for; none for the page itself. */
  readonly sessionId: string | undefined;
  readonly result: Promise<Value>;
  /** Fulfilled when the work itself has ended. */
  readonly ended: Promise<void>;
  readonly #target: CdpTarget;
  readonly #options: CdpCallOptions;
  readonly #resolve: (value: Value) => void;
  readonly #reject: (error: Error) => void;
  readonly #timer: NodeJS.Timeout;
  #settled = false;
  #lastMethod: string | null = null;

  /** The work starts once the caller has its task. */
  constructor(
    target: CdpTarget,
    sessionId: string | undefined,
    options: CdpCallOptions,
    work: (task: CdpTask<Value>) => Promise<Value>,
  ) {
    const { promise, resolve, reject } = Promise.withResolvers<Value>();
    this.sessionId = sessionId;
    this.result = promise;
    this.#target = target;
    this.#options = options;
    this.#resolve = resolve;
    this.#reject = reject;
    this.#timer = setTimeout(() => this.#timeOut(), boundedTimeout(options.timeoutMs));
    options.signal?.addEventListener("abort", this.#abort);
    if (options.signal?.aborted) this.#abort();
    this.ended = this.#run(work);
  }

  /** Fails when the task may not go on. */
  check(): void {
    this.#target.admit();
    if (this.#settled) throw failure("CDP_CALL_RETIRED", "Browser command is no longer admitted");
    if (this.#options.signal?.aborted) throw failure("CDP_ABORTED", "Browser command cancelled");
    this.#options.validate?.();
  }

  async send(method: string, params: object = {}, sessionId = this.sessionId): Promise<unknown> {
    this.check();
    this.#lastMethod = method;
    return this.#target.send(method, params, sessionId);
  }

  fail(code: string, message: string): void {
    this.#settle(() => this.#reject(failure(code, message, this.#outcome)));
  }

  get #outcome(): AutomationOutcome {
    return this.#lastMethod === null ? "not-dispatched" : "unknown";
  }

  async #run(work: (task: CdpTask<Value>) => Promise<Value>): Promise<void> {
    await null;
    try {
      this.check();
      const value = await work(this);
      this.check();
      this.#settle(() => this.#resolve(value));
    } catch (error) {
      const reason = asFailure(error, "CDP_COMMAND_FAILED", "Browser command failed", this.#outcome);
      this.#settle(() => this.#reject(reason));
    }
  }

  #settle(end: () => void): void {
    if (this.#settled) return;
    this.#settled = true;
    clearTimeout(this.#timer);
    this.#options.signal?.removeEventListener("abort", this.#abort);
    end();
  }

  #timeOut(): void {
    const when = this.#lastMethod === null ? " before dispatch" : `: ${this.#lastMethod}`;
    this.fail("CDP_TIMEOUT", `Browser command timed out${when}`);
  }

  readonly #abort = () => this.fail("CDP_ABORTED", "Browser command cancelled");
}

export function boundedTimeout(milliseconds = 20_000): number {
  return Number.isFinite(milliseconds) ? Math.min(Math.max(Math.ceil(milliseconds), 1), 60_000) : 20_000;
}
