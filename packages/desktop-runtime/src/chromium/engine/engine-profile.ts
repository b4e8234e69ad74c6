import { existsSync } from "node:fs";
import { symlink, unlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Protocol } from "devtools-protocol";
import type { Engine } from "./engine.ts";
import type { EngineHost } from "./engine-host.ts";
import { preparePages } from "./engine-memory.ts";
import { FreshProfiles } from "./fresh-profiles.ts";
import type { PartitionStorage } from "./partition.ts";
import type { Session } from "./pipe-client.ts";
import { deleteProfile, linkAt, linkOldProfile, needRoom } from "./profile-files.ts";

/** A profile in an engine that many share. The engine has it in its memory while one of its pages is open. */
export class EngineProfile implements PartitionStorage {
  /** A link to its directory. */
  readonly path: string;
  profile: string | undefined;
  readonly host: EngineHost;
  /** Done when the engine finds it as it should be. */
  #ready: Promise<void> | null = null;
  /** Done when all is deleted that was to be. */
  #emptied: Promise<void> = Promise.resolve();
  /** By pages of the desktop's own. */
  readonly #uses = new Set<Promise<unknown>>();

  constructor(host: EngineHost, name: string) {
    this.path = join(host.options.directory, name);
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
    await linkOldProfile(this.path);
    if (existsSync(this.path)) {
      needRoom(this.path);
      await preparePages(this.path);
    } else {
      await this.#begin();
    }
    this.profile = linkAt(this.path)!;
  }

  async #begin(): Promise<void> {
    const fresh = await FreshProfiles.of(await this.host.engine()).take();
    await unlink(this.path).catch(() => {}); // A link whose profile is gone.
    await symlink(fresh, this.path);
  }

  async #delete(): Promise<void> {
    await linkOldProfile(this.path);
    const profile = linkAt(this.path);
    if (profile === null) return;
    // First: without a link, the next engine deletes what a crash leaves here.
    await unlink(this.path);
    await deleteProfile(join(dirname(this.path), profile));
  }
}
