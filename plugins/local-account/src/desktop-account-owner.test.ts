/*
 * Runs the desktop account worker on a temporary server directory and checks it from outside. A
 * second connection to the same database writes the account and the actor that the worker then
 * works on. The order counts: the account must exist before its password is upgraded, and the
 * spaces must be opened before they answer.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { ActorStore } from "@quillmoor/access-control/identity/actors/actor-store";
import { HumanAccounts } from "@quillmoor/access-control/identity/logins/human-accounts";
import type { LocalAccountPasswordUpgrade } from "@quillmoor/access-control/identity/logins/local-account-password-upgrade";
import type { serverSpacesOwnerMethods } from "@quillmoor/access-control/spaces/server-spaces-owner-methods";
import { attachServerDatabase } from "@quillmoor/storage-node/attach";
import type { ServerOwnerReady } from "@quillmoor/storage-node/owner-entry";
import { SERVER_DATABASE } from "@quillmoor/storage-node/server-directory";
import { ownerEntry, WorkerOwner } from "@quillmoor/worker-owner/client";

/**
 * Mirrors the method table that the worker puts together: the spaces' methods and the password
 * upgrade.
 */
type DesktopAccountMethods = ReturnType<typeof serverSpacesOwnerMethods>["methods"] & {
  upgradeLocalPassword: LocalAccountPasswordUpgrade;
};

test("the owner of a server directory renews password digests and serves the spaces", async (context) => {
  const directory = mkdtempSync(join(tmpdir(), "quillmoor-desktop-account-"));
  const owner = await startOwner(directory);
  // Attached after the owner has started, and used beside it: the owner does not shut out a second
  // connection, only a second owner.
  const network = attachServerDatabase(join(directory, SERVER_DATABASE));
  // Both connections are closed before the directory goes, since some systems refuse to delete
  // files that are open.
  context.after(async () => {
    await owner.close();
    network.close();
    rmSync(directory, { recursive: true });
  });
  // The first owner is still running, so another start on the same directory must fail on its
  // lock.
  await assert.rejects(startOwner(directory), { code: "ELOCKED" });

  const actors = new ActorStore(network);
  const account = { id: "ann", username: "ann", displayName: "Ann", salt: "a", passwordDigest: "b", version: 1 };
  new HumanAccounts(network, actors).localAccountRepository.insert({ ...account, enabled: true });
  // The account object still describes the row as inserted, with salt "a" and digest "b". The
  // first upgrade finds it so and returns true. The second passes the same object, which is
  // outdated by then, and returns false.
  assert.equal(await owner.call.upgradeLocalPassword("ann", account, "c", "d"), true);
  assert.equal(await owner.call.upgradeLocalPassword("ann", account, "e", "f"), false);

  const ann = actors.resolveHuman({
    provider: "corp",
    subject: "ann",
    displayName: "Ann",
    expiresAt: Date.now() + 60_000,
  })!;
  const list = { method: "command", context: ann, command: { action: "list" } };
  // The same command is sent before and after opening, so that only the call of serverSpacesOpen
  // can explain the different answers.
  await assert.rejects(owner.call.serverSpaces(list), { message: "Server spaces are not open" });
  await owner.call.serverSpacesOpen({ ownerActorId: ann.actorId });
  const reply = await owner.call.serverSpaces(list);
  assert.ok("result" in reply);
  // A partial comparison: it asks for one space with ann as owner and sole member, and leaves
  // other fields open.
  assert.partialDeepStrictEqual(reply.result, { actorId: ann.actorId, spaces: [{ role: "owner", memberCount: 1 }] });
});

/**
 * Drops the ready value, as the test needs only the owner to call and close.
 */
async function startOwner(directory: string) {
  const { owner } = await WorkerOwner.open<DesktopAccountMethods, ServerOwnerReady>(
    ownerEntry(import.meta.url, "desktop-account-owner"),
    { name: "Desktop account owner", workerData: { directory } },
  );
  return owner;
}
