/*
 * Runs the storage methods through a real worker that owns a temporary server directory, with one
 * call for each group of methods. The store is new, so the expected answers are those of empty
 * tables.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { WorkerOwner } from "@quillmoor/worker-owner/client";
import { ActorSshKeyError } from "./actor-ssh-keys.ts";
import type { ServerCoreStorageMethods } from "./server-core-storage-methods.ts";

test("the owner of a server directory serves the storage methods", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-storage-methods-"));
  const { owner } = await WorkerOwner.open<ServerCoreStorageMethods & { upgradeLocalPassword(): void }>(
    new URL("../server-core-owner.worker.ts", import.meta.url),
    { name: "Server owner", workerData: { directory }, errors: [ActorSshKeyError] },
  );
  // The owner closes first, so that its files are no longer in use when the directory goes.
  t.after(async () => {
    await owner.close();
    rmSync(directory, { recursive: true });
  });
  const { call } = owner;
  const creation = { actorId: "ann", operationKey: "op", serverId: "server", fingerprint: "digest" };
  assert.deepEqual(await call.claimConversationCreation(creation), { kind: "fresh" });
  assert.deepEqual(await call.openConversationResources({ owners: ["engine"] }), []);
  assert.deepEqual(await call.readAccountModelDefaults("ann", "host"), { revision: 0, selection: null });
  assert.equal(await call.settleEnvironmentCreation("local-codex", "op", "launched"), false);
  assert.deepEqual(await call.readThreadReadReceipts("ann", 0), { cursor: 0, receipts: [] });
  // The class is listed in `errors` above, and the test expects a real instance with its code on
  // this side of the worker.
  await assert.rejects(call.removeActorSshKey("ann", "key", "root"), (error) => {
    return error instanceof ActorSshKeyError && error.code === "unknown_key";
  });
  // The type names this method only so that the call compiles; the worker must refuse a name it
  // doesn't serve.
  await assert.rejects(call.upgradeLocalPassword(), { message: "Unknown owner method upgradeLocalPassword" });
});
