import { existsSync, realpathSync } from "node:fs";
import { rm, symlink, unlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { isInUse } from "../../linux/open-files.ts";
import type { Engine } from "./engine.ts";
import type { EngineHost } from "./engine-host.ts";
import { moveUpFromOwnEngine, preparePages } from "./engine-memory.ts";
import type { PartitionStorage } from "./partition.ts";
import type { Session } from "./pipe-client.ts";

const LOOK_MS = 10;
/** What the engine was about to write when its profile went comes within this time. */
const SETTLING_MS = 100;
/** A profile that is still in use by then won't be let go. */
const PATIENCE_MS = 10_000;

/** A profile in an engine that many share. The engine has it in its memory while one of its pages is open. */
export class EngineProfile implements PartitionStorage {
  readonly path: string;
  /** The name of its directory, to which `path` may be a link. */
  profile: string;
  readonly host: EngineHost;
  /** Done when the engine finds it as it should be. */
  #ready: Promise<void> | null = null;
  /** Done when all is deleted that was to be. */
  #emptied: Promise<void> = Promise.resolve();
  /** By pages of the desktop's own. */
  readonly #uses = new Set<Promise<unknown>>();

  constructor(host: EngineHost, profile: string) {
    this.path = join(host.options.directory, profile);
    this.profile = profile;
    this.host = host;
  }

  async engine(): Promise<Engine> {
    this.#ready ??= this.#emptied.then(() => this.#prepare());
    await this.#ready.catch((error) => {
      // The next page tries again.
      this.#ready = null;
      throw error;
    });
    return this.host.engine();
  }

  cookies(): Promise<Protocol.Network.Cookie[]> {
    return this.withOwnPage(async (page) => (await page.send("Network.getAllCookies")).cookies);
  }

  async setCookies(cookies: Protocol.Network.CookieParam[]): Promise<void> {
    await this.withOwnPage((page) => page.send("Network.setCookies", { cookies }));
  }

  /** It keeps those of a session, too. */
  keepCookie(cookie: Protocol.Network.CookieParam): Promise<void> {
    return this.setCookies([cookie]);
  }

  empty(left: Promise<unknown>): Promise<void> {
    const emptied = Promise.allSettled([left, ...this.#uses]).then(() => this.#delete());
    this.#emptied = emptied.catch(() => {});
    this.#ready = null;
    return emptied;
  }

  /** Only a page reaches what its profile has. */
  withOwnPage<Result>(action: (page: Session) => Promise<Result>): Promise<Result> {
    const release = this.host.hold();
    const use = this.engine().then((engine) => engine.withOwnPage(this.profile, action));
    this.#uses.add(use);
    return use.finally(() => {
      this.#uses.delete(use);
      release();
    });
  }

  async #prepare(): Promise<void> {
    await moveUpFromOwnEngine(this.path);
    if (existsSync(this.path)) await preparePages(this.path);
    // Never one of a name that was used before: the engine may still have that in its memory.
    else await this.#begin();
    this.profile = basename(this.#directory);
  }

  async #begin(): Promise<void> {
    const { freshProfiles } = await this.host.engine();
    const fresh = await freshProfiles.take();
    await unlink(this.path).catch(() => {}); // A link whose profile is gone.
    await symlink(fresh, this.path);
  }

  get #directory(): string {
    return existsSync(this.path) ? realpathSync(this.path) : this.path;
  }

  async #delete(): Promise<void> {
    const deadline = performance.now() + PATIENCE_MS;
    const directory = this.#directory;
    // If it is a link. Without one, the next engine deletes what a crash leaves here.
    await unlink(this.path).catch(() => {});
    while (existsSync(directory)) {
      if (performance.now() > deadline) throw new Error(`Chromium still uses ${directory}`);
      if (!isInUse(directory)) await rm(directory, { recursive: true, force: true, maxRetries: 5 });
      await delay(existsSync(directory) ? LOOK_MS : SETTLING_MS);
    }
  }
}
