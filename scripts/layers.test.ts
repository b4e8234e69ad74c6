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
      return [...imports]
        .filter(([, target]) => relative(join(ROOT, folder), join(dirname(path), target!)).startsWith(".."))
        .map(([, target]) => `${folder}/${file} → ${target}`);
    }),
  );
  assert.deepEqual(leaving, []);
});
