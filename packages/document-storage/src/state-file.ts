import { mkdirSync } from "node:fs";
import { resolve } from "node:path";
import { utf8ByteLength, utf8Decode } from "@quillmoor/encoding/digests";
import {
  isPrivateFile,
  readFileIfPresent,
  readPrivateFile,
  replacePrivateFile,
} from "@quillmoor/private-files/private-files";
import { lockFileExclusive } from "@quillmoor/sqlite-node/locks";
import {
  StateDocumentCorruptError,
  StateDocumentNotPrivateError,
  type StateDocumentStore,
  stateChangeOutcome,
  validateStateKey,
} from "./state.ts";

export interface StateFileOptions {
  /** For documents with secrets: refuses files that others could read or that are too large. */
  readonly private?: { readonly maxBytes: number };
  /** Where a document is locked; beside it by default. */
  readonly lockfilePath?: (documentPath: string) => string;
}

/** Keeps each document in a file of its own in the directory, which comes into being with the first update. */
export function fileStateDocumentStore(directory: string, options: StateFileOptions = {}): StateDocumentStore {
  const { private: privacy, lockfilePath = (path) => `${path}.lock` } = options;

  function load(key: string, path: string): unknown {
    const text = privacy ? readPrivate(path, privacy.maxBytes) : readText(path);
    return text === null ? null : parseDocument(key, text);
  }

  function commit(path: string, json: string): void {
    const text = `${JSON.stringify(JSON.parse(json), null, 2)}\n`;
    // What is too large to be read must not take the place of what can be.
    if (privacy && utf8ByteLength(text) > privacy.maxBytes) throw new TypeError("State document is too large");
    replacePrivateFile(path, text);
  }

  return {
    async read(key) {
      return load(key, resolve(directory, validateStateKey(key)));
    },
    async update(key, change) {
      const path = resolve(directory, validateStateKey(key));
      return serialize(path, async () => {
        mkdirSync(directory, { recursive: true, mode: 0o700 });
        return underLock(resolve(lockfilePath(path)), () => {
          const { result, json } = stateChangeOutcome(change(load(key, path)));
          if (json !== undefined) commit(path, json);
          return result;
        });
      });
    },
  };
}

/** A text that only its user can read; null when there is none. Anything else there is refused. */
function readPrivate(path: string, maxBytes: number): string | null {
  const bytes = readPrivateFile(path, (stats) => {
    if (!isPrivateFile(stats) || stats.size > maxBytes) throw new StateDocumentNotPrivateError();
  });
  return bytes && utf8Decode(bytes);
}

function readText(path: string): string | null {
  const bytes = readFileIfPresent(path);
  return bytes && utf8Decode(bytes);
}

function parseDocument(key: string, text: string): unknown {
  const value = parseJson(text);
  if (value === null) throw new StateDocumentCorruptError(key);
  return value;
}

/** Null for a text that isn't JSON. The parser's error stays here: Node would print the text with it, secrets too. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

async function underLock<Result>(lockPath: string, action: () => Result): Promise<Result> {
  const release = await lockFileExclusive(lockPath);
  try {
    return action();
  } finally {
    // What was written stays written, and what failed has its own error. If the lock is stuck, the next update says so.
    await release().catch(() => {});
  }
}

/** The last run for each path, in all stores of this thread. */
const tails = new Map<string, Promise<void>>();

/** Starts the run once every earlier one for the path has ended, however it ended. */
function serialize<Result>(path: string, run: () => Promise<Result>): Promise<Result> {
  const result = (tails.get(path) ?? Promise.resolve()).then(run);
  const tail = result.then(forget, forget);
  tails.set(path, tail);
  return result;

  function forget(): void {
    if (tails.get(path) === tail) tails.delete(path);
  }
}
