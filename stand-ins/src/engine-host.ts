import { appendFileSync, chmodSync, existsSync, readFileSync, statSync, truncateSync } from "node:fs";
import type { Collaboration } from "@quillmoor/access-control/collaboration/collaboration";
import type {
  ExecutionBinding,
  ExecutionPort,
  ExecutionReceipt,
} from "@quillmoor/access-control/ledger/execution-port";
import { inputIdOf } from "@quillmoor/access-control/ledger/input-origins";

/** What happens in the host, as it stands in its journal, one event a line. */
export type HostEvent =
  | {
      readonly kind: "taken";
      readonly queueId: string;
      readonly requestId: string;
      readonly text: string;
      readonly binding: ExecutionBinding;
    }
  | {
      readonly kind: "started" | "steered";
      readonly queueId: string;
      readonly requestId: string;
      readonly turnId: string;
    }
  | { readonly kind: "discarded"; readonly queueId: string; readonly requestId: string }
  | { readonly kind: "forgotten" };

export interface EngineHostOptions {
  /**
   * Comes before an input is taken, and its outcome is that of the call: false refuses the input, an error fails, and
   * a promise keeps the caller waiting.
   */
  readonly admit?: (requestId: string, text: string) => boolean | Promise<boolean>;
  /** Hears of every event as soon as it stands in the journal, before anybody else knows. */
  readonly onEvent?: (event: HostEvent) => void;
}

/** What the host asks and tells the service beside it. */
type TurnObserver = Pick<Collaboration, "authorizeInput" | "executionStarted">;

interface HeldInput {
  readonly requestId: string;
  readonly binding: ExecutionBinding;
  receipt: ExecutionReceipt;
}

/**
 * Takes the place of the engines and of the host that runs them. It queues inputs and starts turns that do nothing.
 *
 * Every event is appended to the journal file before anyone hears of it, so a host that was killed goes on where it
 * was. Each hand-over is a new input, also of a request that the host knows: it never hides that one came twice.
 */
export class StandInEngineHost implements ExecutionPort {
  readonly hostId = "stand-in-engine-host";
  readonly serverId = "stand-in-server";
  readonly #journal: string;
  readonly #options: EngineHostOptions;
  /** The latest input of each request. */
  readonly #inputs = new Map<string, HeldInput>();
  /** By queue id, in the order in which they came. */
  readonly #queue = new Map<string, HeldInput>();
  #lastId = 0;
  #isRestored = false;
  #observer: TurnObserver | undefined;

  constructor(journal: string, options: EngineHostOptions = {}) {
    this.#journal = journal;
    this.#options = options;
  }

  /** The service that is asked and told of turns from now on. Without one none starts. */
  serve(observer: TurnObserver | undefined): void {
    // Not before: only now that the service has its server does no other host write the journal.
    if (!this.#isRestored) this.#restore();
    this.#observer = observer;
  }

  /** Starts a turn from each queued input that is still allowed, and drops the others. */
  startTurns(): void {
    while (this.startNextTurn());
  }

  /** Starts a turn from the first queued input that is still allowed. Answers whether there was one. */
  startNextTurn(): boolean {
    // A service that closes allows nothing more, which must not cost an input its place.
    if (!this.#observer) return false;
    for (const [queueId, { requestId, binding }] of this.#queue) {
      if (binding.mode === "steer") continue;
      if (this.#isAllowed(requestId, binding)) {
        this.#deliver("started", queueId, this.#nextId("turn"));
        return true;
      }
      this.#record({ kind: "discarded", queueId, requestId });
    }
    return false;
  }

  /** Loses what it was handed, as a host does whose files are gone. */
  forget(): void {
    this.#record({ kind: "forgotten" });
  }

  validate(): void {}

  receipt(_binding: ExecutionBinding, requestId: string): ExecutionReceipt | null {
    return this.#inputs.get(requestId)?.receipt ?? null;
  }

  async add(
    binding: ExecutionBinding,
    requestId: string,
    text: string,
    allowed: () => boolean,
  ): Promise<ExecutionReceipt | null> {
    const admitted = (await this.#options.admit?.(requestId, text)) ?? true;
    if (!admitted || !allowed()) return null;
    this.#record({ kind: "taken", queueId: this.#nextId("queue"), requestId, text, binding });
    return this.receipt(binding, requestId);
  }

  steer(binding: ExecutionBinding, requestId: string, queueId: string, turnId: string): void {
    if (!this.#queue.has(queueId) || !this.#isAllowed(requestId, binding, turnId)) {
      throw new Error("The input can't join the turn");
    }
    this.#deliver("steered", queueId, turnId);
  }

  cancel(_binding: ExecutionBinding, requestId: string, queueId: string): boolean {
    if (!this.#queue.has(queueId)) return false;
    this.#record({ kind: "discarded", queueId, requestId });
    return true;
  }

  #restore(): void {
    this.#isRestored = true;
    if (!existsSync(this.#journal)) return;
    // In a restored directory it may be write-protected.
    chmodSync(this.#journal, 0o600);
    cutTornLine(this.#journal);
    for (const event of readHostJournal(this.#journal)) this.#apply(event);
  }

  #isAllowed(requestId: string, { threadId, mode, serverId }: ExecutionBinding, turnId?: string): boolean {
    return this.#observer?.authorizeInput(threadId, inputIdOf(requestId), mode, turnId, serverId) ?? false;
  }

  #deliver(kind: "started" | "steered", queueId: string, turnId: string): void {
    const { requestId, binding } = this.#queue.get(queueId)!;
    this.#record({ kind, queueId, requestId, turnId });
    this.#observer?.executionStarted(binding.threadId, inputIdOf(requestId), turnId);
  }

  #nextId(kind: "queue" | "turn"): string {
    return `${kind}-${this.#lastId + 1}`;
  }

  #record(event: HostEvent): void {
    const size = statSync(this.#journal, { throwIfNoEntry: false })?.size ?? 0;
    try {
      appendFileSync(this.#journal, `${JSON.stringify(event)}\n`);
    } catch (error) {
      // A full disk may have taken a part of the line, and the next event would continue it.
      truncateSync(this.#journal, size);
      throw error;
    }
    this.#apply(event);
    this.#options.onEvent?.(event);
  }

  #apply(event: HostEvent): void {
    this.#lastId += 1;
    if (event.kind === "forgotten") {
      this.#inputs.clear();
      this.#queue.clear();
      return;
    }
    const { queueId, requestId } = event;
    if (event.kind === "taken") {
      const input: HeldInput = { requestId, binding: event.binding, receipt: { id: queueId, state: "queued" } };
      this.#inputs.set(requestId, input);
      this.#queue.set(queueId, input);
      return;
    }
    const input = this.#queue.get(queueId)!;
    this.#queue.delete(queueId);
    input.receipt =
      event.kind === "discarded"
        ? { id: queueId, state: "discarded" }
        : { id: queueId, state: RECEIPT_STATES[event.kind], targetTurnId: event.turnId };
  }
}

const RECEIPT_STATES = { started: "delivered", steered: "steering" } as const;

/** A power cut can leave a part of the last line, which the next event would continue. */
function cutTornLine(journal: string): void {
  truncateSync(journal, readFileSync(journal).lastIndexOf("\n") + 1);
}

/** Everything that the host of a journal has done so far. */
export function readHostJournal(journal: string): HostEvent[] {
  if (!existsSync(journal)) return [];
  const lines = readFileSync(journal, "utf8").split("\n").slice(0, -1);
  return lines.map((line) => JSON.parse(line));
}
