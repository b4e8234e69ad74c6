/*
 * Checks that `trustedSubmission` puts the service's own context and check over whatever the
 * caller sent.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { trustedSubmission } from "./submissions.ts";

const context = { actorId: "ann", generation: 1, credentialId: null, expiresAt: 2 };
/**
 * Strict deep equality takes two functions as equal only if they are the same one, so the forged
 * empty check couldn't pass for this one.
 */
const assertCurrent = () => {};

test("a caller's submission never stands in for what the service vouches for", () => {
  // Of the forged owner only the id survives.
  const forged = { actorContext: { ...context, actorId: "ben" }, resourceOwner: { id: "window", assertCurrent() {} } };
  assert.deepEqual(trustedSubmission(context, { ...forged, trace: 7 }, "conversation-models:", assertCurrent), {
    trace: 7,
    sender: null,
    actorContext: context,
    resourceOwner: { id: "window", assertCurrent },
  });
});

test("without an owner of the resource the caller is it", () => {
  const { resourceOwner } = trustedSubmission(context, undefined, "conversation-models:", assertCurrent);
  assert.equal(resourceOwner.id, "conversation-models:ann");
});
