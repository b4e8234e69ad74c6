/*
 * Checks how the core orders work: `serial` runs operations in turn, and `close` waits for
 * creations and operations before it releases storage and database.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestCollaboration } from "../../testing/test-collaboration.ts";
import type { ExecutionStorage } from "./attached-parts.ts";

test("operations run one after the other, and a failure reaches only its caller", async () => {
  const core = openTestCollaboration().openCore();
  const order: string[] = [];
  const step = (name: string, work?: () => Promise<void>) =>
    core.serial(async () => {
      order.push(`${name} begins`);
      await work?.();
      order.push(`${name} ends`);
    });
  // Fails only after a tick, when the other two are already queued behind it.
  const failing = step("first", async () => {
    await Promise.resolve();
    throw new Error("no luck");
  });
  const second = step("second", () => Promise.resolve());
  const third = step("third");
  await assert.rejects(failing, { message: "no luck" });
  await Promise.all([second, third]);
  assert.deepEqual(order, ["first begins", "second begins", "second ends", "third begins", "third ends"]);
});

test("closing waits for what is under way and releases everything, whatever fails", async () => {
  const core = openTestCollaboration().openCore();
  const creation = Promise.withResolvers<void>();
  const operation = Promise.withResolvers<void>();
  const steps: string[] = [];
  core.creations.add(creation.promise.finally(() => steps.push("creation")));
  // The caller's promise rejects as well, and without this catch it would count as an unhandled
  // rejection.
  core.serial(() => operation.promise.finally(() => steps.push("operation"))).catch(() => {});
  core.storage.owned = {
    close: async () => {
      steps.push("owned storage");
      throw new Error("lost");
    },
  } as unknown as ExecutionStorage;

  const closing = core.close();
  // Set before the first await, so it holds as soon as `close` is called.
  assert.equal(core.closed, true);
  creation.reject(new Error("not created"));
  operation.reject(new Error("not done"));
  await assert.rejects(closing, { message: "lost" });
  assert.deepEqual(steps, ["creation", "operation", "owned storage"]);
  // The storage failed to close, yet the `finally` still disposed of the repository, so statements
  // are refused.
  assert.throws(() => core.sql("SELECT 1"), { message: "Server repository is closed" });
});
