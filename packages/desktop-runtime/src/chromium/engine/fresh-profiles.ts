import { randomUUID } from "node:crypto";
import { existsSync, lstatSync, readdirSync, readlinkSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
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
    const name = newName();
    await preparePages(join(this.#engine.process.options.directory, name));
    return name;
  }
}

/** The engine may still have any other in its memory, and write there. */
function newName(): string {
  return PREFIX + randomUUID();
}

/**
 * Deletes a profile at once, although the engine may keep it for a while. A file in its place lets the engine write nothing more
 * there.
 */
export async function deleteProfile(directory: string): Promise<void> {
  if (!existsSync(directory)) return;
  const moved = join(dirname(directory), newName());
  renameSync(directory, moved);
  try {
    writeFileSync(directory, "");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EISDIR") throw error;
    // The engine was faster.
    await deleteProfile(directory);
  } finally {
    await rm(moved, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Deletes those that no tab has taken before their engine ended, and what is left of others. */
export async function forgetFreshProfiles(directory: string): Promise<void> {
  const names = readdirSync(directory);
  const taken = names.map((name) => linkAt(join(directory, name)));
  const left = names.filter((name) => name.startsWith(PREFIX) && !taken.includes(name));
  await Promise.allSettled(left.map((name) => rm(join(directory, name), { recursive: true, force: true })));
}

/**
 * A tab's place once was its profile itself, and before that, an engine of its own had that one level further down. A crash may
 * come between any two of these steps.
 */
export async function linkOldProfile(place: string): Promise<void> {
  const link = `${place}.link`;
  if (!existsSync(link) && lstatSync(place, { throwIfNoEntry: false })?.isDirectory()) {
    await rm(link, { force: true });
    const name = newName();
    symlinkSync(name, link);
    const own = join(place, "Default");
    renameSync(existsSync(own) ? own : place, join(dirname(place), name));
  }
  if (!existsSync(link)) return;
  await rm(place, { recursive: true, force: true });
  renameSync(link, place);
}

/** Null for all that is no link. */
export function linkAt(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
