/**
 * Lets a few operations run at a time. The others wait, those of one actor in their order, and the actors take turns:
 * how much one of them asks for keeps nobody else waiting.
 */
export class FairQueue {
  readonly #maxWaiting: number;
  /** What lets each waiting operation begin. It is the first actor's turn next. */
  readonly #waiting = new Map<string, (() => void)[]>();
  #freePlaces: number;

  /** `maxWaiting` counts for each actor. */
  constructor(places: number, maxWaiting: number) {
    this.#freePlaces = places;
    this.#maxWaiting = maxWaiting;
  }

  async run<Result>(actorId: string, operation: () => Promise<Result>): Promise<Result> {
    if (this.#freePlaces > 0) this.#freePlaces -= 1;
    else await this.#waitForPlace(actorId);
    try {
      return await operation();
    } finally {
      this.#leavePlace();
    }
  }

  #waitForPlace(actorId: string): Promise<void> {
    const own = this.#waiting.get(actorId) ?? [];
    if (own.length >= this.#maxWaiting) throw new Error("Orchestration storage queue is full");
    this.#waiting.set(actorId, own);
    return new Promise((begin) => own.push(begin));
  }

  /** A place is free only while nobody waits, so no newcomer can get ahead. */
  #leavePlace(): void {
    const [next] = this.#waiting;
    if (!next) {
      this.#freePlaces += 1;
      return;
    }
    const [actorId, own] = next;
    this.#waiting.delete(actorId);
    own.shift()?.();
    if (own.length > 0) this.#waiting.set(actorId, own);
  }
}
