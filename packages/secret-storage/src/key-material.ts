import { linkSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import {
  isFileError,
  isPlainFileName,
  isPrivateFile,
  readPrivateFile,
  removeTemporaryFiles,
  syncDirectory,
  temporaryPath,
  writePrivateFile,
} from "@quillmoor/private-files/private-files";

/** Raw key bytes by name. Whoever stores a key first wins, and everyone gets the stored bytes. */
export interface KeyMaterialStore {
  /** A copy that belongs to the caller, or null when there is no such key. */
  read(name: string): Promise<Uint8Array | null>;
  /** `create` makes the bytes of a key that doesn't exist yet, at once. */
  ensure(name: string, create: () => Uint8Array): Promise<Uint8Array>;
}

/** Keeps each key in a private file of its own in the directory, which comes into being with the first key. */
export function fileKeyMaterial(directory: string): KeyMaterialStore {
  return {
    async read(name) {
      return readKey(directory, name);
    },
    async ensure(name, create) {
      const existing = readKey(directory, name);
      if (existing === null) storeKey(directory, name, keyBytes(create()));
      const stored = existing ?? readKey(directory, name);
      if (stored === null) throw new Error("Key material was not stored");
      // Whoever is storing the same key right now may lose one, and gets the key that is there all the same.
      removeTemporaryFiles(join(directory, name));
      return stored;
    },
  };
}

function validateKeyName(name: string): string {
  if (!isPlainFileName(name)) throw new TypeError("Invalid key name");
  return name;
}

function keyBytes(value: unknown): Uint8Array {
  if (value instanceof Uint8Array && value.length > 0) return value;
  throw new TypeError("Key material must be non-empty bytes");
}

function readKey(directory: string, name: string): Uint8Array | null {
  const read = readPrivateFile(join(directory, validateKeyName(name)), (stats) => {
    if (!isPrivateFile(stats)) throw new Error("Key material file must be private");
  });
  if (read === null) return null;
  const key = new Uint8Array(read);
  read.fill(0);
  return key;
}

/** A link never replaces a file, so the key file appears whole and only once. */
function storeKey(directory: string, name: string, bytes: Uint8Array): void {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const path = join(directory, name);
  const temporary = temporaryPath(path);
  try {
    writePrivateFile(temporary, bytes);
    linkSync(temporary, path);
  } catch (error) {
    // Another writer was first, and its key stands. It may even have removed our copy.
    if (!isFileError(error, "EEXIST") && !isFileError(error, "ENOENT")) throw error;
  } finally {
    removeQuietly(temporary);
  }
  syncDirectory(directory);
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // The key is stored or its failure is on its way; neither may be hidden by a file left behind.
  }
}
