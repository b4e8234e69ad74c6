import { randomUUID } from "node:crypto";
import { chmodSync, lstatSync, mkdirSync, readdirSync, type Stats } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { utf8ByteLength } from "@quillmoor/encoding/digests";
import { isFileError, isPrivateFile, readPrivateFile } from "@quillmoor/private-files/private-files";
import { replaceFile } from "@quillmoor/private-files/replace-file";

const KEY = /^[a-z][a-z0-9-]{0,63}$/;
const MAX_BYTES = 65_536;

/** Texts by key, one private file each. They are read from memory; changes reach the disk in the background. */
export interface PrivateStorage {
  /** Null when there is no entry. Fails while the entry's file is one that couldn't be read at the start. */
  read(key: string): string | null;
  write(key: string, value: string): void;
  remove(key: string): void;
  /** Done when all changes so far are on the disk; fails with the first one that isn't. */
  flush(): Promise<void>;
}

const storages = new Map<string, Promise<PrivateStorage>>();

/** One storage for each directory, however often it is opened. */
export function openFilePrivateStorage(directory: string): Promise<PrivateStorage> {
  let storage = storages.get(directory);
  if (!storage) {
    storage = load(directory);
    storages.set(directory, storage);
    storage.catch(() => storages.delete(directory));
  }
  return storage;
}

async function load(directory: string): Promise<PrivateStorage> {
  const entries = new Map<string, string>();
  const unreadable = new Map<string, unknown>();
  const names = checkDirectory(directory, false) ? readdirSync(directory) : [];
  for (const name of names) {
    const key = basename(name, ".json");
    if (key === name || !KEY.test(key)) continue;
    try {
      const text = readPrivateFile(join(directory, name), refuseForeignFile);
      if (text !== null) entries.set(key, text.toString());
    } catch (error) {
      unreadable.set(key, error);
    }
  }
  return new FilePrivateStorage(directory, entries, unreadable);
}

class FilePrivateStorage implements PrivateStorage {
  readonly #directory: string;
  readonly #entries: Map<string, string>;
  readonly #unreadable: Map<string, unknown>;
  /** The changes run one after another, in the order of their calls. */
  #changes = Promise.resolve();
  /** The first change that couldn't be saved. From then on disk and memory differ, and no more are taken. */
  #failure: { readonly error: unknown } | undefined;

  constructor(directory: string, entries: Map<string, string>, unreadable: Map<string, unknown>) {
    this.#directory = directory;
    this.#entries = entries;
    this.#unreadable = unreadable;
  }

  read(key: string): string | null {
    checkKey(key);
    if (this.#unreadable.has(key)) throw this.#unreadable.get(key);
    return this.#entries.get(key) ?? null;
  }

  write(key: string, value: string): void {
    checkKey(key);
    if (typeof value !== "string" || utf8ByteLength(value) > MAX_BYTES) {
      throw new TypeError("Invalid private storage value");
    }
    this.#refuseAfterFailure();
    this.#entries.set(key, value);
    const unreadable = this.#unreadable.delete(key);
    this.#queue(async () => {
      checkDirectory(this.#directory, true);
      if (unreadable) await this.#setAside(key);
      const temporary = join(this.#directory, `.${key}.${randomUUID()}.tmp`);
      await replaceFile(this.#path(key), value, { temporary, flush: true });
    });
  }

  remove(key: string): void {
    checkKey(key);
    this.#refuseAfterFailure();
    this.#entries.delete(key);
    this.#unreadable.delete(key);
    this.#queue(async () => {
      if (checkDirectory(this.#directory, false)) await rm(this.#path(key), { force: true });
    });
  }

  async flush(): Promise<void> {
    await this.#changes;
    if (this.#failure) throw this.#failure.error;
  }

  #queue(change: () => Promise<void>): void {
    this.#changes = this.#changes.then(change).catch((error: unknown) => {
      this.#failure ??= { error };
      console.error("[quillmoor private storage] A write could not be saved; further changes are refused.");
    });
  }

  #refuseAfterFailure(): void {
    if (this.#failure) throw new Error("Private storage is unavailable", { cause: this.#failure.error });
  }

  /** Perhaps only its mode was lost, as in a copy from a backup: what it holds may still be wanted. */
  async #setAside(key: string): Promise<void> {
    const name = `${key}.unreadable-${Date.now()}`;
    try {
      await rename(this.#path(key), join(this.#directory, name));
    } catch (error) {
      if (isFileError(error, "ENOENT")) return;
      throw error;
    }
    console.error(`[quillmoor private storage] An entry that can't be read was kept as ${name}`);
  }

  #path(key: string): string {
    return join(this.#directory, `${key}.json`);
  }
}

function checkKey(key: string): void {
  if (typeof key !== "string" || !KEY.test(key)) throw new TypeError("Invalid private storage key");
}

/** Answers whether the directory is there. */
function checkDirectory(directory: string, create: boolean): boolean {
  const stats = lstatSync(directory, { throwIfNoEntry: false });
  if (!stats) {
    if (!create) return false;
    mkdirSync(directory, { recursive: true, mode: 0o700 });
  } else if (!stats.isDirectory() || (process.getuid && stats.uid !== process.getuid())) {
    const code = stats.isDirectory() ? "EPERM" : "ENOTDIR";
    throw Object.assign(new Error("Invalid private storage directory"), { code, path: directory });
  }
  chmodSync(directory, 0o700);
  return true;
}

function refuseForeignFile(stats: Stats): void {
  if (!isPrivateFile(stats) || stats.size > MAX_BYTES) throw new Error("Invalid private storage file");
}
