import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { test } from "node:test";
import { pageScript } from "./page-script.ts";

test("a page script is there also after Ctrl+C has ended the bundler", () => {
  const bundle = () => pageScript(new URL("./chromium/page/page.ts", import.meta.url), "permissions");
  const script = bundle();
  const children = globSync("/proc/self/task/*/children").flatMap(
    (path) => readFileSync(path, "utf8").match(/\d+/g) ?? [],
  );
  assert.notEqual(children.length, 0);
  for (const child of children) process.kill(Number(child), "SIGINT");
  assert.equal(bundle(), script);
});
