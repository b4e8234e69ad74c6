import { join } from "node:path";
import { pause } from "../../pause.ts";
import { type Engine, onePerEngine } from "./engine.ts";
import { preparePages } from "./engine-memory.ts";
import { newProfileName } from "./profile-files.ts";

/** Until then, the engine is busy with what the last new tab shows. */
const REST_MS = 500;

/**
 * A new profile with its first page takes an engine as long as all else until a tab shows something. So the next one is always
 * ready. It keeps its name: the place of the tab that takes it is a link to it.
 */
export class FreshProfiles {
  static readonly of = onePerEngine((engine) => new FreshProfiles(engine));
  readonly #engine: Engine;
  #ready: string | null = null;
  #making: Promise<void> | null = null;

  private constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** The name of one. While none is ready, its first page is yet to begin. */
  async take(): Promise<string> {
    const ready = this.#ready;
    this.#ready = null;
    this.#making ??= this.#make()
      .catch(() => {}) // The engine has ended, or the disk is full.
      .finally(() => {
        this.#making = null;
      });
    return ready ?? this.#prepare();
  }

  async #make(): Promise<void> {
    await pause(REST_MS);
    if (this.#engine.browser.ended) return;
    const name = await this.#prepare();
    await this.#engine.openSpare(name);
    this.#ready = name;
  }

  async #prepare(): Promise<string> {
    const name = newProfileName();
    await preparePages(join(this.#engine.process.options.directory, name));
    return name;
  }
}
