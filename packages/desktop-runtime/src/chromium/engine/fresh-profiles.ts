import { randomUUID } from "node:crypto";
import { readdirSync, readlinkSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Engine } from "./engine.ts";
import { preparePages } from "./engine-memory.ts";

const PREFIX = "fresh-";

/** Until then, the engine is busy with what the last new tab shows. */
const REST_MS = 500;

/**
 * A new profile with its first page takes an engine as long as all else until a tab shows something. So the next one is always
 * ready. It keeps its name: the place of the tab that takes it is a link to it.
 */
export class FreshProfiles {
  readonly #engine: Engine;
  #ready: string | null = null;
  #making: Promise<void> | null = null;

  constructor(engine: Engine) {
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
    await delay(REST_MS, undefined, { ref: false });
    if (this.#engine.browser.ended) return;
    const name = await this.#prepare();
    await this.#engine.openSpare(name);
    this.#ready = name;
  }

  async #prepare(): Promise<string> {
    const name = PREFIX + randomUUID();
    await preparePages(join(this.#engine.process.options.directory, name));
    return name;
  }
}

/** Deletes those that no tab has taken before their engine ended. */
export async function forgetFreshProfiles(directory: string): Promise<void> {
  const names = readdirSync(directory);
  const taken = names.map((name) => linkAt(join(directory, name)));
  const left = names.filter((name) => name.startsWith(PREFIX) && !taken.includes(name));
  await Promise.allSettled(left.map((name) => rm(join(directory, name), { recursive: true, force: true })));
}

function linkAt(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null; // It is none.
  }
}
