import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

type FileSystem = typeof fs;
type Replaced = "fsyncSync" | "linkSync" | "lstatSync" | "mkdirSync" | "openSync" | "renameSync" | "unlinkSync";

/** Puts another function in the place of one of `node:fs`, for everybody, until the test ends. */
export function replaceFs<Name extends Replaced>(
  test: { after(cleanUp: () => void): void },
  name: Name,
  make: (original: FileSystem[Name]) => FileSystem[Name],
): void {
  const original = fs[name];
  fs[name] = make(original);
  syncBuiltinESMExports();
  test.after(() => {
    fs[name] = original;
    syncBuiltinESMExports();
  });
}
