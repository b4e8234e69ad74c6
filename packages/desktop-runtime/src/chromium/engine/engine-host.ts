import { Engine } from "./engine.ts";
import type { EngineOptions, EngineProcess } from "./engine-process.ts";

/** An engine that nobody needs ends after this: most of who ask for one ask again at once. */
const IDLE_MS = 2000;

/** What is to be done around the life of each engine. */
interface EngineCare {
  started?(engine: Engine): Promise<unknown>;
  ending?(engine: Engine): Promise<unknown>;
}

/** Runs one engine after another in the same directory, as long as somebody needs it. */
export class EngineHost {
  readonly options: EngineOptions;
  readonly #care: EngineCare;
  #holders = 0;
  #idle: NodeJS.Timeout | undefined;
  #engine: Promise<Engine> | null = null;
  #ended: Promise<void> = Promise.resolve();

  constructor(options: EngineOptions, care: EngineCare = {}) {
    this.options = options;
    this.#care = care;
  }

  get isRunning(): boolean {
    return this.#engine !== null;
  }

  /** Done when the last engine that was told to end has ended. */
  get ended(): Promise<void> {
    return this.#ended;
  }

  /** The running engine, or a new one. Only for somebody who holds it. */
  engine(): Promise<Engine> {
    if (this.#engine !== null) return this.#engine;
    const engine = this.#start();
    this.#engine = engine;
    engine.then(
      ({ browser, process }) => browser.on("ended", () => this.#lose(engine, process)),
      () => this.#lose(engine),
    );
    return engine;
  }

  /** Keeps the engine until the function that it gives is called. */
  hold(): () => void {
    this.#holders++;
    clearTimeout(this.#idle);
    return () => {
      this.#holders--;
      if (this.#holders === 0) this.#idle = setTimeout(() => void this.end(), IDLE_MS).unref();
    };
  }

  async use<Result>(action: (engine: Engine) => Promise<Result>): Promise<Result> {
    const release = this.hold();
    try {
      return await action(await this.engine());
    } finally {
      release();
    }
  }

  /** Lets the engine save everything and end. The next one starts after `afterwards`. */
  end(afterwards: () => Promise<void> = async () => {}): Promise<void> {
    clearTimeout(this.#idle);
    const engine = this.#engine;
    this.#engine = null;
    const ended = this.#ended.then(() => (engine === null ? null : this.#end(engine))).then(afterwards);
    // What has gone wrong keeps no engine from starting.
    this.#ended = ended.catch(() => {});
    return ended;
  }

  /** The engine is gone, and nobody here has ended it. */
  #lose(engine: Promise<Engine>, process?: EngineProcess): void {
    if (this.#engine !== engine) return;
    this.#engine = null;
    if (process === undefined) return;
    this.#ended = process.end().then(() => {
      console.error(`[quillmoor runtime error] Chromium has ended (${process.ending})`);
    });
  }

  async #start(): Promise<Engine> {
    await this.#ended;
    const engine = await Engine.start(this.options);
    await this.#care.started?.(engine);
    return engine;
  }

  async #end(starting: Promise<Engine>): Promise<void> {
    const engine = await starting.catch(() => null);
    if (engine === null) return;
    await this.#care.ending?.(engine);
    await engine.process.end();
  }
}
