import { findThreads, workOf } from "../../linux/threads.ts";
import { pause } from "../../pause.ts";
import type { EngineProcess } from "./engine-process.ts";

const LOOK_MS = 250;
const STEP_MS = 25;
/** So long, a page answers for what it has cost the engine. */
const COUNTED_MS = 30_000;

// The other times are those for which a thread has really worked: on a busy machine, nobody is to blame for waiting.

/** An engine that has worked for less between two looks keeps nobody waiting. On a busy machine, it can't do much more. */
const BUSY_MS = 25;
/** One that works for longer before it answers is behind. Thirty tabs that load at once bring it there for a moment. */
const BEHIND_MS = 100;
/** A page that has cost the engine more is ended. A thousand frames at once cost less. */
const MOST_COST_MS = 2500;

/** The thread with which a page's process speaks to others, the engine among them. */
const SPEAKING_THREAD = "Chrome_ChildIOT";
/** A page that keeps the engine busy speaks for longer while that falls behind. One that only computes or draws hardly does. */
const LOUD_MS = 1;
/** And this is its part of what is said. Many that load at once are all alike. */
const LEADING = 0.3;

/**
 * All pages need the engine's main thread. One that gives it more than it can do, as addresses of a megabyte without end, would
 * keep the person from all other tabs. So the page that says most is held until the engine has caught up. One that comes to
 * that again and again is ended, as if it had crashed.
 */
export class EngineWatch {
  readonly #engine: EngineProcess;
  /** How long the engine has worked for those that were held, by their processes. */
  readonly #costs = new Map<number, number>();

  constructor(engine: EngineProcess) {
    this.#engine = engine;
    void this.#watch();
  }

  async #watch(): Promise<void> {
    while (!this.#engine.client.browser.ended) {
      const start = this.#work();
      await pause(LOOK_MS);
      if (this.#work() - start > BUSY_MS) await this.#relieve(start);
    }
  }

  async #relieve(start: number): Promise<void> {
    if (!(await this.#isBehind())) return;
    /** What each page has said until it was held. */
    const held = new Map<number, number>();
    let speech = this.#speech();
    try {
      while (await this.#isBehind()) {
        const before = speech;
        speech = this.#speech();
        const loudest = findLoudest(before, speech);
        if (loudest === null) continue;
        const { page, said } = loudest;
        signal(page, "SIGSTOP");
        held.set(page, (held.get(page) ?? 0) + said);
      }
      const cost = this.#work() - start;
      for (const [page, said] of held) this.#charge(page, (cost * said) / sum(held.values()));
    } finally {
      for (const page of held.keys()) signal(page, "SIGCONT");
    }
  }

  #charge(page: number, cost: number): void {
    const add = (ms: number) => this.#costs.set(page, (this.#costs.get(page) ?? 0) + ms);
    add(cost);
    setTimeout(() => add(-cost), COUNTED_MS).unref();
    if (this.#costs.get(page)! > MOST_COST_MS) signal(page, "SIGKILL");
  }

  async #isBehind(): Promise<boolean> {
    let isAnswered = false;
    const answer = this.#engine.client.browser.send("Browser.getVersion").catch(() => {}); // It has ended.
    const heard = answer.then(() => {
      isAnswered = true;
    });
    const start = this.#work();
    while (!isAnswered && this.#work() - start < BEHIND_MS) await Promise.race([heard, pause(STEP_MS)]);
    return !isAnswered;
  }

  #work(): number {
    return workOf(this.#engine.pid);
  }

  /** For how long each page's process has spoken since it began. */
  #speech(): Map<number, number> {
    const threads = findThreads(this.#engine.pid, "--type=renderer", SPEAKING_THREAD);
    return new Map([...threads].map(([page, thread]) => [page, workOf(page, thread)]));
  }
}

/** The page that has kept the engine busy since `before`, if it was one. */
function findLoudest(before: Map<number, number>, now: Map<number, number>): { page: number; said: number } | null {
  const speakers = [...now].map(([page, speech]) => ({ page, said: speech - (before.get(page) ?? 0) }));
  const least = Math.max(LOUD_MS, LEADING * sum(speakers.map(({ said }) => said)));
  return speakers.sort((one, other) => other.said - one.said).find(({ said }) => said >= least) ?? null;
}

function sum(numbers: Iterable<number>): number {
  return [...numbers].reduce((all, each) => all + each, 0);
}

function signal(page: number, name: NodeJS.Signals): void {
  try {
    process.kill(page, name);
  } catch {
    // It has ended meanwhile.
  }
}
