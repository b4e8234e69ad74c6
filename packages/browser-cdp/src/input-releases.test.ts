import assert from "node:assert/strict";
import { test } from "node:test";
import { failure } from "./automation-errors.ts";
import { InputReleases } from "./input-releases.ts";

function open() {
  const answer = Promise.withResolvers<unknown>();
  const releases = new InputReleases({ send: () => answer.promise });
  return { answer, releases, released: releases.send("Input.dispatchMouseEvent", {}, undefined) };
}

test("a release that a busy page confirms late leaves the input uncertain until then", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { answer, releases, released } = open();
  t.mock.timers.tick(2_000);
  const message = "Browser command timed out: Input.dispatchMouseEvent";
  await assert.rejects(released, { code: "CDP_TIMEOUT", message, outcome: "unknown" });
  assert.equal(releases.uncertain, true);
  answer.resolve({});
  await answer.promise;
  await null;
  assert.equal(releases.uncertain, false);
});

test("a release that fails leaves the input uncertain, unless its frame has gone", async () => {
  const refused = open();
  refused.answer.reject(failure("CDP_COMMAND_FAILED", "No", "unknown"));
  await assert.rejects(refused.released, { code: "CDP_COMMAND_FAILED" });
  assert.equal(refused.releases.uncertain, true);

  const gone = open();
  gone.answer.reject(failure("STALE_TARGET", "Browser frame was detached", "unknown"));
  await gone.released;
  assert.equal(gone.releases.uncertain, false);
});
