import { chmodSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { randomToken } from "@quillmoor/encoding/digests";
import { readFileIfPresent, replacePrivateFile } from "@quillmoor/private-files/private-files";

const MIN_TOKEN_LENGTH = 32;

/**
 * The secret that a desktop shares with its daemon. A file that can't be read fails the call: with a new token the
 * running daemon could neither be adopted nor stopped.
 */
export function loadOrCreateToken(path: string): string {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const stored = readFileIfPresent(path)?.toString().trim();
  if (stored !== undefined && stored.length >= MIN_TOKEN_LENGTH) {
    if (process.platform !== "win32") chmodSync(path, 0o600);
    return stored;
  }
  const token = randomToken(48);
  replacePrivateFile(path, `${token}\n`);
  return token;
}

export function loadExistingToken(path: string): string {
  const token = readFileSync(path, "utf8").trim();
  if (token.length < MIN_TOKEN_LENGTH) throw new Error("Invalid existing daemon token");
  return token;
}
