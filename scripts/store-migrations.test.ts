import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { REGISTRY_FILE, registrySource } from "./store-migrations.ts";

test("the checked-in registry is what `npm run registry` writes", () => {
  assert.equal(readFileSync(REGISTRY_FILE, "utf8"), registrySource());
});
