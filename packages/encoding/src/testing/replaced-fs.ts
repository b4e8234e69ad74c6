import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

type FileSystem = typeof fs;
type Replaced =
  | "chmodSync"
  | "fsyncSync"
  | "linkSync"
  | "lstatSync"
  | "mkdirSync"
  | "openSync"
  | "renameSync"
  | "unlinkSync"
  | "writeFileSync";

/**
 * Puts another function in the place of one of `node:fs`, for everybody, until the test ends. The answer puts the original
 * back before that.
 */
export function replaceFs<Name extends Replaced>(
  test: { after(cleanUp: () => void): void },
  name: Name,
  make: (original: FileSystem[Name]) => FileSystem[Name],
): () => void {
  const original = fs[name];
  const put = (next: FileSystem[Name]) => {
    fs[name] = next;
    syncBuiltinESMExports();
  };
  put(make(original));
  const restore = () => put(original);
  test.after(restore);
  return restore;
}

/** No file can be written any more, until the test ends or the answer makes room. */
export function fillDisk(test: { after(cleanUp: () => void): void }): () => void {
  return replaceFs(test, "writeFileSync", () => () => {
    throw Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  });
}
