import assert from "node:assert/strict";
import { test } from "node:test";
import { launchAdmission } from "./launch-admission.ts";

const admission = {
  account: "actor:human://local/ada",
  actorGeneration: 1,
  membershipRevision: 0,
  hostId: "local-codex",
  threadId: null,
  incarnation: "run-1",
};

test("a terminal's admission is copied with its members in order", () => {
  const reversed = Object.fromEntries(Object.entries(admission).reverse());
  assert.equal(JSON.stringify(launchAdmission(reversed, "run-1")), JSON.stringify(admission));
  assert.notEqual(launchAdmission({ ...admission, threadId: "t".repeat(1024) }, "run-1"), undefined);
});

for (const [why, change] of [
  ["is for another run of the owner", { incarnation: "run-2" }],
  ["has one member more", { resource: "run-1" }],
  ["names no person", { account: "actor:agent://local/ada" }],
  ["names a person by three segments", { account: "actor:human://local/ada/b" }],
  ["names a person with a line feed", { account: "actor:human://local/a\nb" }],
  ["comes before the first generation", { actorGeneration: 0 }],
  ["has a generation beyond exact numbers", { actorGeneration: 2 ** 53 }],
  ["is for an unknown host", { hostId: "remote" }],
  ["has an empty thread", { threadId: "" }],
  ["has a thread that is too long", { threadId: "t".repeat(1025) }],
] as const) {
  test(`a terminal's admission is refused when it ${why}`, () => {
    assert.equal(launchAdmission({ ...admission, ...change }, "run-1"), undefined);
  });
}
