/*
 * Follows one grant through the storage's automation entry: its replay is null before the grant is
 * made and equals the grant afterwards.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TestAutomations } from "../../testing/test-automations.ts";
import { openTwoSides } from "../../testing/test-collaboration.ts";

test("the storage gives grants to people, and knows no other operations than the ledger's", async (t) => {
  const sides = openTwoSides(t);
  const office = new TestAutomations(sides);
  const ask = (operation: string, input: object) => sides.storage.automation(operation, input, sides.clock.time);
  const body = office.grantBody();
  const command = { caller: { context: office.ann }, command: "create", key: "key" };
  assert.equal(await ask("grantReplay", { ...command, body }), null);
  const grant = await ask("grant", { ...command, body: { ...body, permissionSnapshot: "{}" } });
  assert.deepEqual(await ask("grantReplay", { ...command, body }), grant);
  // The first is merely close to a real name; the second is one that every plain object inherits,
  // so a bare property lookup would find a function.
  for (const operation of ["grants", "constructor"]) {
    await assert.rejects(ask(operation, {}), { message: "Unknown automation operation" });
  }
});
