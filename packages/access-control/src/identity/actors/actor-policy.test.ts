/*
 * Checks which kinds of actor the environment's choice of policy lets through, and how the wake
 * limit counts. The ask helper builds requests as the registry does, leaving out fields that do
 * not apply, and the limit runs on a clock the test sets by hand.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ActorKind, ActorRecord } from "@quillmoor/identity-core/types";
import {
  ACTOR_POLICY_ENVIRONMENT,
  type ActorPolicy,
  actorPolicyFromEnvironment,
  assistantMemberPolicy,
} from "./actor-policy.ts";

function ask(policy: ActorPolicy, kind: ActorKind, capability: string, resource?: string, use?: true): unknown {
  // The kind is all these policies read of an actor, so the rest is left out.
  const actor = { kind } as ActorRecord;
  return policy({ actor, capability, ...(resource !== undefined && { resource }), ...(use && { use }) });
}

// The choice is trimmed but otherwise compared exactly; an unknown one falls back to humans only.
for (const [choice, wakes, delegates] of [
  [undefined, false, false],
  ["", false, false],
  ["Assistant-Member", false, false],
  ["assistant-member+wakes", false, false],
  [" assistant-member ", true, false],
  ["assistant-member+delegation", true, true],
] as const) {
  test(`${ACTOR_POLICY_ENVIRONMENT} ${JSON.stringify(choice)} lets bots wake: ${wakes}, delegate: ${delegates}`, () => {
    const policy = actorPolicyFromEnvironment({ [ACTOR_POLICY_ENVIRONMENT]: choice });
    assert.equal(ask(policy, "session", "channel.wake", "channel"), wakes);
    assert.equal(ask(policy, "session", "execution.delegate"), delegates);
    assert.equal(ask(policy, "session", "channel.create"), false);
    assert.equal(ask(policy, "human", "execution.delegate"), true);
  });
}

test("all bots together wake a channel six times a minute, and asking costs nothing", () => {
  let time = 0;
  const policy = assistantMemberPolicy({ now: () => time });
  const wake = (channel: string, use?: true) => ask(policy, "session", "channel.wake", channel, use);
  for (let count = 0; count < 6; count += 1) {
    time = count;
    assert.equal(wake("a"), true);
    assert.equal(wake("a", true), true);
  }
  // The wakes at 0 to 5 fill channel "a", while "b" has its own count and an empty channel name is
  // refused.
  assert.deepEqual([wake("a", true), wake("a"), wake("b", true), wake("", true)], [false, false, true, false]);
  // The wake at 0 is now exactly 60,000 old and no longer counts. Five remain, which leaves room
  // for one.
  time = 60_000;
  assert.deepEqual([wake("a", true), wake("a", true)], [true, false]);
  time = -3_600_000;
  assert.equal(wake("a", true), true, "the clock was put back");
});
