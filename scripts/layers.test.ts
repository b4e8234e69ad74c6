/*
 * Checks which parts of the project may use which, by reading manifests and matching imports in
 * the source text, without loading any of the code. Each test gathers its offenders as "user →
 * used" and expects an empty list, so a failure names all of them at once.
 */
import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { test } from "node:test";

const ROOT = join(import.meta.dirname, "..");

interface Manifest {
  name: string;
  dependencies?: Record<string, string>;
  devDependencies?: Record<string, string>;
}

const folders = new Map(
  globSync("{packages/*,plugins/*,apps/*,headless-server,local-agent-host,personal-assistant,stand-ins}/package.json", {
    cwd: ROOT,
  }).map((path) => [dirname(path), JSON.parse(readFileSync(join(ROOT, path), "utf8")) as Manifest]),
);

const folderOf = (name: string) => [...folders].find(([, manifest]) => manifest.name === name)?.[0];

test("packages use packages only, and plugins use packages", () => {
  const pointingUp = [...folders].flatMap(([folder, { dependencies, devDependencies }]) => {
    if (!/^(packages|plugins)\//.test(folder)) return [];
    // A dependency from outside the project has no folder here and becomes undefined, which the
    // filter below drops.
    const used = Object.keys({ ...dependencies, ...devDependencies }).map(folderOf);
    return used
      .filter((each) => each !== undefined && !each.startsWith("packages/"))
      .map((each) => `${folder} → ${each}`);
  });
  assert.deepEqual(pointingUp, []);
});

test("no import leaves its package by a path", () => {
  const leaving = [...folders.keys()].flatMap((folder) =>
    globSync("src/**/*.ts", { cwd: join(ROOT, folder) }).flatMap((file) => {
      const path = join(ROOT, folder, file);
      const imports = readFileSync(path, "utf8").matchAll(/\b(?:from|import|import\()\s*"(\.[^"]+)"/g);
      // For example, "../../b/src/y.ts" in packages/a/src/x.ts leads to packages/b/src/y.ts, which
      // is "../b/src/y.ts" as seen from packages/a and so is reported.
      return [...imports]
        .filter(([, target]) => relative(join(ROOT, folder), join(dirname(path), target!)).startsWith(".."))
        .map(([, target]) => `${folder}/${file} → ${target}`);
    }),
  );
  assert.deepEqual(leaving, []);
});

test("no room of access control calls one that comes after it in its map", () => {
  const source = join(ROOT, "packages/access-control/src");
  const map = readFileSync(join(source, "README.md"), "utf8");
  const rooms = [...map.matchAll(/^\| `([^`]+)\/`/gm)].map(([, room]) => room!);
  // A file of an inner room is none of the room around it.
  const roomOf = (file: string) => {
    // With rooms "a" and "a/b", the file "a/b/x.ts" matches both and the longer name wins. A file
    // in no room gets -1: anyone may import it, but its own imports from a room are reported.
    const around = rooms.filter((room) => file.startsWith(`${room}/`));
    return rooms.indexOf(around.reduce((inner, room) => (room.length > inner.length ? room : inner), ""));
  };
  const isCalled = (file: string) => !/\.(test|bench|fixture|worker)\.ts$/.test(file);
  const pointingUp = globSync("**/*.ts", { cwd: source })
    .filter(isCalled)
    .flatMap((file) => {
      // What an import of types names isn't called.
      const imports = readFileSync(join(source, file), "utf8").matchAll(/^(?:im|ex)port (?!type\b)[^;]*?"(\.[^"]+)"/gm);
      return [...imports]
        .map(([, target]) => join(dirname(file), target!))
        .filter((target) => roomOf(target) > roomOf(file))
        .map((target) => `${file} → ${target}`);
    });
  assert.deepEqual(pointingUp, []);
});
